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
//   10  Update      row id, transaction, u32 count, each: u16 + name, u32 + a value as the delta store encodes it
//
//   fields   u32 count, each: u16 + name, u8 tag, payload
//   tag      0 NULL   1 boolean: u8   2 integer: i64   3 float: f64   4 text, 5 bytes, 6 blob: u32 + content
//
// A log ends before its first record that isn't whole. `<table>.corv.wal.meta` is the checkpoint: a u64, the length up
// to which the log has been applied.
#pragma once

#include "base/file.h"
#include "storage/row_changes.h"

namespace corvane {

inline constexpr uint64_t kLogHeaderBytes = 24;

enum class RecordKind : uint8_t { Insert, BatchInsert, Delete, Update, Marker, TxnBegin, TxnCommit, TxnAbort };

using LoggedRow = std::vector<std::pair<std::string, Value>>;

struct RowChangeRecord {
  RecordKind kind;
  RowId row_id = 0;             // of a batch, the first; of a marker, its number
  uint64_t transaction = 0;     // 0 for none
  std::vector<LoggedRow> rows;  // one for Insert and Update
};

struct LogEntry {
  uint64_t offset;
  RowChangeRecord record;
};

struct LogContent {
  std::vector<LogEntry> entries;
  uint64_t size = 0;        // of the file; 0 when there is none
  uint64_t good_size = 0;   // up to the end of the last whole record
  uint64_t checkpoint = 0;  // the entries before this offset have been applied
};

// The log of `table`. A batch whose ids all lie below `stored_below` comes without its rows.
Result<LogContent> read_log(const Path& table, RowId stored_below = 0);

Status encode_record(ByteWriter& out, const RowChangeRecord& record);

}  // namespace corvane
