#include "base/numbers.h"

#include <locale.h>

#include <charconv>
#include <cmath>
#include <cstdlib>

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

template <class Float>
void append_shortest(std::string& out, Float value, FloatStyle style) {
  if (!std::isfinite(value)) {
    out += style == FloatStyle::Json ? "null" : std::isnan(value) ? "NaN" : value < 0 ? "-inf" : "inf";
    return;
  }
  if (std::signbit(value)) out += '-';

  // Only the scientific form has the shortest digits: the fixed one prints 1e23 as 99999999999999991611392.
  char buffer[32];
  const std::string_view scientific(
      buffer, std::to_chars(buffer, std::end(buffer), std::abs(value), std::chars_format::scientific).ptr);
  const size_t mark = scientific.rfind('e');
  const int64_t exponent = *parse_integer(scientific.substr(mark + 1));
  if (style != FloatStyle::Plain && (exponent >= 16 || exponent < (style == FloatStyle::Json ? -5 : -4))) {
    out.append(buffer, mark + 1);
    append_integer(out, exponent);
    return;
  }

  if (mark > 1) buffer[1] = buffer[0];  // the first digit over the point
  const std::string_view digits = mark > 1 ? scientific.substr(1, mark - 1) : scientific.substr(0, 1);
  const int64_t whole_digits = exponent + 1;
  if (whole_digits <= 0) {
    out.append("0.").append(-whole_digits, '0').append(digits);
  } else if (whole_digits < std::ssize(digits)) {
    out.append(digits.substr(0, whole_digits)).append(1, '.').append(digits.substr(whole_digits));
  } else {
    out.append(digits).append(whole_digits - digits.size(), '0');
    if (style != FloatStyle::Plain) out += ".0";
  }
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
  char buffer[20];
  out.append(buffer, std::to_chars(buffer, std::end(buffer), value).ptr - buffer);
}

}  // namespace corvane
