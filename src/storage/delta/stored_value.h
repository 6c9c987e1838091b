// A `Value` in a file: the number of its kind, then its payload, little-endian. The kind is a u32 in the delta store
// and a u8 in the log, a length or count a u64 there and a u32 here.
//
//   Null                                     nothing
//   Bool                                     u8, 0 or 1
//   Int8 to UInt64, Float32, Float64         the number, at its width
//   Timestamp, Date                          i64 microseconds, i32 days
//   String, Binary, Blob, FixedList, Json    length, bytes; Json as its text
//   Array                                    count, that many values
#pragma once

#include "base/bytes.h"
#include "data/value.h"

namespace corvane {

enum class ValueForm : uint8_t { DeltaStore, Log };

void encode_stored_value(const Value& value, ValueForm form, ByteWriter& out);

// Fails as `UnexpectedEof` where the bytes end inside the value, else as invalid data.
Result<Value> decode_stored_value(ByteReader& in, ValueForm form);

}  // namespace corvane
