// How the body of a row group is stored.
//
//   0  as it is
//   1  u32 length of the body, then one LZ4 block
//   2  one zstd frame
#pragma once

#include "base/bytes.h"

namespace corvane {

enum class Compression : uint8_t { None, Lz4, Zstd };

// So many bytes behind a body can be read, so that a decoder may load whole words and vectors at the end of a column.
inline constexpr size_t kBodyPadding = 32;

// Null where the body stays as it is: it is short, or does not get shorter.
Result<BufferPtr> compress_block(Compression compression, Bytes body);

// The body in memory of its own, padded. `codec` is the byte of the row group's head.
Result<BufferPtr> decompress_block(uint8_t codec, Bytes stored);

}  // namespace corvane
