// The least and greatest values of the columns of one row group, by which a scan can pass over it. An entry:
//
//   u16 column, 8 bytes least, 8 bytes greatest, u8 flags
//
//   bit 0   the column has a NULL
//   bit 1   the two values are floats, NaN left out; without bits 1 to 3 they are i64
//   bit 2   they are bytes 0 to 7 of texts: padded with zeros, read big-endian, top bit inverted, so that they order as
//           the texts do
//   bit 3   the same of bytes 8 to 15
//
// Numbers, booleans, dates and timestamps have one entry. Text has one of its lengths, one with bit 2 and, where that
// one's values are equal, one with bit 3. We leave NULL rows out. Other writers count their placeholders and may
// leave bit 0 clear, so a zone map can rule values out but never promise any.
#pragma once

#include "base/bytes.h"
#include "data/arrays.h"
#include "data/value.h"

namespace corvane {

inline constexpr size_t kZoneMapEntrySize = 19;

// Appends the entries of one column. The dictionary of dictionary-encoded text holds no text that the rows lack.
void write_zone_map(uint16_t column, const arrow::Array& values, ByteWriter& out);

// Two values between which all of the column's lie, NULL and NaN aside.
std::optional<std::pair<Value, Value>> zone_extremes(Bytes zone_map, size_t column, ColumnType type);

}  // namespace corvane
