#include "base/text.h"

#include <arrow/util/utf8.h>

namespace corvane {

std::string join(std::span<const std::string> texts, std::string_view separator) {
  std::string out;
  for (const std::string& text : texts) {
    if (&text != texts.data()) out += separator;
    out += text;
  }
  return out;
}

std::string ascii_lower(std::string_view text) {
  std::string out(text);
  for (char& c : out) c = ascii_lower(c);
  return out;
}

std::string ascii_upper(std::string_view text) {
  std::string out(text);
  for (char& c : out) c = ascii_upper(c);
  return out;
}

std::string_view trim(std::string_view text) {
  while (!text.empty() && is_space(text.front())) text.remove_prefix(1);
  while (!text.empty() && is_space(text.back())) text.remove_suffix(1);
  return text;
}

bool is_valid_utf8(std::string_view bytes) {
  [[maybe_unused]] static const bool tables_filled = (arrow::util::InitializeUTF8(), true);
  return arrow::util::ValidateUTF8(bytes);
}

size_t count_characters(std::string_view utf8) {
  return utf8.size() - std::ranges::count_if(utf8, is_utf8_continuation);
}

void append_utf8(std::string& out, char32_t code_point) {
  const int continuations = (code_point >= 0x80) + (code_point >= 0x800) + (code_point >= 0x10000);
  constexpr uint8_t kLead[] = {0x00, 0xC0, 0xE0, 0xF0};
  out += static_cast<char>(kLead[continuations] | code_point >> 6 * continuations);
  for (int i = continuations - 1; i >= 0; --i) out += static_cast<char>(0x80 | (code_point >> 6 * i & 0x3F));
}

void append_json_string(std::string& out, std::string_view text) {
  constexpr std::string_view kEscaped = "\"\\\b\f\n\r\t", kLetters = "\"\\bfnrt", kHex = "0123456789abcdef";
  out += '"';
  size_t written = 0;
  for (size_t i = 0; i < text.size(); ++i) {
    const auto byte = static_cast<uint8_t>(text[i]);
    if (byte >= 0x20 && byte != '"' && byte != '\\') continue;
    out += text.substr(written, i - written);
    written = i + 1;
    const size_t known = kEscaped.find(text[i]);
    out += known != kEscaped.npos ? concat('\\', kLetters[known]) : concat("\\u00", kHex[byte >> 4], kHex[byte & 15]);
  }
  out += text.substr(written);
  out += '"';
}

}  // namespace corvane
