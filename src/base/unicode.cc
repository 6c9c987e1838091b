#include "base/unicode.h"

#include <unicode/bytestream.h>
#include <unicode/casemap.h>
#include <unicode/uchar.h>
#include <unicode/utf8.h>

#include "base/text.h"

namespace corvane {
namespace {

bool is_white_space(std::string_view character) {
  return character.size() == 1 ? is_space(character[0]) : u_isUWhiteSpace(first_code_point(character));
}

void append_mapped(std::string& out, std::string_view text, auto map_ascii, auto map_unicode) {
  const auto is_other = [](char c) { return static_cast<uint8_t>(c) >= 0x80; };
  const size_t first = std::ranges::find_if(text, is_other) - text.begin();
  const size_t last = std::find_if(text.rbegin(), text.rend(), is_other).base() - text.begin();
  const auto append_ascii = [&](std::string_view part) {
    const size_t begin = out.size();
    out += part;
    for (char& letter : std::span(out).subspan(begin)) letter = map_ascii(letter);
  };
  if (first == text.size()) return append_ascii(text);

  // ICU takes its time for each letter, so it gets no more than it must. Only the small form of Σ depends on the
  // letters around it.
  const bool is_whole = text.contains("Σ");
  const std::string_view part = is_whole ? text : text.substr(first, last - first);
  if (!is_whole) append_ascii(text.substr(0, first));
  icu::StringByteSink<std::string> sink(&out);
  UErrorCode status = U_ZERO_ERROR;
  map_unicode("", 0, icu::StringPiece(part.data(), static_cast<int32_t>(part.size())), sink, nullptr, status);
  if (U_FAILURE(status)) throw std::bad_alloc();  // all that can go wrong is a result beyond 2 GiB
  if (!is_whole) append_ascii(text.substr(last));
}

using MapToSink = void (*)(const char*, uint32_t, icu::StringPiece, icu::ByteSink&, icu::Edits*, UErrorCode&);

}  // namespace

bool is_ascii(std::string_view text) {
  uint8_t bits = 0;
  for (const char byte : text) bits |= byte;
  return bits < 0x80;
}

std::string_view first_characters(std::string_view text, int64_t count) {
  if (count >= std::ssize(text)) return text;
  size_t end = 0;
  for (; count > 0 && end < text.size(); --count) {
    do ++end;
    while (end < text.size() && is_utf8_continuation(text[end]));
  }
  return text.substr(0, end);
}

std::string quoted_start(std::string_view text) {
  const std::string_view start = first_characters(text, 40);
  return concat("'", start, start.size() < text.size() ? "...'" : "'");
}

std::string_view last_characters(std::string_view text, int64_t count) {
  size_t begin = text.size();
  while (count > 0 && begin > 0) count -= !is_utf8_continuation(text[--begin]);
  return text.substr(begin);
}

char32_t first_code_point(std::string_view text) {
  UChar32 code_point;
  size_t position = 0;
  U8_NEXT_OR_FFFD(text.data(), position, text.size(), code_point);
  return code_point;
}

std::string_view trim_start(std::string_view text) {
  for (std::string_view first; !text.empty() && is_white_space(first = first_characters(text, 1));) {
    text.remove_prefix(first.size());
  }
  return text;
}

std::string_view trim_end(std::string_view text) {
  for (std::string_view last; !text.empty() && is_white_space(last = last_characters(text, 1));) {
    text.remove_suffix(last.size());
  }
  return text;
}

void append_upper(std::string& out, std::string_view text) {
  append_mapped(
      out, text, [](char letter) { return ascii_upper(letter); }, MapToSink(icu::CaseMap::utf8ToUpper));
}

void append_lower(std::string& out, std::string_view text) {
  append_mapped(
      out, text, [](char letter) { return ascii_lower(letter); }, MapToSink(icu::CaseMap::utf8ToLower));
}

std::string repaired_utf8(std::string_view bytes) {
  std::string text;
  while (!bytes.empty()) {
    size_t size = 1;
    while (size <= 4 && !is_valid_utf8(bytes.substr(0, size))) ++size;
    text += size <= 4 ? bytes.substr(0, size) : "\uFFFD";
    bytes.remove_prefix(size <= 4 ? size : 1);
  }
  return text;
}

std::string unicode_lower(std::string_view text) {
  std::string lower;
  append_lower(lower, text);
  return lower;
}

bool is_alphanumeric(char32_t code_point) {
  if (code_point < 0x80) return is_letter(code_point) || is_digit(code_point);
  return u_isUAlphabetic(code_point) || U_GET_GC_MASK(code_point) & U_GC_N_MASK;
}

}  // namespace corvane
