// Small tools for text: joining, ASCII case, UTF-8.
#pragma once

#include <algorithm>
#include <concepts>
#include <filesystem>
#include <span>
#include <string>
#include <string_view>

namespace corvane {

inline void append_text(std::string& out, std::string_view text) { out += text; }
inline void append_text(std::string& out, char letter) { out += letter; }
void append_text(std::string& out, const std::same_as<std::filesystem::path> auto& path) { out += path.native(); }
void append_text(std::string& out, std::integral auto number) { out += std::to_string(number); }

// Joins texts, characters, paths and integers.
std::string concat(const auto&... pieces) {
  std::string out;
  (append_text(out, pieces), ...);
  return out;
}

std::string join(std::span<const std::string> texts, std::string_view separator);

constexpr bool is_digit(char c) { return c >= '0' && c <= '9'; }
constexpr bool is_letter(char c) { return (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z'); }
constexpr bool is_space(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }
constexpr char ascii_lower(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + 32) : c; }
constexpr char ascii_upper(char c) { return c >= 'a' && c <= 'z' ? static_cast<char>(c - 32) : c; }

std::string ascii_lower(std::string_view text);
std::string ascii_upper(std::string_view text);

constexpr bool equals_ignoring_case(std::string_view a, std::string_view b) {
  return std::ranges::equal(a, b, [](char x, char y) { return ascii_lower(x) == ascii_lower(y); });
}

// Without ASCII white space at either end.
std::string_view trim(std::string_view text);

constexpr bool is_utf8_continuation(char byte) { return (byte & 0xC0) == 0x80; }
bool is_valid_utf8(std::string_view bytes);
size_t count_characters(std::string_view utf8);
void append_utf8(std::string& out, char32_t code_point);

// `text` as a JSON string, quotes included.
void append_json_string(std::string& out, std::string_view text);

}  // namespace corvane
