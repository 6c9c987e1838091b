#include "storage/engine/fts_settings.h"

#include "base/json.h"
#include "storage/catalog/catalog.h"
#include "storage/engine/database.h"

namespace corvane {
namespace {

constexpr std::string_view kFileName = "fts_config.json";

// Stands for the file in an in-memory database.
struct MemoryConfig {
  std::mutex mutex;
  FtsConfig config;
};

const json::Value& member(const json::Value& object, const char* name) {
  static const json::Value kNull;
  return object.IsObject() && object.HasMember(name) ? object[name] : kNull;
}

std::string text_of(const json::Value& text) { return {text.GetString(), text.GetStringLength()}; }

FtsSettings parse_settings(const json::Value& entry) {
  FtsSettings settings;
  settings.enabled = member(entry, "enabled").IsTrue();
  settings.lazy_load = member(member(entry, "config"), "lazy_load").IsTrue();
  if (const json::Value& size = member(member(entry, "config"), "cache_size"); size.IsUint64()) {
    settings.cache_size = size.GetUint64();
  }
  if (const json::Value& fields = member(entry, "index_fields"); fields.IsArray()) {
    settings.index_fields.emplace();
    for (const json::Value& field : fields.GetArray()) {
      if (field.IsString()) settings.index_fields->push_back(text_of(field));
    }
  }
  return settings;
}

std::string json_string(std::string_view text) {
  std::string out;
  append_json_string(out, text);
  return out;
}

std::string to_json(const FtsConfig& config) {
  const auto truth = [](bool value) { return value ? "true" : "false"; };
  std::vector<std::string> entries;
  for (const auto& [table, settings] : config) {
    std::vector<std::string> fields = settings.index_fields.value_or(std::vector<std::string>());
    for (std::string& field : fields) field = json_string(field);
    entries.push_back(concat(json_string(table), R"(:{"config":{"cache_size":)", settings.cache_size,
                             R"(,"lazy_load":)", truth(settings.lazy_load), R"(},"enabled":)", truth(settings.enabled),
                             R"(,"index_fields":)",
                             settings.index_fields ? concat('[', join(fields, ","), ']') : "null", '}'));
  }
  return concat('{', join(entries, ","), '}');
}

}  // namespace

Result<FtsConfig> load_fts_config(const Path& directory) {
  if (is_memory_path(directory)) {
    const auto kept = database_state(directory)->slot<MemoryConfig>();
    const std::lock_guard lock(kept->mutex);
    return kept->config;
  }
  const Path path = directory / kFileName;
  const std::optional<BufferPtr> file = TRY(read_file(path));
  if (!file) return FtsConfig();
  json::Document document;
  document.Parse<kJsonParseFlags>((*file)->data_as<char>(), (*file)->size());
  if (document.HasParseError() || !document.IsObject()) return invalid_data("Corrupt fts_config.json: ", path);

  FtsConfig config;
  for (const auto& entry : document.GetObject()) config[text_of(entry.name)] = parse_settings(entry.value);
  return config;
}

Status apply_fts_index_config(const Path& directory, const std::string& table, FtsSettings settings) {
  const CatalogLock catalog_lock = TRY(CatalogLock::acquire(directory));
  FtsConfig config = TRY(load_fts_config(directory));
  config[table] = std::move(settings);
  if (!is_memory_path(directory)) return replace_file(directory / kFileName, as_bytes(to_json(config)), Sync::Content);
  const auto kept = database_state(directory)->slot<MemoryConfig>();
  const std::lock_guard lock(kept->mutex);
  kept->config = std::move(config);
  return {};
}

Result<std::vector<std::string>> fts_enabled_databases(const Path& root) {
  std::vector<std::string> names;
  if (is_memory_path(root)) return names;
  for (const DirectoryEntry& entry : TRY(list_directory(root))) {
    if (!entry.is_directory || entry.name == kFtsDirectory) continue;
    if (TRY(stamp_of(root / entry.name / kFileName))) names.push_back(entry.name);
  }
  return names;
}

}  // namespace corvane
