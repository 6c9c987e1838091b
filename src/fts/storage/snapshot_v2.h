// Format 2 of the snapshot file, one stream that is no longer written:
//
//   "CORVFTS1" | u32 2 | u32 2
//   u64 terms | each: u32 length, text | u32 term id | u64 length, a bitmap of its documents
//   u64 length, a bitmap of all documents
//   u64 documents | each: u64 id | u32 count | that many u32 term ids
//   u32 CRC-32 of all before it
#pragma once

#include "base/bytes.h"
#include "base/memory.h"

namespace corvane {

// The same index as a file of format 3.
Result<BufferPtr> convert_snapshot_v2(Bytes file);

}  // namespace corvane
