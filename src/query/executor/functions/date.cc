// The functions of dates and times. They read and write text, "2024-03-01" and "2024-03-01 12:30:00", always in UTC.
#include <locale.h>
#include <time.h>

#include "base/calendar.h"
#include "base/numbers.h"
#include "query/executor/functions/registry.h"

namespace corvane {
namespace {

using Text = std::string_view;
using OptionalInteger = std::optional<int64_t>;

constexpr size_t kDateBytes = 10;

// Results beyond a quarter of a million years are NULL; within that, no step here overflows.
constexpr int64_t kFarthestDay = 95'000'000;

Result<NodePtr> now(Call& call) { return constant(Value::string(timestamp_text(call.context.now))); }
Result<NodePtr> today(Call& call) { return constant(Value::string(date_text(day_of(call.context.now)))); }

// Only the field's own bytes are looked at.
template <size_t kOffset, size_t kSize>
OptionalInteger field(Text text) {
  return text.size() < kOffset + kSize ? std::nullopt : parse_integer(text.substr(kOffset, kSize));
}

bool is_within_calendar(int64_t days) { return days >= -kFarthestDay && days <= kFarthestDay; }

template <int kDirection>
bool add_days(std::string& out, Text text, int64_t days) {
  const std::optional<int32_t> date = parse_leading_date(text);
  if (!date || !is_within_calendar(days)) return false;
  append_date(out, static_cast<int32_t>(*date + kDirection * days));
  return true;
}

bool add_months(std::string& out, Text text, int64_t months) {
  const std::optional<int32_t> days = parse_leading_date(text);
  if (!days || !is_within_calendar(months)) return false;
  CivilDate date = civil_date(*days);
  const int64_t total = date.year * 12 + date.month - 1 + months;
  date.month = static_cast<int>((total % 12 + 12) % 12 + 1);
  date.year = (total - (date.month - 1)) / 12;
  date.day = std::min(date.day, days_in_month(date.year, date.month));
  const std::optional<int32_t> moved = day_number(date);
  if (!moved || !is_within_calendar(*moved)) return false;
  append_date(out, *moved);
  return true;
}

OptionalInteger days_between(Text later, Text earlier) {
  const std::optional<int32_t> a = parse_leading_date(later), b = parse_leading_date(earlier);
  return a && b ? OptionalInteger(int64_t{*a} - *b) : std::nullopt;
}

std::optional<double> months_between(Text later, Text earlier) {
  const std::optional<int32_t> later_day = parse_leading_date(later), earlier_day = parse_leading_date(earlier);
  if (!later_day || !earlier_day) return {};
  const CivilDate a = civil_date(*later_day), b = civil_date(*earlier_day);
  return static_cast<double>((a.year - b.year) * 12 + a.month - b.month) + (a.day - b.day) / 31.0;
}

// One specification, such as "%d" or "%-d". False when it is none, or asks for what a date does not have.
bool append_specified(std::string& out, const std::tm& time, Text specification) {
  static const locale_t plain_locale = newlocale(LC_ALL_MASK, "C", nullptr);
  if (!Text("aAbBCdDeFgGhjmntuUVwWxyY%").contains(specification.back())) return false;
  std::string format(specification);
  if (format == "%Y" || format == "%F") format = format == "%Y" ? "%04Y" : "%04Y-%m-%d";
  char buffer[32];
  out.append(buffer, strftime_l(buffer, sizeof buffer, format.c_str(), &time, plain_locale));
  return true;
}

bool format_date(std::string& out, Text text, Text pattern) {
  const std::optional<int32_t> days = parse_leading_date(text);
  if (!days) return false;
  const CivilDate date = civil_date(*days);
  const std::tm time = {.tm_mday = date.day,
                        .tm_mon = date.month - 1,
                        .tm_year = static_cast<int>(date.year - 1900),
                        .tm_wday = ((*days + 4) % 7 + 7) % 7,
                        .tm_yday = *days - *day_number({date.year, 1, 1})};
  for (size_t mark; (mark = pattern.find('%')) != Text::npos;) {
    out += pattern.substr(0, mark);
    pattern.remove_prefix(mark);
    const size_t size = pattern.size() > 1 && Text("-_0").contains(pattern[1]) ? 3 : 2;
    if (pattern.size() < size || !append_specified(out, time, pattern.substr(0, size))) return false;
    pattern.remove_prefix(size);
  }
  out += pattern;
  return true;
}

Text date_part(Text text) {
  size_t size = std::min(text.size(), kDateBytes);
  while (size > 0 && size < text.size() && is_utf8_continuation(text[size])) --size;
  return text.substr(0, size);
}

bool from_seconds(std::string& out, int64_t seconds) {
  if (!is_within_calendar(seconds / kSecondsPerDay)) return false;
  append_timestamp(out, seconds * kMicrosPerSecond);
  return true;
}

// Anything but a whole "2024-03-01 12:30:00" counts as the midnight of its date.
OptionalInteger to_seconds(Text text) {
  if (std::ranges::count(text, ':') == 2 && text.find_first_of(".TZ") == Text::npos) {
    if (const OptionalInteger micros = parse_timestamp(text)) return *micros / kMicrosPerSecond;
  }
  const std::optional<int32_t> days = parse_leading_date(text);
  return days ? OptionalInteger(*days * kSecondsPerDay) : std::nullopt;
}

Result<NodePtr> unix_timestamp(Call& call) {
  if (!call.arguments.empty()) return per_row<to_seconds>(call);
  return constant(Value::int64(std::max<int64_t>(call.context.now / kMicrosPerSecond, 0)));
}

Result<NodePtr> months_added(Call& call) {
  if (call.arguments[1]->type_id() == arrow::Type::NA) return null_of(arrow::utf8());
  if (call.arguments[1]->type_id() != arrow::Type::INT64)
    return invalid_data("ADD_MONTHS requires an integer month count");
  return per_row<add_months>(call);
}

constexpr Text kOne = "{} requires 1 argument", kTwo = "{} requires 2 arguments", kTypeError = "{} type error",
               kFieldCount = "{} requires at least 1 argument", kFieldType = "Date function requires string argument",
               kAddCount = "DATE_ADD/DATE_SUB requires 2 arguments", kAddType = "DATE_ADD type error";

// clang-format off
constexpr FunctionEntry kFunctions[] = {
    {"NOW CURRENT_TIMESTAMP", 0, kMany, "", "-", "", now},
    {"CURRENT_DATE", 0, kMany, "", "-", "", today},
    {"YEAR", 1, kMany, kFieldCount, "T-", kFieldType, per_row<field<0, 4>>},
    {"MONTH", 1, kMany, kFieldCount, "T-", kFieldType, per_row<field<5, 2>>},
    {"DAY DAYOFMONTH", 1, kMany, kFieldCount, "T-", kFieldType, per_row<field<8, 2>>},
    {"HOUR", 1, kMany, kFieldCount, "T-", kFieldType, per_row<field<11, 2>>},
    {"MINUTE", 1, kMany, kFieldCount, "T-", kFieldType, per_row<field<14, 2>>},
    {"SECOND", 1, kMany, kFieldCount, "T-", kFieldType, per_row<field<17, 2>>},
    {"DATE_ADD", 2, 2, kAddCount, "TI", kAddType, per_row<add_days<1>>},
    {"DATE_SUB", 2, 2, kAddCount, "TI", kAddType, per_row<add_days<-1>>},
    {"DATEDIFF", 2, 2, kTwo, "T", kTypeError, per_row<days_between>},
    {"ADD_MONTHS", 2, 2, kTwo, "T*", "ADD_MONTHS requires a date string", months_added},
    {"MONTHS_BETWEEN", 2, 2, kTwo, "T", "MONTHS_BETWEEN requires date strings", per_row<months_between>},
    {"DATE_FORMAT", 2, 2, kTwo, "T", kTypeError, per_row<format_date>},
    {"TO_DATE", 1, 1, kOne, "T", "TO_DATE requires string argument", per_row<date_part>},
    {"FROM_UNIXTIME", 1, 1, kOne, "I", "FROM_UNIXTIME requires int argument", per_row<from_seconds>},
    {"UNIX_TIMESTAMP", 0, kMany, "", "T-", kTypeError, unix_timestamp},
};
// clang-format on

}  // namespace

Family date_functions() { return kFunctions; }

}  // namespace corvane
