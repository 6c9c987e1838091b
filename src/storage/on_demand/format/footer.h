// The catalogue of a table file. The header says where it begins; nothing depends on where it ends.
//
//   u64 S, S bytes   the schema (schema_bytes.h)
//   u32 N, N times   u64 offset, u64 length, u32 rows, u64 least id, u64 greatest id, u32 deleted rows
//   "ZMAP", u32 L    optional; L times: u16 K, K zone map entries (zone_map.h)
//   "RCIX", u32 L    optional; L times: u16 K, K times u32: where each column begins in the uncompressed body
//   u64, "CRVFOOT\0" the trailer, with the length of the footer up to its own end; may stand twice
//
// The lists of ZMAP and RCIX belong to the row groups by position. There may be fewer, and any may be empty.
#pragma once

#include "base/bytes.h"
#include "storage/schema.h"

namespace corvane {

// What the footer says of one row group.
struct RowGroupEntry {
  uint64_t offset = 0;
  uint64_t length = 0;
  uint32_t rows = 0;  // deleted ones included
  uint32_t deleted = 0;
  uint64_t min_id = 0;
  uint64_t max_id = 0;

  // Its two lists stay as they are stored, so that opening a table does not pay for what only a filter reads.
  Bytes zone_map;
  Bytes column_offsets;
  BufferPtr lists_owner;
};

struct FileFooter {
  FileSchemaPtr schema;
  std::vector<RowGroupEntry> row_groups;
};

// `region` begins at the footer and may go on behind it. The entries keep it alive. Errors do not name the file.
Result<FileFooter> parse_v4_footer(const BufferPtr& region);

// Creating a table and appending to it write the trailer twice, every other change once.
enum class Trailers : uint8_t { One = 1, Two };

Status write_v4_footer(const FileFooter& footer, ByteWriter& out, Trailers trailers = Trailers::One);

}  // namespace corvane
