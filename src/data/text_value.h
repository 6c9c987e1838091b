// Text that stands for a value of another type. That of dates and timestamps is read in `base/calendar.h`.
#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "base/calendar.h"
#include "base/result.h"
#include "data/arrays.h"
#include "data/value.h"

namespace corvane {

// "[1, 2.5, -3]"; "[]" is the empty vector. `nullopt` when the text is no vector.
std::optional<std::vector<float>> parse_vector_text(std::string_view text);

// Parses the query of a vector search, which may not be empty. The error says what is wrong with the text.
Result<std::vector<float>> parse_query_vector(std::string_view text);

// "true", "t", "yes", "y", "on" and "1", their opposites, and nothing for any other text. Case does not count.
std::optional<bool> parse_boolean(std::string_view text);

// `\x01ff`, or the older form in which `\\` is a backslash and `\001` a byte in octal.
std::optional<std::string> parse_bytes(std::string_view text);

// A number with its exponent written out: "1.50E-3" as "0.00150". One beyond any float's range stays as it is.
std::string without_exponent(std::string_view number);
// The one text of a number that becomes a text: without zeros at its end either, as a float is written.
std::string number_text(std::string_view number);

// The kind of what the value stands for: a decimal is a number.
inline ValueKind natural_kind(const Value& value) { return value.is_decimal() ? ValueKind::Float64 : value.kind(); }

// A number as it is written: a float, or a decimal if it has more digits than any float keeps.
Value written_number(std::string_view text, double number);

// What a decimal is in an expression: a float, or an integer that no float holds. Other digits don't change its type.
Value without_digits(const Value& decimal);

// An untyped text or a decimal as a place of `type` reads it: '8' is 8, 't' is true. Where a float may stand, so may an
// integer. Any other value, and a text that is no such value, stay as they are.
Value typed_as(const Value& value, arrow::Type::type type);

}  // namespace corvane
