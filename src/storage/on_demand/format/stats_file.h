// The statistics file, `<table file>.stats`, which a rewrite leaves, and any reader that had to read all rows.
// Little-endian:
//
//   "CORVSTAT", u32 N, and N times:
//     u16 length, bytes   the column's name
//     u64                 its values that are not NULL
//     f64, f64, f64       their sum, least and greatest; 0 where there are none, or they are no numbers
//     u8                  1 for whole numbers: booleans, integers, dates, timestamps
//
// A column of whole numbers whose figures an f64 cannot hold exactly is left out.
//
// It counts only if it has the table file's own modification time, while nothing is deleted or pending. Whoever writes
// it holds the table's lock.
#pragma once

#include "base/file.h"
#include "storage/on_demand/format/column_totals.h"
#include "storage/schema.h"

namespace corvane {

// By column. One without an entry has nothing.
using TableTotals = std::vector<std::optional<ColumnTotals>>;

Result<ByteWriter> encode_statistics(const FileSchema& schema, const TableTotals& totals);
// Nothing for a column without an entry, or with one that cannot answer; nothing at all from a damaged file.
TableTotals decode_statistics(const FileSchema& schema, Bytes file);

// Puts the statistics of `table` at `path`, whole and with its modification time.
Status write_statistics_file(const Path& path, const FileSchema& schema, const TableTotals& totals, const File& table);

}  // namespace corvane
