// The side file, `<table file>.delta`: where a few new rows go, without touching the table file. It is a sequence of
// records and nothing else, little-endian:
//
//   u64 n, n times u64    the rows' ids
//   u32 k, k times        name, n times i64                   integers, dates and timestamps
//   u32 k, k times        name, n times f64                   floats
//   u32 k, k times        name, n times (u32 length, bytes)   text
//   u32 k, k times        name, n times u8                    booleans
//
// A name is its u16 length and its bytes. There is no mark for NULL: a column that a record leaves out is NULL in all
// its rows, so rows that lack different columns take several records. The file ends before the first record that isn't
// whole. `<table file>.delta.meta` holds the highest id of the last record, as a u64.
//
// The file only grows until it goes or another takes its place: readers go on behind the records that they know. What
// is cut off its end has never shown, as a record that isn't whole or whose write has failed.
#pragma once

#include "storage/on_demand/format/row_group_writer.h"

namespace corvane {

// Whether so many bytes at `place` lie on one page: a write then brings all of them or none, whatever ends it.
inline bool is_on_one_page(uint64_t place, uint64_t bytes) {
  constexpr uint64_t kPageBytes = 4096;
  return place % kPageBytes + bytes <= kPageBytes;
}

// Whether records behind `end` can hold these rows exactly, and they are few enough for it. Several records must lie on
// one page.
bool fits_side_file(const FileSchema& schema, const Batches& rows, uint64_t end);

struct SideRecords {
  ByteWriter bytes;
  uint64_t last = 0;                // where the last one begins
  RowId first_id = 0, last_id = 0;  // of its rows
};

// For rows that fit.
Result<SideRecords> to_side_records(const FileSchema& schema, const arrow::RecordBatch& rows, RowGroupIds ids);

// `records` but the one that has the row `id` alone; nothing where there is none.
std::optional<SideRecords> records_without(Bytes records, RowId id);

struct SideRows {
  FileSchema schema;  // the one given, and behind it the columns that only the records name
  RowIds ids;
  arrow::ArrayVector columns;  // bare NULLs for one that no record has
  uint64_t end = 0;            // of the last whole record
  uint64_t last_record = 0;    // where that begins
};

// Whether `bytes` may be all that was written of a file's first record.
bool may_begin_record(Bytes bytes);

// Errors do not name the file.
Result<SideRows> parse_side_records(Bytes bytes, FileSchema schema);

// Whether a whole record that ends with the row `last_id` begins somewhere behind the start of `bytes`. Where the first
// record of `bytes` is broken, it was then damaged, and is no end of the file.
bool has_later_record(Bytes bytes, RowId last_id);

}  // namespace corvane
