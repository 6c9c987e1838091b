// Which tables of a directory have a full-text index, kept in its `fts_config.json` with keys in ascending order:
//
//   {"docs":{"config":{"cache_size":10000,"lazy_load":false},"enabled":true,"index_fields":["title"]}}
#pragma once

#include <map>

#include "base/file.h"

namespace corvane {

// What a file lacks, or has with another type, is as given here.
struct FtsSettings {
  bool enabled = false;
  std::optional<std::vector<std::string>> index_fields;  // nothing for all text columns
  bool lazy_load = false;
  uint64_t cache_size = 10'000;
  bool operator==(const FtsSettings&) const = default;
};

using FtsConfig = std::map<std::string, FtsSettings>;  // by table name

Result<FtsConfig> load_fts_config(const Path& directory);

// Sets the entry of one table, under the directory's catalog lock. A damaged file is left as it is.
Status apply_fts_index_config(const Path& directory, const std::string& table, FtsSettings settings);

// The named databases under `root` that have such a file, sorted.
Result<std::vector<std::string>> fts_enabled_databases(const Path& root);

}  // namespace corvane
