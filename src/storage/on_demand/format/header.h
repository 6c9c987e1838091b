// The first 256 bytes of a table file. Behind them come the row groups (row_group.h) and the footer (footer.h).
//
//   offset  width  field (little-endian)
//        0      8  "CORVV3\0\0"
//        8      4  version: 4, or 5 when Float32 columns may be stored 32 bits wide
//       12      4  flags: bits 0 and 1 compression (1 LZ4, 2 zstd, else none), bit 2 width fidelity
//       16      8  live rows of all row groups
//       24      4  columns of the footer's schema
//       28      4  rows per row group
//       32     24  zero
//       56      8  created, seconds since 1970
//       64      8  modified
//       72      4  CRC-32 of bytes 0 to 71
//       76      8  offset of the footer
//       84      4  entries of the footer's directory
//       88    168  zero
#pragma once

#include <array>

#include "base/bytes.h"
#include "storage/on_demand/format/compression.h"
#include "storage/on_demand/format/footer.h"

namespace corvane {

inline constexpr size_t kFileHeaderSize = 256;

struct FileHeader {
  uint32_t version = 4;
  uint32_t flags = 0;
  uint64_t row_count = 0;
  uint32_t column_count = 0;
  uint32_t rows_per_row_group = 65'536;
  uint64_t created_at = 0;
  uint64_t modified_at = 0;
  uint64_t footer_offset = 0;
  uint32_t row_group_count = 0;

  Compression compression() const { return (flags & 3) == 3 ? Compression::None : static_cast<Compression>(flags & 3); }
  void set_compression(Compression compression) { flags = (flags & ~3u) | static_cast<uint32_t>(compression); }
  // Whether Float32 columns keep their width in the file.
  bool width_fidelity() const { return flags & 4; }
  void set_width_fidelity(bool on) { flags = (flags & ~4u) | (on ? 4 : 0); }

  // Makes this the header of `footer` at `offset`: version, counts and the offset itself.
  void point_at(const FileFooter& footer, uint64_t offset);

  std::array<uint8_t, kFileHeaderSize> to_bytes() const;

  bool operator==(const FileHeader&) const = default;
};

// Errors here do not name the file; whoever opened it does.
Result<FileHeader> parse_file_header(Bytes bytes);

// The live rows, once header and footer agree and every row group lies between the two.
Result<uint64_t> check_header_against_footer(const FileHeader& header, const FileFooter& footer, uint64_t file_length);

// What `CORV_WIDTH_FIDELITY` asks of new tables.
bool width_fidelity_enabled();

}  // namespace corvane
