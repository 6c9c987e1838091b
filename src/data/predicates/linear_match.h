// Regular expressions in linear time, for the texts on which backtracking takes too long.
#pragma once

#include <optional>
#include <string>
#include <string_view>

namespace corvane {

// `pattern`, which PCRE2 has compiled, in the language of Arrow's matcher, so that both find the same in a text that is
// ASCII or, with `is_ascii` false, in any without characters beyond U+FFFF: of those, the matchers know different ones.
// Nothing for look-around, references back and whatever else that matcher lacks or reads in another way.
std::optional<std::string> linear_pattern(std::string_view pattern, bool is_ascii);

// Whether the pattern matches anywhere in `text`; nothing where it can't be told.
std::optional<bool> matches_linearly(const std::string& linear_pattern, std::string_view text);

}  // namespace corvane
