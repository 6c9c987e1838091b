#include "base/json_cursor.h"

#include "base/bytes.h"
#include "base/json.h"
#include "base/text.h"

namespace corvane {
namespace {

constexpr std::string_view kEscapes = "\"\\/bfnrt", kEscaped = "\"\\/\b\f\n\r\t";

// Marks the bytes that end a run of plain ones in a string: quotes, backslashes and control characters. Only the first
// mark is certain.
uint64_t string_marks(uint64_t bytes) {
  constexpr uint64_t kEach = 0x0101010101010101;
  const auto below = [](uint64_t values, uint64_t bound) { return (values - kEach * bound) & ~values; };
  return (below(bytes ^ kEach * '"', 1) | below(bytes ^ kEach * '\\', 1) | below(bytes, ' ')) & kEach * 0x80;
}

// The four hexadecimal digits of an escape; -1 for others.
int32_t code_unit(std::string_view digits) {
  int32_t code = 0;
  for (const char c : digits) {
    const char letter = ascii_lower(c);
    if (!is_digit(c) && (letter < 'a' || letter > 'f')) return -1;
    code = code * 16 + (is_digit(c) ? c - '0' : letter - 'a' + 10);
  }
  return digits.size() == 4 ? code : -1;
}

// The reader of whole documents refuses numbers that are far too large for a double, and so does the cursor.
bool is_read_as_number(std::string_view text) {
  json::MemoryStream stream(text.data(), text.size());
  json::BaseReaderHandler<> ignore;
  return !json::Reader().Parse<kJsonParseFlags | json::kParseNumbersAsStringsFlag>(stream, ignore).IsError();
}

bool is_first_of_pair(int32_t unit) { return unit >= 0xD800 && unit < 0xDC00; }
bool is_second_of_pair(int32_t unit) { return unit >= 0xDC00 && unit < 0xE000; }

}  // namespace

bool JsonCursor::pass_value(int most_levels) {
  switch (next()) {
    case '"':
      return pass_string();
    case '{':
      return most_levels > 0 && pass_object([&](std::string_view) { return pass_value(most_levels - 1); });
    case '[':
      return most_levels > 0 && pass_array([&] { return pass_value(most_levels - 1); });
    case 't':
      return pass_word("true");
    case 'f':
      return pass_word("false");
    case 'n':
      return pass_word("null");
    default:
      return pass_number();
  }
}

bool JsonCursor::pass_string() {
  if (!take('"')) return false;
  for (const char* at = at_;;) {
    while (end_ - at >= 8) {
      const uint64_t marks = string_marks(load<uint64_t>(at));
      at += marks ? std::countr_zero(marks) / 8 : 8;
      if (marks) break;
    }
    if (at == end_) return false;
    const char c = *at++;
    if (c == '"') return at_ = at, true;
    if (static_cast<uint8_t>(c) < ' ') return false;
    if (c == '\\') {
      at_ = at;
      if (!pass_escape()) return false;
      at = at_;
    }
  }
}

bool JsonCursor::pass_escape() {
  const char kind = next();
  at_ += !at_end();
  if (kind != 'u') return kind != '\0' && kEscapes.contains(kind);
  const auto take_unit = [&] {
    const std::string_view digits = std::string_view(at_, end_).substr(0, 4);
    at_ += digits.size();
    return code_unit(digits);
  };
  const int32_t unit = take_unit();
  if (is_first_of_pair(unit)) return take('\\') && take('u') && is_second_of_pair(take_unit());
  return unit >= 0 && !is_second_of_pair(unit);
}

bool JsonCursor::pass_number() {
  const char *at = at_ + (next() == '-'), *const end = end_;
  const auto pass_digits = [&] {
    const char* const first = at;
    while (at != end && is_digit(*at)) ++at;
    return at != first;
  };
  const char* exponent = nullptr;
  if (at != end && *at == '0') {
    ++at;
  } else if (!pass_digits()) {
    return false;
  }
  if (at != end && *at == '.' && (++at, !pass_digits())) return false;
  if (at != end && (*at == 'e' || *at == 'E')) {
    ++at;
    at += at != end && (*at == '+' || *at == '-');
    exponent = at;
    if (!pass_digits()) return false;
  }
  const bool is_small = at - at_ < 200 && (!exponent || at - exponent < 3);
  const std::string_view number(at_, at);
  at_ = at;
  return is_small || is_read_as_number(number);
}

bool JsonCursor::pass_word(std::string_view word) {
  const bool is_next = std::string_view(at_, end_).starts_with(word);
  at_ += is_next ? word.size() : 0;
  return is_next;
}

void append_unescaped(std::string& out, std::string_view written) {
  for (size_t mark; (mark = written.find('\\')) != std::string_view::npos;) {
    out += written.substr(0, mark);
    const char kind = written[mark + 1];
    written.remove_prefix(mark + 2);
    if (kind != 'u') {
      out += kEscaped[kEscapes.find(kind)];
      continue;
    }
    int32_t code = code_unit(written.substr(0, 4));
    written.remove_prefix(4);
    if (is_first_of_pair(code)) {
      code = 0x10000 + (code - 0xD800) * 0x400 + (code_unit(written.substr(2, 4)) - 0xDC00);
      written.remove_prefix(6);
    }
    append_utf8(out, code);
  }
  out += written;
}

}  // namespace corvane
