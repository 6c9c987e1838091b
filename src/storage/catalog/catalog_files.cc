#include "storage/catalog/catalog_files.h"

namespace corvane {
namespace {

constexpr std::string_view kCatalogMagic = "CRVTBL02";
constexpr uint32_t kCatalogVersion = 2;
constexpr uint64_t kCatalogHeaderBytes = 32;
constexpr uint64_t kSlotBytes = 4 + kLongestTableName + 4;

constexpr std::string_view kRegistryMagic = "CRVSCM01";
constexpr uint32_t kRegistryVersion = 1;
constexpr uint64_t kRegistryHeaderBytes = 24;
constexpr uint64_t kRegistryBytes = kRegistryHeaderBytes + 262'144;

constexpr std::string_view kChecksumFailed = " failed its checksum (corrupt or tampered)";

uint64_t catalog_bytes(uint64_t slots) { return kCatalogHeaderBytes + kSlotBytes * slots; }

// Whether the last four bytes are the CRC-32 of the others.
bool is_intact(Bytes bytes) { return crc32(bytes.first(bytes.size() - 4)) == load<uint32_t>(bytes.last(4).data()); }

// Only what is used is read: the zeros behind it would be a third of the work of a CREATE or DROP. The file has `size`
// bytes.
Result<std::vector<uint8_t>> read_range(const File& file, uint64_t size, uint64_t begin, uint64_t end,
                                        std::string_view truncated) {
  if (size < end) return invalid_data(truncated);
  std::vector<uint8_t> bytes(end - begin);
  if (TRY(file.read_at(begin, bytes)) < bytes.size()) return invalid_data(truncated);
  return bytes;
}

void seal(ByteWriter& out, size_t start) { out.write<uint32_t>(crc32(out.view().subspan(start))); }

}  // namespace

Result<TableCatalog> TableCatalog::read(const File& file) {
  const Path& path = file.path();
  const std::string truncated = concat("table catalog ", path, " is truncated");
  const uint64_t size = TRY(file.stamp()).size;
  const std::vector<uint8_t> header = TRY(read_range(file, size, 0, kCatalogHeaderBytes, truncated));
  ByteReader reader(header);
  if (!reader.accept(kCatalogMagic)) return invalid_data("table catalog ", path, " has an invalid magic header");
  TableCatalog catalog;
  TRY(reader.read<uint32_t>(truncated));
  catalog.capacity = TRY(reader.read<uint32_t>(truncated));
  catalog.generation = TRY(reader.read<uint64_t>(truncated));
  const uint32_t count = TRY(reader.read<uint32_t>(truncated));
  const uint32_t high_water = TRY(reader.read<uint32_t>(truncated));
  if (size < catalog_bytes(catalog.capacity)) return invalid_data(truncated);
  const uint64_t end = catalog_bytes(std::min<uint64_t>(high_water + uint64_t{1}, catalog.capacity));
  const std::vector<uint8_t> used = TRY(read_range(file, size, kCatalogHeaderBytes, end, truncated));

  uint32_t found = 0;
  for (ByteReader slots(used); !slots.at_end();) {
    const Bytes slot = TRY(slots.bytes(kSlotBytes, truncated));
    const size_t length = std::min<size_t>(load<uint32_t>(slot.data()), kLongestTableName);
    const std::string_view name = as_text(slot.subspan(4, length));
    if (length && !is_intact(slot)) return invalid_data("table catalog ", path, kChecksumFailed);
    if (!is_valid_utf8(name)) return invalid_data("table catalog name is not UTF-8");
    catalog.slots.emplace_back(name);
    found += length > 0;
  }
  // No sum covers the header or a free slot, so the count alone tells of a name that has vanished.
  if (found < count) return invalid_data("table catalog ", path, kChecksumFailed);
  return catalog;
}

void TableCatalog::add(std::string name) {
  const auto free = std::ranges::find(slots, "");
  (free == slots.end() ? slots.emplace_back() : *free) = std::move(name);
}

Result<uint64_t> TableCatalog::write(ByteWriter& out, const Path& path) const {
  std::span<const std::string> used = slots;
  while (!used.empty() && used.back().empty()) used = used.first(used.size() - 1);
  if (used.size() > capacity) return fail(ErrorKind::Other, "table catalog ", path, " is full (", capacity, " tables)");

  out.bytes(kCatalogMagic);
  out.write<uint32_t>(kCatalogVersion);
  out.write<uint32_t>(capacity);
  out.write<uint64_t>(generation);
  out.write<uint32_t>(used.size() - std::ranges::count(used, ""));
  out.write<uint32_t>(std::max<size_t>(used.size(), 1) - 1);
  for (const std::string& name : used) {
    const size_t start = out.size();
    TRY(out.text<uint32_t>(name, "table name"));
    out.zeros(kLongestTableName - name.size());
    name.empty() ? out.zeros(4) : seal(out, start);
  }
  return catalog_bytes(capacity);
}

Result<TableSchemaRegistry> TableSchemaRegistry::read(const File& file) {
  const Path& path = file.path();
  const std::string truncated = concat("table schema ", path, " is truncated");
  const std::string corrupt = concat("table schema ", path, kChecksumFailed);
  const uint64_t size = TRY(file.stamp()).size;
  const std::vector<uint8_t> header_bytes = TRY(read_range(file, size, 0, kRegistryHeaderBytes, truncated));
  ByteReader header(header_bytes);
  if (!header.accept(kRegistryMagic)) return invalid_data("table schema ", path, " has an invalid magic header");
  if (TRY(header.read<uint32_t>(truncated)) != kRegistryVersion) {
    return invalid_data("table schema ", path, " has an unsupported version");
  }
  TableSchemaRegistry registry;
  const uint32_t count = TRY(header.read<uint32_t>(truncated));
  const uint64_t end = std::max<uint64_t>(TRY(header.read<uint32_t>(truncated)), kRegistryHeaderBytes);
  registry.generation = TRY(header.read<uint32_t>(truncated));

  const std::vector<uint8_t> used = TRY(read_range(file, size, kRegistryHeaderBytes, end, truncated));
  for (ByteReader reader(used); !reader.at_end();) {
    const Bytes rest = reader.rest();
    const uint32_t name_length = TRY(reader.read<uint32_t>(corrupt));
    const uint32_t schema_length = TRY(reader.read<uint32_t>(corrupt));
    const std::string_view name = as_text(TRY(reader.bytes(name_length, corrupt)));
    const std::string_view schema = as_text(TRY(reader.bytes(schema_length, corrupt)));
    TRY(reader.read<uint32_t>(corrupt));
    if (name.empty() || !is_intact(rest.first(rest.size() - reader.remaining()))) return invalid_data(corrupt);
    if (!is_valid_utf8(name)) return invalid_data("table schema name is not UTF-8");
    registry.records.push_back({std::string(name), std::string(schema)});
  }
  if (registry.records.size() < count) return invalid_data(corrupt);
  return registry;
}

Result<uint64_t> TableSchemaRegistry::write(ByteWriter& out, const Path& path) const {
  uint64_t end = kRegistryHeaderBytes;
  for (const Record& record : records) end += 12 + record.name.size() + record.schema.size();
  if (end > kRegistryBytes) return fail(ErrorKind::OutOfMemory, "table schema registry ", path, " is full");

  out.bytes(kRegistryMagic);
  out.write<uint32_t>(kRegistryVersion);
  out.write<uint32_t>(records.size());
  out.write<uint32_t>(end);
  out.write<uint32_t>(generation);
  for (const Record& record : records) {
    const size_t start = out.size();
    out.write<uint32_t>(record.name.size());
    out.write<uint32_t>(record.schema.size());
    out.bytes(record.name);
    out.bytes(record.schema);
    seal(out, start);
  }
  return kRegistryBytes;
}

}  // namespace corvane
