#include "storage/index/index_catalog.h"

#include "base/open_directory.h"
#include "storage/table_paths.h"

namespace corvane {
namespace {

constexpr std::array<std::string_view, 2> kExtensions = {".btidx", ".hashidx"};  // by kind
constexpr std::string_view kCutShort = "it ends inside an entry";

struct MemoryCatalog {
  ForkSafeMutex mutex;
  IndexCatalog indexes;
};

Path index_catalog_path(const Path& table) {
  return index_directory(table) / concat(table_name_of_path(table), ".idxcat");
}

// With a full stop for the `_` when the table's name has one: else index `b_c` of `a` and index `c` of `a_b` would
// share a file.
std::string index_file_prefix(const Path& table) {
  const std::string name = table_name_of_path(table);
  return concat(name, name.contains('_') ? '.' : '_');
}

Path next_catalog_path(const Path& table) { return with_suffix(index_catalog_path(table), ".next"); }

Result<std::string> read_text(ByteReader& reader) {
  const std::string_view text = TRY(reader.text<uint64_t>(kCutShort));
  if (!is_valid_utf8(text)) return invalid_data("a name is no UTF-8");
  return std::string(text);
}

Result<IndexMeta> read_entry(ByteReader& reader, bool has_key_format) {
  IndexMeta index;
  const std::string key = TRY(read_text(reader));
  index.name = TRY(read_text(reader));
  const std::string first_column = TRY(read_text(reader));
  const uint32_t kind = TRY(reader.read<uint32_t>(kCutShort));
  const uint8_t unique = TRY(reader.read<uint8_t>(kCutShort));
  const uint32_t data_type = TRY(reader.read<uint32_t>(kCutShort));
  if (kind > 1 || unique > 1 || data_type >= std::size(kDataTypeNames)) return invalid_data("a code is unknown");
  index.kind = static_cast<IndexKind>(kind);
  index.unique = unique;
  index.data_type = static_cast<DataType>(data_type);
  index.created_at = TRY(reader.read<int64_t>(kCutShort));
  for (uint64_t left = TRY(reader.read<uint64_t>(kCutShort)); left > 0; --left) {
    index.columns.push_back(TRY(read_text(reader)));
  }
  if (index.columns.empty()) index.columns.push_back(first_column);
  index.key_format = has_key_format ? TRY(reader.read<uint8_t>(kCutShort)) : 0;
  if (key != index.name || first_column != index.columns[0]) return invalid_data("an entry contradicts itself");
  return index;
}

Result<IndexCatalog> decode(Bytes bytes, bool has_key_format) {
  ByteReader reader(bytes);
  IndexCatalog catalog;
  for (uint64_t left = TRY(reader.read<uint64_t>(kCutShort)); left > 0; --left) {
    catalog.push_back(TRY(read_entry(reader, has_key_format)));
  }
  if (!reader.at_end()) return invalid_data("there are bytes behind its last entry");
  return catalog;
}

Result<IndexCatalog> decode(Bytes bytes) {
  Result<IndexCatalog> catalog = decode(bytes, true);
  if (catalog) return catalog;
  Result<IndexCatalog> older = decode(bytes, false);
  return older ? older : catalog;
}

void remove_unfit(IndexCatalog& catalog, const FileSchema& schema) {
  std::erase_if(catalog, [&](const IndexMeta& index) {
    return !std::ranges::all_of(index.columns, [&](const auto& name) { return schema.column_index(name).has_value(); });
  });
}

Result<IndexCatalog> decode_for(const FileSchema& schema, Bytes bytes) {
  Result<IndexCatalog> catalog = decode(bytes);
  if (!catalog) return catalog;
  for (const IndexMeta& index : *catalog) {
    for (const std::string& column : index.columns) {
      if (!schema.column_index(column)) return invalid_data("the table has no column '", column, "'");
    }
  }
  return catalog;
}

Result<ByteWriter> encode(const IndexCatalog& catalog) {
  ByteWriter out;
  const auto write_text = [&](std::string_view text) { return out.text<uint64_t>(text, "A name"); };
  out.write<uint64_t>(catalog.size());
  for (const IndexMeta& index : catalog) {
    for (const std::string& text : {index.name, index.name, index.columns[0]}) TRY(write_text(text));
    out.write<uint32_t>(std::to_underlying(index.kind));
    out.write<uint8_t>(index.unique);
    out.write<uint32_t>(std::to_underlying(index.data_type));
    out.write<int64_t>(index.created_at);
    out.write<uint64_t>(index.columns.size());
    for (const std::string& column : index.columns) TRY(write_text(column));
    out.write<uint8_t>(index.key_format);
  }
  return out;
}

// Unlike the index files, the catalog can't be built anew: it is synced at every durability.
Status write_file(const Path& path, const IndexCatalog& catalog, const Path& table) {
  TRY(make_folder(path.parent_path()));
  return replace_file(path, TRY(encode(catalog)).view(), Sync::All, table);
}

Result<IndexCatalog> read_catalog(TableBackend& table, const FileSchema& schema, bool holds_lock) {
  if (table.in_memory()) {
    const auto catalog = table.slot<MemoryCatalog>();
    const std::lock_guard lock(catalog->mutex);
    IndexCatalog indexes = catalog->indexes;
    remove_unfit(indexes, schema);
    return indexes;
  }
  const Path path = index_catalog_path(table.path());
  if (holds_lock) TRY(refuse_link(path.parent_path()));
  const std::optional<BufferPtr> content = TRY(read_file(path));
  if (!content) return IndexCatalog();
  Result<IndexCatalog> catalog = decode_for(schema, (*content)->span_as<uint8_t>());
  if (catalog) return catalog;

  const Path next_path = next_catalog_path(table.path());
  if (const std::optional<BufferPtr> next_content = TRY(read_file(next_path))) {
    if (Result<IndexCatalog> next = decode_for(schema, (*next_content)->span_as<uint8_t>())) {
      if (holds_lock) TRY(rename_file(next_path, path));
      return next;
    }
  }
  return prefixed(std::move(catalog), "Damaged index catalog ", path, ": ");
}

}  // namespace

KeyColumns IndexMeta::key_columns(const FileSchema& schema) const {
  KeyColumns positions;
  for (const std::string& column : columns) positions.push_back(*schema.column_index(column));
  return positions;
}

Path IndexMeta::file_path(const Path& table) const {
  return index_directory(table) /
         concat(index_file_prefix(table), sanitized_name(name), kExtensions[std::to_underlying(kind)]);
}

Path index_directory(const Path& table) { return table.parent_path() / kIndexDirectory; }

Result<IndexCatalog> read_index_catalog(TableBackend& table, const FileSchema& schema) {
  return read_catalog(table, schema, false);
}

Result<IndexCatalog> read_index_catalog_for_any_state(TableBackend& table, const FileSchema& schema) {
  const std::optional<BufferPtr> content = TRY(read_file(index_catalog_path(table.path())));
  if (!content) return IndexCatalog();
  IndexCatalog catalog = TRY(decode((*content)->span_as<uint8_t>()));
  remove_unfit(catalog, schema);
  return catalog;
}

Result<IndexCatalog> read_index_catalog(WriteScope& scope) {
  return read_catalog(scope.table(), *scope.snapshot()->schema(), true);
}

Status write_index_catalog(WriteScope& scope, const IndexCatalog& catalog) {
  if (scope.table().in_memory()) {
    const auto kept = scope.table().slot<MemoryCatalog>();
    const std::lock_guard lock(kept->mutex);
    kept->indexes = catalog;
    return {};
  }
  TRY(remove_file(next_catalog_path(scope.table().path())));
  return write_file(index_catalog_path(scope.table().path()), catalog, scope.table().path());
}

Status change_columns_with_catalog(WriteScope& scope, const IndexCatalog& next, FunctionRef<Status()> change) {
  if (scope.table().in_memory()) {
    TRY(change());
    return write_index_catalog(scope, next);
  }
  const Path next_path = next_catalog_path(scope.table().path());
  TRY(write_file(next_path, next, scope.table().path()));
  TRY(change());
  std::ignore = rename_file(next_path, index_catalog_path(scope.table().path()));  // else the next writer does it
  return {};
}

Status remove_indexes(const Path& table) {
  if (!refuse_link(index_directory(table))) return {};
  TRY(remove_file(next_catalog_path(table)));
  TRY(remove_file(index_catalog_path(table)));
  const Path directory = index_directory(table);
  const std::string prefix = index_file_prefix(table);
  for (const DirectoryEntry& entry : TRY(list_directory(directory))) {
    const size_t extension = entry.name.find('.', prefix.size());
    if (!entry.name.starts_with(prefix) || extension == std::string::npos) continue;
    if (std::ranges::count(kExtensions, entry.name.substr(extension)) > 0) TRY(remove_file(directory / entry.name));
  }
  return settle_removals(directory);
}

}  // namespace corvane
