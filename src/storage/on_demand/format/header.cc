#include "storage/on_demand/format/header.h"

#include "base/environment.h"

namespace corvane {
namespace {

constexpr std::string_view kTableMagic("CORVV3\0\0", 8);
constexpr uint32_t kNewestVersion = 5;
constexpr size_t kChecksumOffset = 72;

// Calls `visit(offset, field)` for each field.
void for_each_field(auto& header, auto visit) {
  visit(8, header.version);
  visit(12, header.flags);
  visit(16, header.row_count);
  visit(24, header.column_count);
  visit(28, header.rows_per_row_group);
  visit(56, header.created_at);
  visit(64, header.modified_at);
  visit(76, header.footer_offset);
  visit(84, header.row_group_count);
}

// Nothing when a row group has more deleted rows than rows. 2^32 groups of 2^32 rows do not overflow the sum.
std::optional<uint64_t> live_rows(const FileFooter& footer) {
  uint64_t rows = 0;
  for (const RowGroupEntry& entry : footer.row_groups) {
    if (entry.deleted > entry.rows) return std::nullopt;
    rows += entry.rows - entry.deleted;
  }
  return rows;
}

}  // namespace

void FileHeader::point_at(const FileFooter& footer, uint64_t offset) {
  const auto& columns = footer.schema->columns;
  const bool has_float32 = std::ranges::find(columns, ColumnType::Float32, &SchemaColumn::type) != columns.end();
  version = width_fidelity() && has_float32 ? 5 : 4;
  row_count = live_rows(footer).value_or(0);
  column_count = columns.size();
  footer_offset = offset;
  row_group_count = footer.row_groups.size();
}

std::array<uint8_t, kFileHeaderSize> FileHeader::to_bytes() const {
  std::array<uint8_t, kFileHeaderSize> bytes{};
  const auto place = [&](size_t offset, auto value) { std::memcpy(&bytes[offset], &value, sizeof value); };
  std::ranges::copy(kTableMagic, bytes.begin());
  for_each_field(*this, place);
  place(kChecksumOffset, crc32({bytes.data(), kChecksumOffset}));
  return bytes;
}

Result<FileHeader> parse_file_header(Bytes bytes) {
  if (!as_text(bytes).starts_with(kTableMagic)) return invalid_data("Invalid file magic");
  if (bytes.size() < kFileHeaderSize) return invalid_data("File header truncated");
  FileHeader header;
  for_each_field(header, [&]<class T>(size_t offset, T& field) { field = load<T>(&bytes[offset]); });
  if (header.version > kNewestVersion) {
    return invalid_data("unsupported Corvane format version ", header.version, " (this build supports up to ",
                        kNewestVersion, ")");
  }
  if (crc32(bytes.first(kChecksumOffset)) != load<uint32_t>(&bytes[kChecksumOffset])) {
    return invalid_data("Header checksum mismatch");
  }
  return header;
}

Result<uint64_t> check_header_against_footer(const FileHeader& header, const FileFooter& footer, uint64_t file_length) {
  if (header.footer_offset < kFileHeaderSize || header.footer_offset > file_length) {
    return invalid_data("Corrupt Corv file: footer offset ", header.footer_offset, " is outside file length ",
                        file_length);
  }
  if (footer.schema->columns.size() != header.column_count) {
    return invalid_data("Corrupt Corv file: header/footer column counts differ");
  }
  if (live_rows(footer) != header.row_count) return invalid_data("Corrupt Corv file: header/footer row counts differ");
  for (const RowGroupEntry& entry : footer.row_groups) {
    uint64_t end;
    if (__builtin_add_overflow(entry.offset, entry.length, &end)) return invalid_data("Corrupt Corv row-group bounds");
    if (entry.offset < kFileHeaderSize || end > header.footer_offset) {
      return invalid_data("Corrupt Corv file: row group lies outside the data region");
    }
  }
  return header.row_count;
}

bool width_fidelity_enabled() {
  const std::string setting = environment_variable("CORV_WIDTH_FIDELITY").value_or("");
  return setting != "0" && setting != "no" && setting != "false" && setting != "FALSE";
}

}  // namespace corvane
