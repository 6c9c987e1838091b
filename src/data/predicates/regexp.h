// Regular expressions over UTF-8 text, compiled to native code by PCRE2.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/result.h"

struct pcre2_real_code_8;
struct pcre2_real_match_data_8;

namespace corvane {

// A compiled pattern. Immutable; copies share it.
class Regexp {
 public:
  // A pattern that does not compile is invalid input.
  static Result<Regexp> compile(std::string_view pattern);

 private:
  friend class RegexpSearch;
  Regexp(std::shared_ptr<pcre2_real_code_8> code, std::string_view pattern)
      : code_(std::move(code)), pattern_(std::make_shared<const std::string>(pattern)) {}

  std::shared_ptr<pcre2_real_code_8> code_;
  std::shared_ptr<const std::string> pattern_;
};

// One thread's searches for a pattern. Where backtracking takes too long, PCRE2's other matcher tells whether there is a
// match and where it begins, if it reads the pattern alike; it knows no groups. Whatever still runs wild is an error,
// not a hang, and ends with its statement.
class RegexpSearch {
 public:
  explicit RegexpSearch(Regexp regexp);

  // Whether the pattern matches anywhere in `text`.
  Result<bool> matches(std::string_view text);
  // The first match in `text`, which has to outlive the use of its groups.
  Result<bool> find(std::string_view text);
  // The next match, which does not overlap the last.
  Result<bool> find_next();

  // A group of the last match; group 0 is all of it. `nullopt` for a group that does not exist or took no part.
  std::optional<std::string_view> group(uint64_t number) const;
  std::optional<std::string_view> group_named(std::string_view name) const;

 private:
  struct Release {
    void operator()(pcre2_real_match_data_8* match) const;
  };

  int run(size_t start, uint32_t options, uint32_t most_steps);
  int run_slowly(size_t start, uint32_t options);
  Result<bool> search(size_t start, uint32_t options, bool needs_groups);

  Regexp regexp_;
  std::shared_ptr<pcre2_real_code_8> slow_code_;  // null until backtracking took too long
  std::unique_ptr<pcre2_real_match_data_8, Release> match_;
  std::string_view text_;
  bool is_valid_ = false;  // whether the slow matcher has checked that the rest of the text is UTF-8
  size_t groups_ = 0;
};

}  // namespace corvane
