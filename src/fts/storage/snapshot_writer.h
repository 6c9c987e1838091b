// Puts a snapshot file together. `snapshot.h` draws it.
#pragma once

#include "base/functional.h"
#include "fts/storage/term_directory.h"

namespace corvane {

inline constexpr std::string_view kSnapshotMagic = "CORVFTS1";
inline constexpr uint32_t kSnapshotVersion = 3;
inline constexpr uint32_t kAnalyzerVersion = 2;

struct SnapshotHeader {
  char magic[8];
  uint32_t version;
  uint32_t analyzer_version;
  uint64_t terms;
  uint64_t directory_start;
  uint64_t texts_start;
  uint64_t postings_start;
  uint64_t documents_start;
  uint64_t tokens_start;
  uint64_t tokens_end;
};
static_assert(sizeof(SnapshotHeader) == 72);

// Receives a file's bytes from the front to the end, in pieces of any size.
using ByteSink = FunctionRef<Status(Bytes)>;

// Some consecutive terms on their way into the file. Tasks fill one each.
class TermRange {
 public:
  void expect(size_t terms) { entries_.reserve(terms * MappedTermDirectory::kEntryBytes); }
  // Terms ascend. A term without documents is left out.
  void add(std::string_view term, uint32_t term_id, std::span<const uint64_t> documents);
  // Adds a term of another file, with its postings as they are stored there.
  void add(const MappedTermDirectory::Entry& entry);

 private:
  friend Status write_snapshot(std::span<TermRange>, std::span<const uint64_t>, struct TokenRecords, ByteSink);

  void add_entry(std::string_view term, uint32_t term_id, uint64_t place, uint64_t size,
                 MappedTermDirectory::PostingKind kind);

  ByteWriter entries_;  // with offsets that count from the range's own texts and postings
  ByteWriter texts_;
  ByteWriter postings_;
};

// The records of the token section, made in parts that may be filled at the same time.
struct TokenRecords {
  uint64_t bytes;  // of all
  size_t parts;
  FunctionRef<Status(size_t part, ByteWriter& out)> fill;
};

// `documents` ascend, and have one token record each.
Status write_snapshot(std::span<TermRange> terms, std::span<const uint64_t> documents, TokenRecords tokens,
                      ByteSink sink);

// The snapshot file that `write` hands to its sink, in one buffer.
Result<BufferPtr> write_to_buffer(FunctionRef<Status(ByteSink)> write);

}  // namespace corvane
