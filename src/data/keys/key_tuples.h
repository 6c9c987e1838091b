// Keys of several columns as byte strings, which are equal exactly where the keys are. Numbers take no more bytes than
// they need, so that ten million keys fit into memory.
//
//   number  one byte n from 0 to 8, then the n low bytes of its word: of an integer, shifted left by one and inverted
//           if it is negative; of a float, its bits with the bytes reversed
//   text    one byte, the size, or 254 and the size as u32; then the bytes
//   NULL    255
#pragma once

#include "data/keys/byte_keys.h"
#include "data/keys/comparable_column.h"

namespace corvane {

struct KeyTuples {
  RawVector<char> bytes{busy_allocator<char>()};
  RawVector<size_t> ends{busy_allocator<size_t>()};  // of each row's bytes; before them stands a 0

  std::string_view operator[](size_t row) const { return {bytes.data() + ends[row], bytes.data() + ends[row + 1]}; }
};

// How many bytes their texts will take.
uint64_t text_bytes(std::span<const ComparableColumn> columns);
KeyTuples encode_tuples(std::span<const ComparableColumn> columns);

// The columns of some tuples whose keys have these types, as `comparable` gives them.
Result<arrow::ArrayVector> decode_tuples(std::span<const std::string_view> tuples, std::span<const TypePtr> types);

// Texts, of which those without an address are NULL.
Result<ArrayPtr> text_array(std::span<const std::string_view> texts);

}  // namespace corvane
