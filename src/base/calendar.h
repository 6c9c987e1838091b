// Dates and times of day, in UTC and the Gregorian calendar. A date is a number of days since 1970-01-01, a timestamp a
// number of microseconds since its midnight.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace corvane {

inline constexpr int64_t kSecondsPerDay = 86'400;
inline constexpr int64_t kMicrosPerSecond = 1'000'000;
inline constexpr int64_t kMicrosPerDay = kSecondsPerDay * kMicrosPerSecond;

struct CivilDate {
  int64_t year;
  int month;  // from 1
  int day;    // from 1
  bool operator==(const CivilDate&) const = default;
};

CivilDate civil_date(int32_t days);
// `nullopt` when the calendar has no such day, or its number needs more than 32 bits.
std::optional<int32_t> day_number(CivilDate date);
int days_in_month(int64_t year, int month);

// Rounded down, also below 0. Without a branch, and with one multiplication in place of the division.
template <int64_t kDivisor>
constexpr int64_t floor_divided(int64_t value) {
  const int64_t sign = value >> 63;
  return static_cast<int64_t>(static_cast<uint64_t>(value ^ sign) / kDivisor) ^ sign;
}

// The day on which a timestamp falls, also before 1970.
constexpr int32_t day_of(int64_t micros) { return static_cast<int32_t>(floor_divided<kMicrosPerDay>(micros)); }
// Nothing when the day lies beyond the range of timestamps.
std::optional<int64_t> midnight_of(int32_t days);
int64_t now_micros();

// The whole text as "2024-03-01". Month and day may have one digit.
std::optional<int32_t> parse_date(std::string_view text);
// The first ten bytes as a date, whatever follows them.
std::optional<int32_t> parse_leading_date(std::string_view text);
// The whole text as a date, alone or before " 12:30", " 12:30:00" or " 12:30:00.5". A "T" may stand for the space. A
// "Z" or an offset such as "+02:00", "+0200" or "+02" may follow the time. Digits beyond microseconds are cut off.
std::optional<int64_t> parse_timestamp(std::string_view text);

// What DATE and TIMESTAMP columns take as a number: their own, unless it is far more likely a date without its hyphens,
// such as 20240315.
std::optional<int32_t> date_of_number(int64_t days);
std::optional<int64_t> timestamp_of_number(int64_t micros);

// What they take as text: that of `parse_timestamp`, or such a number in decimal.
std::optional<int32_t> parse_date32_text(std::string_view text);
std::optional<int64_t> parse_timestamp_micros_text(std::string_view text);

enum class TimePrecision : uint8_t {
  Seconds,  // 2024-03-01 12:30:00
  Exact,    // the same, and six digits of fraction unless they are all zero
};

void append_date(std::string& out, int32_t days);
void append_timestamp(std::string& out, int64_t micros, TimePrecision precision = TimePrecision::Seconds);
std::string date_text(int32_t days);
std::string timestamp_text(int64_t micros, TimePrecision precision = TimePrecision::Seconds);

}  // namespace corvane
