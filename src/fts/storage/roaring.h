// Sets of document ids in the portable layout of 64-bit roaring bitmaps:
//
//   u64 buckets | each, ascending: u32 high half of its ids | a 32-bit roaring bitmap of the low halves
//
// A 32-bit bitmap cuts its values into containers of 65,536, by their upper 16 bits:
//
//   u32 12346 | u32 containers                               without runs
//   u16 12347 | u16 containers - 1 | a bit for each: is it runs?   with runs
//   each container: u16 upper bits | u16 values - 1
//   each container: u32 offset from the cookie               always without runs, with them from 4 containers on
//   each container: up to 4,096 values as ascending u16, more as 8 KiB of bits, or u16 runs | each: u16 first | u16
//   last - first
#pragma once

#include "base/bytes.h"
#include "fts/analyzer/tokenizer.h"

namespace corvane {

// `ids` ascend, each once. Writes arrays and bits, never runs.
void append_bitmap(ByteWriter& out, std::span<const uint64_t> ids);

// The ids of the bitmap that fills `bytes`. Fails on anything else, also on more than `most` ids: a damaged run of a
// few bytes can stand for 65,536. The message says what is wrong.
Result<DocumentIds> read_bitmap(Bytes bytes, uint64_t most);

}  // namespace corvane
