// Numbers as text and back. Floats are written with the fewest digits that read back to the same value.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace corvane {

// Parse a text that is nothing but an optional sign and digits. `nullopt` for any other text, and for a number out of
// range.
std::optional<int64_t> parse_integer(std::string_view text);
std::optional<uint64_t> parse_unsigned(std::string_view text);

// As `parse_integer`, but with fractions, exponents, "inf", "infinity" and "nan" in any case. 1e400 is infinity and
// 1e-400 is zero.
std::optional<double> parse_float(std::string_view text);

enum class FloatStyle : uint8_t {
  Plain,  // 1   0.00001  10000000000000000  NaN   inf   -inf
  Debug,  // 1.0 1e-5     1e16               NaN   inf   -inf
  Json,   // 1.0 0.00001  1e16               null  null  null; an exponent below 1e-5
};

void append_float(std::string& out, double value, FloatStyle style);
void append_float(std::string& out, float value, FloatStyle style);
std::string float_text(double value, FloatStyle style = FloatStyle::Plain);
void append_integer(std::string& out, int64_t value);

// `print_integer` and `print_float` write to `out`, and return the end of the text. They may use all of this room, also
// behind the text.
inline constexpr size_t kIntegerTextRoom = 24;
inline constexpr size_t kFloatTextRoom = 328;
char* print_integer(char* out, int64_t value);
char* print_float(char* out, double value, FloatStyle style);

}  // namespace corvane
