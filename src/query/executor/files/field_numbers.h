// Numbers out of padded fields. The everyday spellings take a few multiplications and no loop over their digits, whose
// end the processor could not foresee; all others are left to `base/numbers.h`.
#pragma once

#include "base/bytes.h"
#include "query/executor/files/fields.h"

namespace corvane {
namespace detail {

inline constexpr uint64_t kEachByte = 0x0101010101010101;

// The number that 1 to 8 digits stand for. `faults` gets a bit set if there is anything else.
inline uint64_t short_digits(const char* text, size_t size, uint64_t& faults) {
  uint64_t digits = (load<uint64_t>(text) ^ '0' * kEachByte) << (64 - 8 * size);
  faults |= (digits | (digits + 0x76 * kEachByte)) & 0x80 * kEachByte;
  digits = (digits * (1 + (10 << 8)) >> 8) & 0x00FF00FF00FF00FF;
  digits = (digits * (1 + (100 << 16)) >> 16) & 0x0000FFFF0000FFFF;
  return digits * (1 + (uint64_t{10'000} << 32)) >> 32;
}

// The number that 1 to 16 digits stand for.
inline uint64_t digits(const char* text, size_t size, uint64_t& faults) {
  if (size <= 8) return short_digits(text, size, faults);
  return short_digits(text, size - 8, faults) * 100'000'000 + short_digits(text + size - 8, 8, faults);
}

// The position of the first full stop among 8 bytes; 8 when there is none.
inline size_t point_in_word(const char* text) {
  const uint64_t others = load<uint64_t>(text) ^ '.' * kEachByte;
  return std::countr_zero((others - kEachByte) & ~others & 0x80 * kEachByte) / 8;
}

}  // namespace detail

// `read_short_integer` and `read_short_decimal` return whether they could read the field into `value`. Through
// `std::optional` gcc's code takes three times as long.

inline bool read_short_integer(const Field& field, int64_t& value) {
  const bool negative = field.data[0] == '-';
  const size_t size = field.size - negative;
  if (size == 0 || size > 16) return false;
  uint64_t faults = 0;
  const int64_t magnitude = detail::digits(field.data + negative, size, faults);
  value = negative ? -magnitude : magnitude;
  return !faults;
}

// Up to 15 digits are a float without loss, as is the power of ten; so their quotient is rounded as it must be.
inline bool read_short_decimal(const Field& field, double& value) {
  static constexpr double kPowers[] = {1e0, 1e1, 1e2, 1e3, 1e4, 1e5, 1e6, 1e7, 1e8, 1e9, 1e10, 1e11, 1e12, 1e13, 1e14};
  const bool negative = field.data[0] == '-';
  const char* text = field.data + negative;
  const size_t size = field.size - negative, whole = std::min(detail::point_in_word(text), size);
  if (size > 16 || whole == 0) return false;
  uint64_t faults = 0;
  double magnitude = static_cast<int64_t>(detail::short_digits(text, whole, faults));
  if (whole < size) {
    const size_t places = size - whole - 1;
    if (places == 0 || text[whole] != '.') return false;
    const int64_t fraction = detail::digits(text + whole + 1, places, faults);
    magnitude = (magnitude * kPowers[places] + fraction) / kPowers[places];
  }
  value = negative ? -magnitude : magnitude;
  return !faults;
}

}  // namespace corvane
