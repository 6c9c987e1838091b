// Looking into JSON text without parsing it. Only what a path leads through is read, nothing is validated, and values
// come back as they are written, escapes included.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

namespace corvane {

// A path such as "$.a.b[1][0]". It refers to its text.
class JsonScanPath {
 public:
  explicit JsonScanPath(std::string_view path);

  // The value at the path, a string without its quotes.
  std::optional<std::string_view> extract(std::string_view document) const;

 private:
  // To a member, or to an element.
  struct Step {
    std::string_view key;
    std::optional<uint64_t> index;
  };

  std::vector<Step> steps_;
  bool leads_nowhere_ = false;  // as "$[-1]" and "$[x]" do
};

// 0 for a text that is no array.
int64_t count_json_array(std::string_view text);

// Judges by the first and last characters: "ARRAY", "OBJECT", "STRING", "BOOLEAN", "INTEGER", "REAL", "NULL".
std::string_view json_type_of(std::string_view text);

}  // namespace corvane
