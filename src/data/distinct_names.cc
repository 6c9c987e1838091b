#include "data/distinct_names.h"

#include <unordered_map>
#include <unordered_set>

namespace corvane {

std::vector<std::string> distinct_names(std::vector<std::string> names) {
  std::unordered_set<std::string> taken(names.begin(), names.end());
  if (taken.size() == names.size()) return names;
  std::unordered_map<std::string, size_t> used;  // how far the numbers behind a name have come
  for (std::string& name : names) {
    const auto [entry, is_first] = used.try_emplace(name, 0);
    if (is_first) continue;
    std::string numbered;
    do {
      numbered = entry->first + '_' + std::to_string(++entry->second);
    } while (!taken.insert(numbered).second);
    name = std::move(numbered);
  }
  return names;
}

}  // namespace corvane
