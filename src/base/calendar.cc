#include "base/calendar.h"

#include <chrono>
#include <utility>

#include "base/numbers.h"
#include "base/text.h"

namespace corvane {
namespace {

// The years of `std::chrono` end at 32,767, those of day numbers much later. The calendar repeats after 400 years.
constexpr int64_t kYearsPerCycle = 400;
constexpr int64_t kDaysPerCycle = 146'097;

std::chrono::year year_in_cycle(int64_t year) { return std::chrono::year(static_cast<int>(year % kYearsPerCycle)); }

// Takes the fields of a date or a time off the front of a text.
struct FieldReader {
  bool accept(char letter) {
    if (!rest.starts_with(letter)) return false;
    rest.remove_prefix(1);
    return true;
  }

  bool number(size_t fewest_digits, size_t most_digits, int& value) {
    size_t digits = 0;
    for (value = 0; digits < std::min(most_digits, rest.size()) && is_digit(rest[digits]); ++digits) {
      value = value * 10 + (rest[digits] - '0');
    }
    rest.remove_prefix(digits);
    return digits >= fewest_digits;
  }

  std::optional<int32_t> date() {
    // A year outside of the usual ones has a sign, and may have more digits.
    const bool before_christ = accept('-'), has_sign = before_christ || accept('+');
    int year, month, day;
    if (!(number(4, has_sign ? 7 : 4, year) && accept('-') && number(1, 2, month) && accept('-') && number(1, 2, day)))
      return {};
    return day_number({before_christ ? -year : year, month, day});
  }

  std::optional<int64_t> time_of_day() {
    int hour, minute, second = 0;
    if (!(number(1, 2, hour) && accept(':') && number(1, 2, minute))) return {};
    int64_t fraction = 0;
    if (accept(':')) {
      if (!number(1, 2, second)) return {};
      if (accept('.')) {
        if (rest.empty() || !is_digit(rest[0])) return {};
        int64_t worth = kMicrosPerSecond;
        for (int digit; number(1, 1, digit);) fraction += digit * (worth /= 10);
      }
    }
    if (hour > 23 || minute > 59 || second > 59) return {};
    return (hour * 3600 + minute * 60 + second) * kMicrosPerSecond + fraction;
  }

  // What to subtract for UTC, of "Z", "+02:00", "-0530" or "+02". Nothing at all is UTC as well.
  std::optional<int64_t> offset() {
    if (accept('Z') || rest.empty()) return 0;
    const bool west = accept('-');
    int hours, minutes = 0;
    if (!(west || accept('+')) || !number(2, 2, hours)) return {};
    if ((accept(':') || !rest.empty()) && !number(2, 2, minutes)) return {};
    if (hours > 23 || minutes > 59) return {};
    return (west ? -1 : 1) * (hours * 60 + minutes) * 60 * kMicrosPerSecond;
  }

