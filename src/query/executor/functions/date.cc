// The functions of dates and times, always in UTC. They read dates, timestamps and their texts, "2024-03-01" and
// "2024-03-01 12:30:00", and write such texts.
#include <locale.h>
#include <time.h>

#include "base/calendar.h"
#include "base/numbers.h"
#include "query/executor/expressions/cast.h"
#include "query/executor/functions/periods.h"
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

// Of a text only the field's own bytes are looked at.
template <size_t kOffset, size_t kSize>
OptionalInteger field_in_text(Text text) {
  return text.size() < kOffset + kSize ? std::nullopt : parse_integer(text.substr(kOffset, kSize));
}

// `civil_date` without a branch or a division, so that the loop below is vectorised. `day` counts from 0000-03-01 and
// is below 2^30. The method is that of Neri and Schneider, "Euclidean affine functions and their application to
// calendar algorithms".
struct QuickDate {
  explicit QuickDate(uint32_t day) {
    const uint32_t in_century = (4 * day + 3) % 146'097 / 4;
    const uint64_t years = uint64_t{2'939'745} * (4 * in_century + 3);
    const uint32_t in_year = static_cast<uint32_t>(years) / 2'939'745 / 4, months = 2141 * in_year + 197'913;
    const bool is_after_december = in_year >= 306;
    year = 100 * ((4 * day + 3) / 146'097) + static_cast<uint32_t>(years >> 32) + is_after_december;
    month = (months >> 16) - 12 * is_after_december;
    this->day = (months & 0xFFFF) / 2141 + 1;
  }

  uint32_t year, month, day;
};

int32_t day_in(int32_t days) { return days; }
int32_t day_in(int64_t micros) { return day_of(micros); }

// `T` is how the dates or timestamps are held.
template <class T, auto QuickDate::*kQuick, auto CivilDate::*kExact>
Result<ArrayPtr> calendar_kernel(const Arguments& arguments) {
  constexpr uint32_t kFirstDay = 719'468;
  const BufferPtr buffer = TRY(allocate<int64_t>(arguments.rows));
  int64_t* const fields = buffer->mutable_data_as<int64_t>();
  const T* const values = values_of<T>(*arguments[0].array).data();
  uint32_t all = 0;
  for (size_t row = 0, rows = arguments.rows; row < rows; ++row) {
    const uint32_t day = day_in(values[row]) + kFirstDay;
    all |= day;
    fields[row] = QuickDate(day).*kQuick;
  }
  if (all >> 30) {  // a day before the year 0, or millions of years ahead
    for (size_t row = 0; row < arguments.rows; ++row) fields[row] = civil_date(day_in(values[row])).*kExact;
  }
  return fixed_width_array(arrow::int64(), arguments.rows, buffer, arguments.common_validity());
}

int64_t time_of_day(int64_t micros) { return micros - day_of(micros) * kMicrosPerDay; }

// `kCount` divides the number of such units in a day.
template <int64_t kSeconds, int64_t kCount>
int64_t clock_field(int64_t micros) {
  constexpr uint64_t kUnitsBefore1970 = (uint64_t{1} << 44) * kCount;  // more than a timestamp can have
  return (floor_divided<kSeconds * kMicrosPerSecond>(micros) + kUnitsBefore1970) % kCount;
}

// A date has no time of day, nor has its text.
OptionalInteger no_clock_field(int32_t) { return {}; }

template <auto kOfText, auto kOfDay, auto kOfTimestamp>
Result<NodePtr> by_moment(Call& call) {
  if (is_text(*call.arguments[0])) return per_row<kOfText>(call);
  return call.arguments[0]->type_id() == arrow::Type::DATE32 ? per_row<kOfDay>(call) : per_row<kOfTimestamp>(call);
}

template <size_t kOffset, size_t kSize, auto QuickDate::*kQuick, auto CivilDate::*kExact>
Result<NodePtr> calendar_field(Call& call) {
  const NodePtr& moment = call.arguments[0];
  if (is_text(*moment)) return per_row<field_in_text<kOffset, kSize>>(call);
  const Kernel kernel = moment->type_id() == arrow::Type::DATE32 ? calendar_kernel<int32_t, kQuick, kExact>
                                                                 : calendar_kernel<int64_t, kQuick, kExact>;
  return apply_kernel(kernel, arrow::int64(), std::move(call.arguments), Effort::Light);
}

template <size_t kOffset, int64_t kSeconds, int64_t kCount>
constexpr auto time_field = by_moment<field_in_text<kOffset, 2>, no_clock_field, clock_field<kSeconds, kCount>>;

bool is_within_calendar(int64_t days) { return days >= -kFarthestDay && days <= kFarthestDay; }

template <int kDirection>
bool add_days(std::string& out, int32_t date, int64_t days) {
  if (!is_within_calendar(days) || !is_within_calendar(date + kDirection * days)) return false;
  append_date(out, static_cast<int32_t>(date + kDirection * days));
  return true;
}

bool add_months(std::string& out, int32_t days, int64_t months) {
  if (!is_within_calendar(months)) return false;
  CivilDate date = civil_date(days);
  const int64_t total = date.year * 12 + date.month - 1 + months;
  date.month = static_cast<int>((total % 12 + 12) % 12 + 1);
  date.year = (total - (date.month - 1)) / 12;
  date.day = std::min(date.day, days_in_month(date.year, date.month));
  const std::optional<int32_t> moved = day_number(date);
  if (!moved || !is_within_calendar(*moved)) return false;
  append_date(out, *moved);
  return true;
}

// For a function of a date that gives text.
template <auto kFunction>
Result<NodePtr> once_per_day(Call& call) {
  const auto kernel = [](const Arguments& arguments) { return map_rows(arguments, kFunction); };
  return text_from(call, once_per_period(kernel, Period::Day));
}

int64_t days_between(int32_t later, int32_t earlier) { return int64_t{later} - earlier; }

double months_between(int32_t later, int32_t earlier) {
  const CivilDate a = civil_date(later), b = civil_date(earlier);
  return static_cast<double>((a.year - b.year) * 12 + a.month - b.month) + (a.day - b.day) / 31.0;
}

std::tm broken_down(int64_t micros) {
  const int32_t days = day_of(micros);
  const CivilDate date = civil_date(days);
  const auto seconds = static_cast<int>(time_of_day(micros) / kMicrosPerSecond);
  return {.tm_sec = seconds % 60,
          .tm_min = seconds / 60 % 60,
          .tm_hour = seconds / 3600,
          .tm_mday = date.day,
          .tm_mon = date.month - 1,
          .tm_year = static_cast<int>(date.year - 1900),
          .tm_wday = ((days + 4) % 7 + 7) % 7,
          .tm_yday = days - *day_number({date.year, 1, 1})};
}

// What most formats are made of, without the cost of `strftime`. False for all others.
bool append_common(std::string& out, const std::tm& time, Text directive) {
  const auto append_digits = [&](int number) {
    out += static_cast<char>('0' + number / 10);
    out += static_cast<char>('0' + number % 10);
    return true;
  };
  if (directive.size() != 2) return false;
  switch (directive[1]) {
    case 'Y': {
      const int year = time.tm_year + 1900;
      return year >= 0 && year <= 9999 && append_digits(year / 100) && append_digits(year % 100);
    }
    case 'm':
      return append_digits(time.tm_mon + 1);
    case 'd':
      return append_digits(time.tm_mday);
    case 'H':
      return append_digits(time.tm_hour);
    case 'M':
      return append_digits(time.tm_min);
    case 'S':
      return append_digits(time.tm_sec);
    default:
      return false;
  }
}

// One directive, such as "%d" or "%-d".
Status append_directive(std::string& out, const std::tm& time, Text directive) {
  if (append_common(out, time, directive)) return {};
  static const locale_t plain_locale = newlocale(LC_ALL_MASK, "C", nullptr);
  if (directive.size() < 2 || !Text("aAbBcCdDeFgGhHIjklmMnpPrRStTuUVwWxXyY%").contains(directive.back())) {
    return invalid_data("DATE_FORMAT does not know '", directive, '\'');
  }
  std::string format(directive);
  if (format == "%Y" || format == "%F") format = format == "%Y" ? "%04Y" : "%04Y-%m-%d";
  char buffer[64];
  out.append(buffer, strftime_l(buffer, sizeof buffer, format.c_str(), &time, plain_locale));
  return {};
}

// Takes the next directive off `pattern`, together with the text before it.
std::optional<Text> next_directive(Text& pattern, Text& text_before) {
  const size_t mark = pattern.find('%');
  text_before = pattern.substr(0, mark);
  pattern.remove_prefix(text_before.size());
  if (pattern.empty()) return std::nullopt;
  const Text directive = pattern.substr(0, pattern.size() > 1 && Text("-_0").contains(pattern[1]) ? 3 : 2);
  pattern.remove_prefix(directive.size());
  return directive;
}

Status format_timestamp(std::string& out, int64_t micros, Text pattern) {
  const std::tm time = broken_down(micros);
  for (Text text;;) {
    const std::optional<Text> directive = next_directive(pattern, text);
    out += text;
    if (!directive) return {};
    TRY(append_directive(out, time, *directive));
  }
}

// The longest period whose timestamps all give one text.
Period period_of(Text pattern) {
  Period period = Period::Day;
  Text text;
  while (const std::optional<Text> directive = next_directive(pattern, text)) {
    const char field = directive->back();
    if (Text("HIklpP").contains(field)) period = std::min(period, Period::Hour);
    if (Text("MR").contains(field)) period = std::min(period, Period::Minute);
    if (Text("crSTX").contains(field)) period = Period::Second;
  }
  return period;
}

// A text that only begins with a date stands for its midnight.
OptionalInteger moment_of(Text text) {
  if (const OptionalInteger micros = parse_timestamp(text)) return micros;
  const std::optional<int32_t> days = parse_leading_date(text);
  return days ? OptionalInteger(*days * kMicrosPerDay) : std::nullopt;
}

Result<bool> format_text(std::string& out, Text text, Text pattern) {
  const OptionalInteger micros = moment_of(text);
  if (!micros) return false;
  TRY(format_timestamp(out, *micros, pattern));
  return true;
}

Result<NodePtr> format(Call& call) {
  NodePtr& moment = call.arguments[0];
  if (is_text(*moment)) return per_row<format_text>(call);
  moment = widened(std::move(moment), timestamp_type());
  const Value* pattern = constant_of(call.arguments[1]);
  if (!pattern || pattern->kind() != ValueKind::String) return per_row<format_timestamp>(call);
  const auto kernel = [](const Arguments& arguments) { return map_rows(arguments, &format_timestamp); };
  return text_from(call, once_per_period(kernel, period_of(pattern->as_bytes())));
}

Text date_part(Text text) {
  size_t size = std::min(text.size(), kDateBytes);
  while (size > 0 && size < text.size() && is_utf8_continuation(text[size])) --size;
  return text.substr(0, size);
}

void append_day(std::string& out, int32_t days) { append_date(out, days); }
void append_day_of(std::string& out, int64_t micros) { append_date(out, day_of(micros)); }

Result<NodePtr> date_text_of(Call& call) {
  switch (call.arguments[0]->type_id()) {
    case arrow::Type::TIMESTAMP:
      return once_per_day<append_day_of>(call);
    case arrow::Type::DATE32:
      return once_per_day<append_day>(call);
    default:
      call.arguments[0] = as_text(call.arguments[0]);
      return per_row<date_part>(call);
  }
}

bool from_seconds(std::string& out, int64_t seconds) {
  if (!is_within_calendar(seconds / kSecondsPerDay)) return false;
  append_timestamp(out, seconds * kMicrosPerSecond);
  return true;
}

int64_t seconds_of_day(int32_t days) { return days * kSecondsPerDay; }
int64_t seconds_of_timestamp(int64_t micros) { return floor_divided<kMicrosPerSecond>(micros); }
OptionalInteger seconds_of_text(Text text) {
  const OptionalInteger micros = moment_of(text);
  return micros ? OptionalInteger(seconds_of_timestamp(*micros)) : std::nullopt;
}

Result<NodePtr> unix_timestamp(Call& call) {
  if (!call.arguments.empty()) return by_moment<seconds_of_text, seconds_of_day, seconds_of_timestamp>(call);
  return constant(Value::int64(std::max<int64_t>(call.context.now / kMicrosPerSecond, 0)));
}

Result<NodePtr> months_added(Call& call) {
  call.arguments[1] = TRY(as_integer(call.arguments[1], "ADD_MONTHS requires an integer month count"));
  return once_per_day<add_months>(call);
}

constexpr Text kFieldType = "Date function requires string argument",
               kAddCount = "DATE_ADD/DATE_SUB requires 2 arguments", kAddType = "DATE_ADD type error";

// clang-format off
constexpr FunctionEntry kDateFunctions[] = {
    {"NOW CURRENT_TIMESTAMP", 0, 0, "", "*", "", now},
    {"CURRENT_DATE", 0, 0, "", "*", "", today},
    {"YEAR", 1, 1, "", "W", kFieldType, calendar_field<0, 4, &QuickDate::year, &CivilDate::year>},
    {"MONTH", 1, 1, "", "W", kFieldType, calendar_field<5, 2, &QuickDate::month, &CivilDate::month>},
    {"DAY DAYOFMONTH", 1, 1, "", "W", kFieldType, calendar_field<8, 2, &QuickDate::day, &CivilDate::day>},
    {"HOUR", 1, 1, "", "W", kFieldType, time_field<11, 3600, 24>},
    {"MINUTE", 1, 1, "", "W", kFieldType, time_field<14, 60, 60>},
    {"SECOND", 1, 1, "", "W", kFieldType, time_field<17, 1, 60>},
    {"DATE_ADD", 2, 2, kAddCount, "DI", kAddType, once_per_day<add_days<1>>},
    {"DATE_SUB", 2, 2, kAddCount, "DI", kAddType, once_per_day<add_days<-1>>},
    {"DATEDIFF", 2, 2, "", "D", kTypeError, per_row<days_between>},
    {"ADD_MONTHS", 2, 2, "", "D*", "ADD_MONTHS requires a date string", months_added},
    {"MONTHS_BETWEEN", 2, 2, "", "D", "MONTHS_BETWEEN requires date strings", per_row<months_between>},
    {"DATE_FORMAT", 2, 2, "", "WT", kTypeError, format},
    {"TO_DATE", 1, 1, "", "W", "TO_DATE requires string argument", date_text_of},
    {"FROM_UNIXTIME", 1, 1, "", "I", "FROM_UNIXTIME requires int argument", per_row<from_seconds>},
    {"UNIX_TIMESTAMP", 0, 1, "", "W", kTypeError, unix_timestamp},
};
// clang-format on

}  // namespace

Family date_functions() { return kDateFunctions; }

}  // namespace corvane
