// A `Value` in a file: u32, the number of its kind, then its payload, little-endian.
//
//   Null                                     nothing
//   Bool                                     u8, 0 or 1
//   Int8 to UInt64, Float32, Float64         the number, at its width
//   Timestamp, Date                          i64 microseconds, i32 days
//   String, Binary, Blob, FixedList, Json    u64 length, bytes; Json as its text
//   Array                                    u64 count, that many values
#pragma once

#include "base/bytes.h"
#include "data/value.h"

namespace corvane {

void encode_stored_value(const Value& value, ByteWriter& out);

// Fails as `UnexpectedEof` where the bytes end inside the value, else as invalid data.
Result<Value> decode_stored_value(ByteReader& in);

}  // namespace corvane
