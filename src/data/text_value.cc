#include "data/text_value.h"

#include <charconv>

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

}  // namespace corvane
