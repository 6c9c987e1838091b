// What a column of an external file becomes.
//
//   integers of any width                          Int64; a value of 2^63 or more is an error
//   floats, decimals                               Float64; decimals without places, of at most 18 digits: Int64
//   text in any coding, UUIDs                      text; dictionary keys become UInt32
//   dates, timestamps of any unit and zone         Date32, Timestamp(µs) in UTC
//   fixed-size lists of 32-bit floats              vectors
//   booleans, binaries                             themselves
//   times, durations, other lists, structs, maps   text, nested values as JSON
#pragma once

#include "data/arrays.h"

namespace corvane {

// What is `wanted` of lists of numbers that become packed 32-bit floats, a binary, and not text.
const TypePtr& packed_list_type();

// The logical type. For a column of `wanted` type, decimals become text or integers without a detour through floats,
// and lists of numbers packed floats without one through text.
TypePtr native_type(const TypePtr& external, const TypePtr& wanted = nullptr);

// Text that is not UTF-8 is an error.
Result<ArrayPtr> to_native(const ArrayPtr& external, const TypePtr& wanted = nullptr);

}  // namespace corvane
