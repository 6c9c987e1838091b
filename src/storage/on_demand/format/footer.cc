#include "storage/on_demand/format/footer.h"

#include "storage/on_demand/format/schema_bytes.h"
#include "storage/on_demand/format/zone_map.h"

namespace corvane {
namespace {

constexpr size_t kSmallestFooter = 20;
constexpr size_t kEntrySize = 40;
constexpr std::string_view kTrailerMagic("CRVFOOT\0", 8);

// A section that has one list for each row group.
struct ListSection {
  std::string_view tag;
  size_t item_size;
  Bytes RowGroupEntry::*list;
};

constexpr ListSection kListSections[] = {{"ZMAP", kZoneMapEntrySize, &RowGroupEntry::zone_map},
                                         {"RCIX", sizeof(uint32_t), &RowGroupEntry::column_offsets}};

// The lists only make reading faster, so a section that is cut short ends without an error.
void read_lists(ByteReader& reader, const ListSection& section, std::vector<RowGroupEntry>& entries) {
  if (!reader.accept(section.tag) || reader.remaining() < sizeof(uint32_t)) return;
  const uint32_t lists = *reader.read<uint32_t>("");
  for (size_t i = 0; i < lists && reader.remaining() >= sizeof(uint16_t); ++i) {
    const size_t stated = *reader.read<uint16_t>("");
    const size_t whole = std::min(stated, reader.remaining() / section.item_size);
    const Bytes list = *reader.items(whole, section.item_size, "");
    if (i < entries.size()) entries[i].*section.list = list;
    if (whole < stated) return;
  }
}

void write_lists(const ListSection& section, const std::vector<RowGroupEntry>& entries, ByteWriter& out) {
  const auto has_list = [&](const RowGroupEntry& entry) { return entry.rows > 0 || !(entry.*section.list).empty(); };
  if (std::ranges::none_of(entries, has_list)) return;
  out.bytes(section.tag);
  out.write<uint32_t>(entries.size());
  for (const RowGroupEntry& entry : entries) {
    const Bytes list = entry.*section.list;
    const size_t items = std::min<size_t>(list.size() / section.item_size, UINT16_MAX);
    out.write<uint16_t>(items);
    out.bytes(list.first(items * section.item_size));
  }
}

}  // namespace

Result<FileFooter> parse_v4_footer(const BufferPtr& region) {
  ByteReader reader(region->span_as<uint8_t>());
  if (reader.remaining() < kSmallestFooter) return invalid_data("V4 footer too small");
  const std::string_view schema_bytes = TRY(reader.text<uint64_t>("V4 footer: schema overflow"));
  FileFooter footer;
  footer.schema = std::make_shared<FileSchema>(TRY(parse_schema(as_bytes(schema_bytes))));

  const uint32_t count = TRY(reader.read<uint32_t>("V4 footer: truncated row group directory"));
  const uint8_t* stored = TRY(reader.items(count, kEntrySize, "V4 footer: RG meta overflow")).data();
  footer.row_groups.reserve(count);
  for (size_t i = 0; i < count; ++i, stored += kEntrySize) {
    footer.row_groups.push_back({.offset = load<uint64_t>(stored),
                                 .length = load<uint64_t>(stored + 8),
                                 .rows = load<uint32_t>(stored + 16),
                                 .deleted = load<uint32_t>(stored + 36),
                                 .min_id = load<uint64_t>(stored + 20),
                                 .max_id = load<uint64_t>(stored + 28),
                                 .lists_owner = region});
  }
  for (const ListSection& section : kListSections) read_lists(reader, section, footer.row_groups);
  return footer;
}

Status write_v4_footer(const FileFooter& footer, ByteWriter& out, Trailers trailers) {
  const size_t start = out.size();
  out.write<uint64_t>(0);
  TRY(write_schema(*footer.schema, out));
  out.patch<uint64_t>(start, out.size() - start - sizeof(uint64_t));

  out.write<uint32_t>(footer.row_groups.size());
  for (const RowGroupEntry& entry : footer.row_groups) {
    out.write<uint64_t>(entry.offset);
    out.write<uint64_t>(entry.length);
    out.write<uint32_t>(entry.rows);
    out.write<uint64_t>(entry.min_id);
    out.write<uint64_t>(entry.max_id);
    out.write<uint32_t>(entry.deleted);
  }
  for (const ListSection& section : kListSections) write_lists(section, footer.row_groups, out);

  const uint64_t length = out.size() - start + sizeof(uint64_t) + kTrailerMagic.size();
  for (int i = 0; i < std::to_underlying(trailers); ++i) {
    out.write<uint64_t>(length);
    out.bytes(kTrailerMagic);
  }
  return {};
}

}  // namespace corvane
