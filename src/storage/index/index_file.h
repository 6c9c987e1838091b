// The file of one secondary index, `indexes/<table>_<index>.btidx` or `.hashidx`.
//
// Little-endian; a text or list stands behind its u64 length.
//
//   text first column   u8 unique   list of (key, list of u64 row ids), keys ascending   u64 number of row ids
//
//   key   u32 0 NULL   1 boolean: u8   2 integer, date or timestamp: i64   4 float: f64   5 text   6 bytes
//         7 several columns: u8 1, list of keys
//
// The engine writes these files and takes no answer from them. They have no checksum, so only the table can tell
// whether one is right, and sorting the table's column is quicker than reading one.
#pragma once

#include "storage/index/keyed_table.h"

namespace corvane {

// In place, which for a small index takes a tenth of the time of a rename: while the mark stands, the file says
// nothing.
Status write_index_file(const KeyedTable& table, const IndexMeta& index, bool sync);

}  // namespace corvane
