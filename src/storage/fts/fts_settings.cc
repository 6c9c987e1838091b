#include "storage/fts/fts_settings.h"

#include "base/functional.h"
#include "base/json.h"
#include "storage/catalog/catalog.h"
#include "storage/final_stamp.h"
#include "storage/table/backend_cache.h"
#include "storage/table_paths.h"

namespace corvane {
namespace {

constexpr std::string_view kFileName = "fts_config.json";

// What was last read of the file; for an in-memory database, the document itself.
struct KnownConfig {
  ForkSafeMutex mutex;
  FtsConfigPtr config = std::make_shared<const FtsConfig>();
  std::optional<FileStamp> stamp;  // nothing when `config` may be out of date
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

// False when the value is nested deeper than any that we write, and than recursion should follow.
bool sort_members(json::Value& value, int depth = 0) {
  if (depth > 100) return false;
  const auto is_sorted = [&](json::Value& inner) { return sort_members(inner, depth + 1); };
  if (value.IsArray()) return std::ranges::all_of(value.GetArray(), is_sorted);
  if (!value.IsObject()) return true;
  std::sort(value.MemberBegin(), value.MemberEnd(),
            [](const auto& a, const auto& b) { return text_of(a.name) < text_of(b.name); });
  return std::ranges::all_of(value.GetObject(), [&](auto& one) { return is_sorted(one.value); });
}

std::string to_json(const json::Value& value) {
  json::StringBuffer text;
  json::Writer<json::StringBuffer> writer(text);
  value.Accept(writer);
  return {text.GetString(), text.GetSize()};
}

Result<json::Document> parse(std::string_view text, const Path& directory) {
  json::Document document;
  document.Parse<kJsonParseFlags>(text.data(), text.size());
  if (document.HasParseError() || !document.IsObject() || !sort_members(document)) {
    return invalid_input("Corrupt fts_config.json: ", directory / kFileName);
  }
  return document;
}

FtsConfigPtr config_of(const json::Document& document) {
  auto config = std::make_shared<FtsConfig>();
  for (const auto& entry : document.GetObject()) {
    config->tables[text_of(entry.name)] = parse_settings(entry.value);
    config->entries[text_of(entry.name)] = to_json(entry.value);
  }
  return config;
}

std::string to_json(const FtsConfig& config) {
  std::string text = "{";
  for (const auto& [table, entry] : config.entries) {
    if (text.size() > 1) text += ',';
    append_json_string(text, table);
    text += ':' + entry;
  }
  return text + '}';
}

using Allocator = json::Document::AllocatorType;

json::Value string_value(const std::string& text, Allocator& allocator) { return json::Value(text, allocator); }

void set_member(json::Value& object, const std::string& name, json::Value value, Allocator& allocator) {
  const auto found = object.FindMember(name.c_str());
  if (found != object.MemberEnd()) {
    found->value = std::move(value);
  } else {
    object.AddMember(string_value(name, allocator), std::move(value), allocator);
  }
}

json::Value fields_value(const std::optional<std::vector<std::string>>& fields, Allocator& allocator) {
  if (!fields) return json::Value();
  json::Value list(json::kArrayType);
  for (const std::string& field : *fields) list.PushBack(string_value(field, allocator), allocator);
  return list;
}

json::Value entry_value(const FtsSettings& settings, Allocator& allocator) {
  json::Value options(json::kObjectType), entry(json::kObjectType);
  set_member(options, "cache_size", json::Value(settings.cache_size), allocator);
  set_member(options, "lazy_load", json::Value(settings.lazy_load), allocator);
  set_member(entry, "config", std::move(options), allocator);
  set_member(entry, "enabled", json::Value(settings.enabled), allocator);
  set_member(entry, "index_fields", fields_value(settings.index_fields, allocator), allocator);
  return entry;
}

Status change_config(const Path& directory, DurabilityLevel durability,
                     FunctionRef<void(json::Document& document)> change) {
  const CatalogLock catalog_lock = TRY(CatalogLock::acquire(directory));
  const std::string before = to_json(*TRY(load_fts_config(directory)));
  json::Document document = TRY(parse(before, directory));
  change(document);
  sort_members(document);
  const std::string after = to_json(document);
  if (after == before) return {};
  const auto known = database_state(directory)->slot<KnownConfig>();
  if (!is_memory_path(directory)) {
    const Path path = directory / kFileName;
    TRY(document.ObjectEmpty()
            ? remove_file(path)
            : replace_file(path, as_bytes(after), Sync::Content, directory / TableCatalog::kFileName));
    if (durability == DurabilityLevel::Max) TRY(sync_directory(directory));
  }
  const std::lock_guard lock(known->mutex);
  known->stamp.reset();
  if (is_memory_path(directory)) known->config = config_of(document);
  return {};
}

}  // namespace

Result<FtsConfigPtr> load_fts_config(const Path& directory) {
  const auto known = database_state(directory)->slot<KnownConfig>();
  if (is_memory_path(directory)) {
    const std::lock_guard lock(known->mutex);
    return known->config;
  }
  const Path path = directory / kFileName;
  const auto now = std::chrono::system_clock::now();
  const std::optional<FileStamp> stamp = TRY(stamp_of(path));
  if (!stamp) return std::make_shared<const FtsConfig>();
  if (const std::lock_guard lock(known->mutex); known->stamp == stamp) return known->config;

  const std::optional<BufferPtr> file = TRY(read_file(path));
  FtsConfigPtr config = config_of(TRY(parse(file ? std::string_view(**file) : "{}", directory)));
  const std::lock_guard lock(known->mutex);
  known->stamp = is_stamp_final(*stamp, now) ? stamp : std::nullopt;
  return known->config = std::move(config);
}

std::optional<FtsSettings> fts_settings_of(const Path& table) {
  const Result<FtsConfigPtr> config = load_fts_config(table.parent_path());
  const FtsSettings* entry = config ? (*config)->find(table_name_of_path(table)) : nullptr;
  return entry ? std::optional(*entry) : std::nullopt;
}

Status apply_fts_index_config(const Path& table, const FtsSettings& settings, DurabilityLevel durability) {
  return change_config(table.parent_path(), durability, [&](json::Document& document) {
    Allocator& allocator = document.GetAllocator();
    set_member(document, table_name_of_path(table), entry_value(settings, allocator), allocator);
  });
}

Status set_fts_enabled(const Path& table, bool enabled, DurabilityLevel durability) {
  return change_config(table.parent_path(), durability, [&](json::Document& document) {
    Allocator& allocator = document.GetAllocator();
    const std::string name = table_name_of_path(table);
    const auto entry = document.FindMember(name.c_str());
    if (entry == document.MemberEnd()) {
      if (enabled) set_member(document, name, entry_value({.enabled = true}, allocator), allocator);
    } else if (entry->value.IsObject()) {
      set_member(entry->value, "enabled", json::Value(enabled), allocator);
    }
  });
}

Status set_fts_fields(const Path& table, const std::optional<std::vector<std::string>>& index_fields,
                      DurabilityLevel durability) {
  return change_config(table.parent_path(), durability, [&](json::Document& document) {
    const auto entry = document.FindMember(table_name_of_path(table).c_str());
    if (entry == document.MemberEnd() || !entry->value.IsObject()) return;
    Allocator& allocator = document.GetAllocator();
    set_member(entry->value, "index_fields", fields_value(index_fields, allocator), allocator);
  });
}

Status remove_fts_config(const Path& table, DurabilityLevel durability) {
  const std::string name = table_name_of_path(table);
  if (const Result<FtsConfigPtr> config = load_fts_config(table.parent_path()); config && !(*config)->find(name))
    return {};
  return change_config(table.parent_path(), durability,
                       [&](json::Document& document) { document.RemoveMember(name.c_str()); });
}

Result<std::vector<std::string>> fts_enabled_databases(const Path& root) {
  std::vector<std::string> names;
  if (is_memory_path(root)) {
    for (const Path directory : BackendCache::instance().directories_under(root)) {
      if (directory.parent_path() == root && !TRY(load_fts_config(directory))->tables.empty())
        names.push_back(directory.filename());
    }
    std::ranges::sort(names);
    return names;
  }
  for (const DirectoryEntry& entry : TRY(list_directory(root))) {
    if (!entry.is_directory || entry.name.starts_with('.') || entry.name == kFtsDirectory) continue;
    if (TRY(stamp_of(root / entry.name / kFileName))) names.push_back(entry.name);
  }
  return names;
}

}  // namespace corvane
