#include "base/numbers.h"

#include <locale.h>

#include <bit>
#include <charconv>
#include <cmath>
#include <cstdlib>
#include <cstring>

namespace corvane {
namespace {

// `std::from_chars` takes no plus sign.
std::string_view without_plus(std::string_view text) {
  if (text.starts_with('+') && !text.starts_with("+-")) text.remove_prefix(1);
  return text;
}

template <class Integer>
std::optional<Integer> parse_whole(std::string_view text) {
  text = without_plus(text);
  Integer value;
  const auto [end, error] = std::from_chars(text.begin(), text.end(), value);
  if (error != std::errc() || end != text.end()) return std::nullopt;
  return value;
}

char* write_text(char* out, std::string_view text) { return std::copy(text.begin(), text.end(), out); }

// The eight digits of a number below 10^8, one in each byte and the first in the lowest.
uint64_t spread_digits(uint64_t number) {
  const uint64_t fours = number / 10'000 | number % 10'000 << 32;
  const uint64_t hundreds = (fours * 10'486 >> 20) & 0x0000007F0000007F;
  const uint64_t pairs = hundreds | (fours - 100 * hundreds) << 16;
  const uint64_t tens = (pairs * 103 >> 10) & 0x000F000F000F000F;
  return tens | (pairs - 10 * tens) << 8;
}

char* write_digits(char* out, uint64_t digits, size_t count) {
  digits |= 0x3030303030303030;
  std::memcpy(out, &digits, sizeof digits);
  return out + count;
}

// Without a branch on the number of digits, which changes from row to row.
char* write_unsigned(char* out, uint64_t number) {
  constexpr uint64_t kEightDigits = 100'000'000;
  if (number >= kEightDigits) {
    return write_digits(write_unsigned(out, number / kEightDigits), spread_digits(number % kEightDigits), 8);
  }
  const uint64_t digits = spread_digits(number);
  const size_t zeros = std::countr_zero(digits | uint64_t{1} << 56) / 8;
  return write_digits(out, digits >> 8 * zeros, 8 - zeros);
}

// Prices and measurements. No two decimals of at most 15 digits are the same float, so one that reads back is the
// shortest. Null for all other numbers.
char* write_short_decimal(char* out, double magnitude, FloatStyle style) {
  if (magnitude < 1e-4 || magnitude >= 1e9) return nullptr;
  const auto millionths = static_cast<int64_t>(magnitude * 1e6 + 0.5);
  if (millionths / 1e6 != magnitude) return nullptr;
  out = write_unsigned(out, millionths / 1'000'000);
  const uint64_t places = spread_digits(millionths % 1'000'000) >> 16;
  if (places == 0 && style == FloatStyle::Plain) return out;
  *out++ = '.';
  return write_digits(out, places, 8 - std::countl_zero(places | 1) / 8);
}

template <class Float>
char* write_shortest(char* out, Float value, FloatStyle style) {
  if (!std::isfinite(value)) {
    return write_text(out, style == FloatStyle::Json ? "null" : std::isnan(value) ? "NaN" : value < 0 ? "-inf" : "inf");
  }
  if (std::signbit(value)) *out++ = '-';
  if constexpr (std::same_as<Float, double>) {
    if (char* end = write_short_decimal(out, std::abs(value), style)) return end;
  }

  // Only the scientific form has the shortest digits: the fixed one prints 1e23 as 99999999999999991611392.
  char buffer[32];
  const std::string_view scientific(
      buffer, std::to_chars(buffer, std::end(buffer), std::abs(value), std::chars_format::scientific).ptr);
  const size_t mark = scientific.rfind('e');
  int64_t exponent = 0;
  for (const char digit : scientific.substr(mark + 2)) exponent = 10 * exponent + (digit - '0');
  if (scientific[mark + 1] == '-') exponent = -exponent;
  if (style != FloatStyle::Plain && (exponent >= 16 || exponent < (style == FloatStyle::Json ? -5 : -4))) {
    return print_integer(write_text(out, scientific.substr(0, mark + 1)), exponent);
  }

  if (mark > 1) buffer[1] = buffer[0];  // the first digit over the point
  const std::string_view digits = mark > 1 ? scientific.substr(1, mark - 1) : scientific.substr(0, 1);
  const int64_t whole_digits = exponent + 1;
  if (whole_digits <= 0) return write_text(std::fill_n(write_text(out, "0."), -whole_digits, '0'), digits);
  if (whole_digits < std::ssize(digits)) {
    return write_text(write_text(write_text(out, digits.substr(0, whole_digits)), "."), digits.substr(whole_digits));
  }
  out = std::fill_n(write_text(out, digits), whole_digits - digits.size(), '0');
  return style == FloatStyle::Plain ? out : write_text(out, ".0");
}

template <class Float>
void append_shortest(std::string& out, Float value, FloatStyle style) {
  char buffer[kFloatTextRoom];
  out.append(buffer, write_shortest(buffer, value, style) - buffer);
}

}  // namespace

std::optional<int64_t> parse_integer(std::string_view text) { return parse_whole<int64_t>(text); }
std::optional<uint64_t> parse_unsigned(std::string_view text) { return parse_whole<uint64_t>(text); }

std::optional<double> parse_float(std::string_view text) {
  text = without_plus(text);
  double value;
  const auto [end, error] = std::from_chars(text.begin(), text.end(), value);
  if (error == std::errc::invalid_argument || end != text.end() || text.ends_with(')')) return std::nullopt;
  if (error == std::errc()) return value;
  // `from_chars` does not say whether the number was too large or too small.
  static const locale_t plain_locale = newlocale(LC_ALL_MASK, "C", nullptr);
  return strtod_l(std::string(text).c_str(), nullptr, plain_locale);
}

void append_float(std::string& out, double value, FloatStyle style) { append_shortest(out, value, style); }
void append_float(std::string& out, float value, FloatStyle style) { append_shortest(out, value, style); }

std::string float_text(double value, FloatStyle style) {
  std::string out;
  append_float(out, value, style);
  return out;
}

void append_integer(std::string& out, int64_t value) {
  char buffer[kIntegerTextRoom];
  out.append(buffer, print_integer(buffer, value) - buffer);
}

char* print_integer(char* out, int64_t value) {
  *out = '-';
  return write_unsigned(out + (value < 0), value < 0 ? -static_cast<uint64_t>(value) : value);
}

char* print_float(char* out, double value, FloatStyle style) { return write_shortest(out, value, style); }

}  // namespace corvane