  std::string_view rest;
};

// Puts `number`, which is below 100, in place of the two characters at `out`.
void put_pair(char* out, uint32_t number) {
  out[0] = static_cast<char>('0' + number / 10);
  out[1] = static_cast<char>('0' + number % 10);
}

}  // namespace

CivilDate civil_date(int32_t days) {
  const std::chrono::year_month_day date{std::chrono::sys_days(std::chrono::days(days % kDaysPerCycle))};
  return {static_cast<int>(date.year()) + days / kDaysPerCycle * kYearsPerCycle,
          static_cast<int>(static_cast<unsigned>(date.month())), static_cast<int>(static_cast<unsigned>(date.day()))};
}

std::optional<int32_t> day_number(CivilDate date) {
  if (!std::in_range<int32_t>(date.year) || date.month < 1 || date.month > 12) return {};
  if (date.day < 1 || date.day > days_in_month(date.year, date.month)) return {};
  const std::chrono::sys_days in_cycle = year_in_cycle(date.year) / date.month / date.day;
  const int64_t days = in_cycle.time_since_epoch().count() + date.year / kYearsPerCycle * kDaysPerCycle;
  if (!std::in_range<int32_t>(days)) return {};
  return days;
}

int days_in_month(int64_t year, int month) {
  return static_cast<int>(static_cast<unsigned>((year_in_cycle(year) / month / std::chrono::last).day()));
}

std::optional<int64_t> midnight_of(int32_t days) {
  int64_t micros;
  if (__builtin_mul_overflow(days, kMicrosPerDay, &micros)) return {};
  return micros;
}

int64_t now_micros() {
  return std::chrono::floor<std::chrono::microseconds>(std::chrono::system_clock::now().time_since_epoch()).count();
}

std::optional<int32_t> parse_date(std::string_view text) {
  FieldReader reader{text};
  const std::optional<int32_t> days = reader.date();
  return reader.rest.empty() ? days : std::nullopt;
}

std::optional<int32_t> parse_leading_date(std::string_view text) { return parse_date(text.substr(0, 10)); }

std::optional<int64_t> parse_timestamp(std::string_view text) {
  FieldReader reader{text};
  const std::optional<int32_t> days = reader.date();
  std::optional<int64_t> time = 0, offset = 0;
  if (reader.accept(' ') || reader.accept('T')) {
    time = reader.time_of_day();
    offset = reader.offset();
  }
  if (!days || !time || !offset || !reader.rest.empty()) return {};
  const std::optional<int64_t> midnight = midnight_of(*days);
  int64_t micros;
  if (!midnight || __builtin_add_overflow(*midnight, *time - *offset, &micros)) return {};
  return micros;
}

std::optional<int32_t> date_of_number(int64_t days) {
  constexpr int64_t kLastDay = 2'932'896;  // of the year 9999
  return days < INT32_MIN || days > kLastDay ? std::nullopt : std::optional<int32_t>(days);
}

std::optional<int64_t> timestamp_of_number(int64_t micros) {
  const bool has_eight_digits = micros >= 10'000'000 && micros <= 99'999'999;
  const bool is_date = has_eight_digits && day_number({micros / 10'000, static_cast<int>(micros / 100 % 100),
                                                       static_cast<int>(micros % 100)});
  return is_date ? std::nullopt : std::optional(micros);
}

std::optional<int32_t> parse_date32_text(std::string_view text) {
  if (const std::optional<int32_t> days = parse_date(text)) return days;
  if (const std::optional<int64_t> micros = parse_timestamp(text)) return day_of(*micros);
  const std::optional<int64_t> number = parse_integer(text);
  return number ? date_of_number(*number) : std::nullopt;
}

std::optional<int64_t> parse_timestamp_micros_text(std::string_view text) {
  if (const std::optional<int64_t> micros = parse_timestamp(text)) return micros;
  const std::optional<int64_t> number = parse_integer(text);
  return number ? timestamp_of_number(*number) : std::nullopt;
}

void append_date(std::string& out, int32_t days) {
  const CivilDate date = civil_date(days);
  const auto year = static_cast<uint32_t>(std::abs(date.year));
  if (date.year < 0 || date.year > 9999) out += date.year < 0 ? '-' : '+';  // as ISO 8601 extends the four digits
  if (year > 9999) append_integer(out, year / 10'000);
  char text[] = "0000-00-00";
  put_pair(text, year / 100 % 100);
  put_pair(text + 2, year % 100);
  put_pair(text + 5, date.month);
  put_pair(text + 8, date.day);
  out.append(text, 10);
}

void append_timestamp(std::string& out, int64_t micros, TimePrecision precision) {
  const int64_t time = (micros % kMicrosPerDay + kMicrosPerDay) % kMicrosPerDay;
  const uint32_t seconds = time / kMicrosPerSecond, fraction = time % kMicrosPerSecond;
  append_date(out, day_of(micros));
  char text[] = " 00:00:00.000000";
  put_pair(text + 1, seconds / 3600);
  put_pair(text + 4, seconds / 60 % 60);
  put_pair(text + 7, seconds % 60);
  const bool has_fraction = precision == TimePrecision::Exact && fraction != 0;
  if (has_fraction) {
    put_pair(text + 10, fraction / 10'000);
    put_pair(text + 12, fraction / 100 % 100);
    put_pair(text + 14, fraction % 100);
  }
  out.append(text, has_fraction ? 16 : 9);
}

std::string date_text(int32_t days) {
  std::string out;
  append_date(out, days);
  return out;
}

std::string timestamp_text(int64_t micros, TimePrecision precision) {
  std::string out;
  append_timestamp(out, micros, precision);
  return out;
}

}  // namespace corvane
