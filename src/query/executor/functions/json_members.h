// The members of JSON documents at some paths, found in one pass that builds nothing.
#pragma once

#include <deque>
#include <span>
#include <vector>

#include "base/json_cursor.h"

namespace corvane {

class JsonMembers {
 public:
  // Paths such as "$.a.b", which lead through objects alone. Their texts must outlive this.
  explicit JsonMembers(std::span<const std::string_view> paths);

  // Looks through all of `document`, which must live until the next one. A text that is no JSON has no members.
  void read(std::string_view document);

  // Appends what the last document has at `paths[path]`: a string as what it stands for, an object or an array
  // compactly, with members in the order of their keys. False for null, and where there is nothing.
  bool append(size_t path, std::string& out) const;

 private:
  // A key on the way of some paths.
  struct Step {
    std::string_view key;
    std::vector<Step*> next;
    std::string_view value;  // as the document has it
  };

  static bool pass_value(JsonCursor& json, Step& step, int most_levels);
  static Step* next_step(const Step& step, std::string_view written_key);

  std::deque<Step> steps_;         // the first is the document
  std::vector<const Step*> ends_;  // of each path
};

}  // namespace corvane
