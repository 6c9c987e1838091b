// The log of a table, `<table>.corv.wal`: changes are written here before they reach the table's own files.
//
//   header   "CORVWAL\0"   u32 version = 2   u64 the table's next row id   u32 0
//   record   u8 type   i64 seconds since 1970   u32 length   body   u32 CRC-32 of all before it (not in version 1)
//
//   type            body
//    1  Insert      u64 row id, fields              8  in a transaction: row id, u64 transaction, fields
//    2  Delete      u64 row id                      9  in a transaction: row id, transaction
//    3  Marker      u64
//    4  BatchInsert u64 first row id, u32 rows, fields for each
//    5  TxnBegin    u64 transaction                 6  TxnCommit     7  TxnAbort
//   10  Update      row id, transaction, u32 count, each: u16 + name, u32 + value
//
//   fields   u32 count, each: u16 + name, u8 tag, payload
//   tag      0 NULL   1 boolean: u8   2 integer: i64   3 float: f64   4 text, 5 bytes, 6 blob: u32 + content
//   value    see stored_value.h
//
// The number of a marker is the token of a COMMIT over several tables, or 0 for one over a single table that has later
// rows already. The records of the COMMIT follow it.
//
// A log ends before its first record that isn't whole. `<table>.corv.wal.meta` is the checkpoint: a u64, the length up
// to which the log has been applied. A log holds one write at most. The next write empties it; a long one is emptied as
// soon as its write shows.
#pragma once

#include "base/functional.h"
#include "storage/on_demand/snapshot/file_state.h"
#include "storage/row_changes.h"

namespace corvane {

inline constexpr std::string_view kLogMagic("CORVWAL\0", 8);
inline constexpr uint32_t kLogVersion = 2;
inline constexpr uint64_t kLogHeaderBytes = 24;

enum class RecordType : uint8_t {
  Insert = 1,
  Delete,
  Marker,
  BatchInsert,
  TxnBegin,
  TxnCommit,
  TxnAbort,
  TxnInsert,
  TxnDelete,
  Update,
};

enum class FieldTag : uint8_t { Null, Bool, Int, Float, String, Bytes, Blob };

using LoggedRow = std::vector<std::pair<std::string, Value>>;

struct RowChangeRecord {
  RecordType type;
  uint64_t offset = 0;          // in the file
  RowId row_id = 0;             // of a batch, the first; of a marker, its number
  uint64_t transaction = 0;     // 0 for none
  std::vector<LoggedRow> rows;  // one for an insert or an update
};

struct LogContent {
  std::vector<RowChangeRecord> records;
  uint64_t size = 0;        // of the file; 0 when there is none
  uint64_t good_size = 0;   // up to the end of the last whole record
  uint64_t checkpoint = 0;  // the records before this offset have been applied
};

// The log of `table`. A batch comes without its rows when `is_stored` says so of its first id and its length.
Result<LogContent> read_log(const Path& table, FunctionRef<Result<bool>(RowId first, uint32_t rows)> is_stored);
Result<LogContent> read_log(const Path& table);

// Whether the log is empty, or its checkpoint says that all of it was applied. Reads no record.
Result<bool> is_log_applied(const Path& table);

// Records on their way into a log.
class LogRecords {
 public:
  LogRecords() { out_.zeros(kLogHeaderBytes); }

  // Whether a replay would give exactly these changes again, and they are few enough to be worth it.
  static bool can_hold(const FileSchema& before, const RowChanges& changes, uint64_t most_bytes);

  // The new rows of `changes`, outside a transaction.
  Status add_batch(const RowChanges& changes, RowId first_id);
  // One record for each new, changed and deleted row.
  Status add_rows(const RowChanges& changes, RowId first_id, uint64_t transaction);
  // TxnBegin, TxnCommit, TxnAbort or Marker.
  void add_mark(RecordType type, uint64_t number);

  // A whole new log: the header, then the records.
  Bytes with_header(RowId next_row_id);
  Bytes bytes() const { return out_.view().subspan(kLogHeaderBytes); }

 private:
  size_t begin_record(RecordType type);
  void end_record(size_t start);

  ByteWriter out_;
};

// The log of one table in the hands of whoever holds the table's lock. Its files stay open from one write to the next.
class WalWriter {
 public:
  explicit WalWriter(Path table) : table_(std::move(table)) {}

  // To be called when another process may have written: the next call looks at the files again.
  void forget() { is_known_ = false; }
  // The same if one has written the log. Its path is only followed where names in the directory may have changed.
  void forget_if_changed(bool has_same_names);
  void close();

  // 0 when there is no log.
  Result<uint64_t> size();
  // Whether the log has records, as far as is known without a look at the file.
  bool has_records() const { return is_known_ && size_ > kLogHeaderBytes; }
  // Whether everything in the log has reached the table.
  Result<bool> is_applied();
  // Appends `records`; a log without records is begun anew. A failure may leave part of them for `empty`.
  Status append(LogRecords& records, RowId next_row_id, bool sync);

  // After the records were applied. The checkpoint spares others the reading of the log, so its failure does no harm.
  void note_applied(bool with_checkpoint);

  // Leaves the header alone, and with `sync` on stable storage too, also if another process has emptied the log.
  Status empty(bool sync);
  // Cuts off what a killed writer has left behind the last whole record.
  Status cut(uint64_t end);
  Status sync();

 private:
  Status look();
  Status reset_checkpoint(bool sync);
  Status write_checkpoint(uint64_t offset);

  const Path table_;
  HeldFilePtr log_, checkpoint_;
  bool is_known_ = false;  // what follows holds
  uint64_t size_ = 0;
  bool is_applied_ = false;
  bool is_synced_ = false;
  bool is_name_synced_ = false;
  std::optional<uint64_t> checkpointed_;  // nothing until the checkpoint has been read or written
  bool is_checkpoint_synced_ = false;
};

}  // namespace corvane
