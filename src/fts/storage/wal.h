// The log of a text index, `<table>.cfts.wal`: the documents added and removed since its snapshot file was written.
//
//   u32 length of the payload | u32 CRC-32 of the payload | payload          one record after the other, no header
//
//   upsert   u32 0 | u64 id | u64 terms | each: u64 length, UTF-8 | u64 tokens | each: u32 position in terms + 1, or 0
//   delete   u32 1 | u64 id
//
// The same bytes describe changes in memory: those of an open transaction, or of a table in an in-memory database.
#pragma once

#include <span>

#include "base/bytes.h"
#include "base/functional.h"
#include "fts/analyzer/analyzer.h"
#include "fts/storage/token_store.h"

namespace corvane {

// Encodes changes. One thread at a time; for many documents let each task fill one, and join their bytes in row order.
class FtsWalWriter {
 public:
  // Adds a document or replaces the one with this id. `fields` are as for `analyze_document`.
  // A document whose record would exceed 4 GiB is invalid input, and leaves the bytes as they were.
  Status upsert(uint64_t id, std::span<const std::string_view> fields) { return upsert(id, analyze_document(fields)); }
  Status upsert(uint64_t id, const AnalyzedDocument& document);
  void remove(uint64_t id);

  Bytes view() const { return bytes_.view(); }
  size_t record_count() const { return records_; }

 private:
  void finish_record(size_t begin);

  ByteWriter bytes_;
  size_t records_ = 0;
};

struct FtsWalRecord {
  uint64_t id;
  bool removed;
  std::span<const std::string_view> terms;
  TokenSpan tokens;
};

// Calls `apply` for each record, whose contents last for the call. Fails at the first that is damaged or cut off.
Status read_fts_wal(Bytes log, FunctionRef<Status(const FtsWalRecord&)> apply);

// The length of the whole, undamaged records at the front of a `log` of unknown origin. One of more than 64 MiB ends
// it.
size_t intact_length(Bytes log);

}  // namespace corvane
