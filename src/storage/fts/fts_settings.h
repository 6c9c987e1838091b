// Which tables of a directory have a full-text index, kept in its `fts_config.json` with keys in ascending order:
//
//   {"docs":{"config":{"cache_size":10000,"lazy_load":false},"enabled":true,"index_fields":["title"]}}
//
// A table goes by the name of its file. What others have written beside these members stays.
#pragma once

#include <map>

#include "base/file.h"
#include "storage/row_changes.h"

namespace corvane {

// What a file lacks, or has with another type, is as given here.
struct FtsSettings {
  bool enabled = false;
  std::optional<std::vector<std::string>> index_fields;  // nothing for all text columns
  bool lazy_load = false;
  uint64_t cache_size = 10'000;
  bool operator==(const FtsSettings&) const = default;
};

struct FtsConfig {
  std::map<std::string, FtsSettings> tables;
  std::map<std::string, std::string> entries;  // of the same tables, as JSON

  const FtsSettings* find(const std::string& table) const {
    const auto found = tables.find(table);
    return found == tables.end() ? nullptr : &found->second;
  }
};
using FtsConfigPtr = std::shared_ptr<const FtsConfig>;

// Fails with "Corrupt fts_config.json" while the file is damaged.
Result<FtsConfigPtr> load_fts_config(const Path& directory);

// The table's entry; nothing without one. A damaged file counts as an empty one.
std::optional<FtsSettings> fts_settings_of(const Path& table);

// Each changes the entry of the table with that path under the directory's catalog lock. A damaged file is left as it
// is.

// A new entry in place of any other.
Status apply_fts_index_config(const Path& table, const FtsSettings& settings, DurabilityLevel durability);
// Makes an entry only in order to enable it.
Status set_fts_enabled(const Path& table, bool enabled, DurabilityLevel durability);
// For a table that has an entry.
Status set_fts_fields(const Path& table, const std::optional<std::vector<std::string>>& index_fields,
                      DurabilityLevel durability);
Status remove_fts_config(const Path& table, DurabilityLevel durability);

// The named databases under `root` that have such a file, sorted.
Result<std::vector<std::string>> fts_enabled_databases(const Path& root);

}  // namespace corvane
