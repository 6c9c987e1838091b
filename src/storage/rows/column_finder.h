// The positions of a table's columns by their names, also where there are hundreds.
#pragma once

#include <unordered_map>

#include "storage/schema.h"

namespace corvane {

// For one row or batch of columns, in one thread. The schema must outlive it.
class ColumnFinder {
 public:
  explicit ColumnFinder(const FileSchema& schema) : schema_(schema) {}

  std::optional<size_t> find(std::string_view name) {
    constexpr size_t kFewColumns = 16, kFewSearches = 16;
    const std::vector<SchemaColumn>& columns = schema_.columns;
    // Rows mostly name their columns in the table's order.
    if (next_ < columns.size() && columns[next_].name == name) return next_++;
    // To note all positions takes longer than a few searches.
    if (columns.size() <= kFewColumns || searches_++ < kFewSearches) {
      return followed_by_next(schema_.column_index(name));
    }
    if (positions_.empty()) {
      for (size_t index = 0; index < columns.size(); ++index) positions_.try_emplace(columns[index].name, index);
    }
    const auto found = positions_.find(name);
    return followed_by_next(found == positions_.end() ? std::nullopt : std::optional(found->second));
  }

 private:
  std::optional<size_t> followed_by_next(std::optional<size_t> position) {
    if (position) next_ = *position + 1;
    return position;
  }

  const FileSchema& schema_;
  size_t next_ = 0, searches_ = 0;
  std::unordered_map<std::string_view, size_t> positions_;
};

}  // namespace corvane
