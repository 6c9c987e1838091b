#include "data/text_value.h"

#include <charconv>
#include <cmath>

#include "base/numbers.h"
#include "base/unicode.h"

namespace corvane {
namespace {

// Read as a float at once: by way of a double it would be rounded twice.
std::optional<float> parse_single_float(std::string_view text) {
  float value;
  const auto [end, error] = std::from_chars(text.begin(), text.end(), value);
  if (error == std::errc() && end == text.end() && !text.ends_with(')')) return value;
  return parse_float(trim_both(text));  // a plus sign, beyond the range, or white space that is not ASCII
}

std::optional<std::string_view> inside_brackets(std::string_view text) {
  text = trim_both(text);
  if (!text.starts_with('[') || !text.ends_with(']')) return {};
  return text.substr(1, text.size() - 2);
}

// The numbers between commas, or the first piece that is none.
std::expected<std::vector<float>, std::string_view> parse_floats(std::string_view list) {
  std::vector<float> values;
  for (size_t begin = 0; begin <= list.size();) {
    const std::string_view piece = list.substr(begin, list.find(',', begin) - begin);
    const std::optional<float> value = parse_single_float(trim(piece));
    if (!value) return std::unexpected(piece);
    values.push_back(*value);
    begin += piece.size() + 1;
  }
  return values;
}

std::optional<std::string> decode_hex(std::string_view digits) {
  const auto value_of = [](char digit) {
    const char lower = ascii_lower(digit);
    return is_digit(digit) ? digit - '0' : lower >= 'a' && lower <= 'f' ? lower - 'a' + 10 : -1;
  };
  if (digits.size() % 2 != 0) return std::nullopt;
  std::string bytes;
  for (size_t at = 0; at < digits.size(); at += 2) {
    const int high = value_of(digits[at]), low = value_of(digits[at + 1]);
    if (high < 0 || low < 0) return std::nullopt;
    bytes += static_cast<char>(high << 4 | low);
  }
  return bytes;
}

Value as_number(const Value& text) {
  if (const auto integer = parse_integer(text.as_bytes())) return Value::int64(*integer);
  const auto number = parse_float(text.as_bytes());
  return number ? Value::float64(*number) : text;
}

// A date or a timestamp up to its "Z" or offset.
std::string_view without_zone(std::string_view text) {
  constexpr size_t kDateSize = 10;
  text = text.substr(0, text.find_first_of("+-Z", kDateSize));
  return text.substr(0, text.find_last_not_of(' ') + 1);
}

}  // namespace

std::optional<std::vector<float>> parse_vector_text(std::string_view text) {
  const std::optional<std::string_view> list = inside_brackets(text);
  if (!list) return {};
  if (trim_both(*list).empty()) return std::vector<float>();
  auto values = parse_floats(*list);
  if (!values) return {};
  return std::move(*values);
}

Result<std::vector<float>> parse_query_vector(std::string_view text) {
  const std::optional<std::string_view> list = inside_brackets(text);
  if (!list) return invalid_input("Vector literal must be a JSON array string like '[1.0,2.0]'");
  auto values = parse_floats(*list);
  if (!values) return invalid_input("Invalid float in vector literal: ", values.error());
  return std::move(*values);
}

std::optional<bool> parse_boolean(std::string_view text) {
  const auto is_one_of = [&](std::initializer_list<std::string_view> words) {
    return std::ranges::any_of(words, [&](std::string_view word) { return equals_ignoring_case(word, text); });
  };
  if (is_one_of({"true", "t", "1", "yes", "y", "on"})) return true;
  if (is_one_of({"false", "f", "0", "no", "n", "off"})) return false;
  return std::nullopt;
}

std::optional<std::string> parse_bytes(std::string_view text) {
  if (text.starts_with("\\x")) return decode_hex(text.substr(2));
  const auto octal = [&](size_t at) { return at < text.size() && text[at] >= '0' && text[at] <= '7'; };
  std::string bytes;
  for (size_t at = 0; at < text.size(); ++at) {
    if (text[at] != '\\') {
      bytes += text[at];
    } else if (text.substr(at + 1).starts_with('\\')) {
      bytes += text[++at];
    } else if (octal(at + 1) && octal(at + 2) && octal(at + 3)) {
      bytes += static_cast<char>((text[at + 1] - '0') << 6 | (text[at + 2] - '0') << 3 | (text[at + 3] - '0'));
      at += 3;
    } else {
      return std::nullopt;
    }
  }
  return bytes;
}

std::string without_exponent(std::string_view number) {
  constexpr int64_t kMostPlaces = 400;
  std::string digits(number);
  const size_t mark = std::min(number.find_first_of("eE"), number.size());
  const std::optional<int64_t> exponent = mark < number.size() ? parse_integer(number.substr(mark + 1)) : 0;
  if (!exponent || *exponent > kMostPlaces || *exponent < -kMostPlaces) return digits;
  digits.resize(mark);
  const size_t sign = digits.starts_with('-');
  const size_t point = std::min(digits.find('.'), mark);
  if (point < mark) digits.erase(point, 1);
  int64_t place = static_cast<int64_t>(point) + *exponent;
  if (const int64_t zeros = static_cast<int64_t>(sign) + 1 - place; zeros > 0) {
    digits.insert(sign, zeros, '0');
    place += zeros;
  }
  if (place < std::ssize(digits)) return digits.insert(place, 1, '.');
  return digits.append(place - digits.size(), '0');
}

std::string number_text(std::string_view number) {
  std::string text = without_exponent(number.substr(number.starts_with('+')));
  if (!text.contains('.') || text.find_first_of("eE") != text.npos) return text;
  text.erase(text.find_last_not_of('0') + 1);
  if (text.ends_with('.')) text.pop_back();
  return text;
}

Value written_number(std::string_view text, double number) {
  constexpr ptrdiff_t kDigitsOfFloat = 15;
  const std::string_view digits = text.substr(0, text.find_first_of("eE"));
  const size_t first = std::min(digits.find_first_of("123456789"), digits.size());
  const bool is_short = std::ranges::count_if(digits.substr(first), is_digit) <= kDigitsOfFloat;
  const bool is_float = std::isfinite(number) ? is_short : first == digits.size();  // else beyond the range of any
  return is_float ? Value::float64(number) : Value::decimal(number_text(text));
}

Value without_digits(const Value& decimal) {
  constexpr int64_t kMostExact = int64_t{1} << 53;
  const Value number = as_number(decimal);
  const bool is_exact = number.is_signed() && number.as_int64() >= -kMostExact && number.as_int64() <= kMostExact;
  return is_exact ? Value::float64(number.as_int64()) : number;
}

Value typed_as(const Value& value, arrow::Type::type type) {
  const bool is_text = type == arrow::Type::STRING || type == arrow::Type::DICTIONARY;
  if (value.is_decimal()) return is_text ? value : as_number(value);
  if (!value.is_untyped()) return value;
  switch (type) {
    case arrow::Type::INT64: {
      const auto integer = parse_integer(value.as_bytes());
      return integer ? Value::int64(*integer) : value;
    }
    case arrow::Type::DOUBLE:
      return as_number(value);
    // Neither has a zone: that of the client says nothing.
    case arrow::Type::DATE32: {
      const std::string_view local = without_zone(value.as_bytes());
      if (const auto day = parse_date(local)) return Value::date(*day);
      const auto micros = parse_timestamp(local);
      return micros ? Value::date(day_of(*micros)) : value;
    }
    case arrow::Type::TIMESTAMP: {
      const auto micros = parse_timestamp(without_zone(value.as_bytes()));
      return micros ? Value::timestamp(*micros) : value;
    }
    case arrow::Type::BOOL: {
      const auto truth = parse_boolean(value.as_bytes());
      return truth ? Value::boolean(*truth) : value;
    }
    case arrow::Type::BINARY: {
      if (parse_vector_text(value.as_bytes())) return value;  // only the column knows whether it holds vectors
      auto bytes = parse_bytes(value.as_bytes());
      return bytes ? Value::binary(std::move(*bytes)) : value;
    }
    default:
      return value;
  }
}

}  // namespace corvane
