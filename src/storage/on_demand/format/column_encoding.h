// How the values of one column lie in a row group: one byte that names the encoding, then its payload. Every payload
// begins with the u64 number of rows n. Bits count from the least significant one on.
//
//   0 Plain         booleans   ceil(n / 8) bytes
//                   integers   n times i64; dates and timestamps are integers
//                   floats     n times f64
//                   text and binary   n + 1 times u32 offset, u64 L, L bytes
//                   dictionary-encoded text        u64 m, n times u32 code, m times u32 offset, u64 L, L bytes
//                   vectors    u32 dimension, n payloads (data/vector_codec.h). Of dimension 0, n is 0 and all are
//                   NULL.
//   1 RleInt64      u64 r, r times: i64 value, u32 length of its run
//   2 BitPackInt64  u8 width w, i64 base, n times w bits: the value minus the base
//   3 RleBool       u64 r, r times: u8 value, u32 length of its run
//   4 StringDict    u64 m, u8 width c, n codes of c bytes, m times u32 offset, u64 L, L bytes
//   5 FloatDict     u32 d, u8 width c, n codes of c bytes, d times f64
//   6 Float32       n times f32
//
// Code k of a text is the bytes from offset k - 1 to offset k, and code 0 is NULL; codes of floats count from 0. In all
// else a NULL row holds false, zero or nothing. stored_column.h reads these forms.
#pragma once

#include "base/bytes.h"
#include "data/arrays.h"

namespace corvane {

enum class ColumnEncoding : uint8_t { Plain, RleInt64, BitPackInt64, RleBool, StringDict, FloatDict, Float32 };

// A build refuses a row group whose version is above its `kNewestEncodingVersion`. So an encoding that older builds
// don't know needs a new version: they would read it as plain.
constexpr uint8_t version_of(ColumnEncoding encoding) {
  switch (encoding) {
    case ColumnEncoding::Plain:
    case ColumnEncoding::RleInt64:
    case ColumnEncoding::BitPackInt64:
    case ColumnEncoding::RleBool:
    case ColumnEncoding::StringDict:
    case ColumnEncoding::FloatDict:
    case ColumnEncoding::Float32:
      return 1;
  }
  std::unreachable();
}

// The pieces of a column of text, plain or dictionary-encoded, as one dictionary array: its entries stand in the order
// in which they first appear, and a NULL row has `kNoKey`. Dictionary-encoded text is never spelt out on the way, for
// that can take gigabytes.
Result<ArrayPtr> dictionary_encoded(const arrow::ArrayVector& pieces);
// Whether that takes clearly less room than plain text.
Result<bool> pays_to_code(const arrow::ArrayVector& pieces);

// Appends the encoding that the values call for. They are of the Arrow type of `type`; those of a StringDict column
// come from `dictionary_encoded`.
Status write_column_encoded(const arrow::Array& values, ColumnType type, bool width_fidelity, ByteWriter& out);

}  // namespace corvane
