// Characters in UTF-8 text: counting, white space and letter case, the same in every locale.
#pragma once

#include <string>
#include <string_view>

namespace corvane {

bool is_ascii(std::string_view text);
// `bytes` with U+FFFD in place of each byte that is no part of a character.
std::string repaired_utf8(std::string_view bytes);

// The first `count` characters, or all if `text` has fewer. Empty for a count below 1.
std::string_view first_characters(std::string_view text, int64_t count);
// For a message: `text` in quotes, cut after 40 characters.
std::string quoted_start(std::string_view text);
std::string_view last_characters(std::string_view text, int64_t count);

// `text` must not be empty.
char32_t first_code_point(std::string_view text);

// Without the characters that Unicode calls white space.
std::string_view trim_start(std::string_view text);
std::string_view trim_end(std::string_view text);
inline std::string_view trim_both(std::string_view text) { return trim_end(trim_start(text)); }

// The full mappings: "ß" becomes "SS".
void append_upper(std::string& out, std::string_view text);
void append_lower(std::string& out, std::string_view text);
std::string unicode_lower(std::string_view text);

bool is_alphanumeric(char32_t code_point);

}  // namespace corvane
