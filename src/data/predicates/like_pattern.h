// SQL's LIKE: `%` is any run of characters, `_` one character, and case counts.
//
// A backslash makes a following `%`, `_` or backslash stand for itself, with two exceptions. A `%` that ends the
// pattern is a wildcard even behind a backslash, unless the pattern has a `%` inside, or begins with one and has a
// `_`. And in a pattern whose only wildcards are a `%` at either end, a backslash is an ordinary character.
#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "data/bitmap.h"

namespace corvane {

// Matching takes time of text × pattern at most.
class LikePattern {
 public:
  explicit LikePattern(std::string_view pattern);

  bool matches(std::string_view text) const;

  // Bit i is the answer for the text from `offsets[i]` to `offsets[i + 1]` of `data`.
  Bitmap match_all(std::span<const int32_t> offsets, const char* data) const;

  // What every matching text begins with.
  std::string_view prefix() const;

 private:
  // Some characters of any kind, then a literal text.
  struct Step {
    size_t any_characters = 0;
    std::string literal;
  };
  // What stands between two `%`.
  using Segment = std::vector<Step>;

  void parse(std::string_view pattern, bool escapes);
  static size_t match_at(std::span<const Step> steps, std::string_view text, size_t position);
  static size_t match_first(std::span<const Step> steps, std::string_view text, size_t position);
  static bool match_end(std::span<const Step> steps, std::string_view text);

  std::vector<Segment> segments_;  // one more than there are runs of `%`
  std::string required_;           // the longest literal between two `%`
};

}  // namespace corvane
