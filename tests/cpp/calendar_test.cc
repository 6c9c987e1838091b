#include "base/calendar.h"

#include "testing.h"

namespace corvane {
namespace {

TEST_CASE("calendar: day numbers and dates lead to each other over the whole range") {
  for (int64_t days = INT32_MIN; days <= INT32_MAX; days += 999'983) CHECK(day_number(civil_date(days)) == days);
  CHECK(date_text(-1) == "1969-12-31");
  CHECK(date_text(19'782) == "2024-02-29");
  CHECK(date_text(-719'529) == "-0001-12-31");
  CHECK(date_text(INT32_MAX) == "+5881580-07-11");
  CHECK_FALSE(day_number({5'881'580, 7, 12}));
}

TEST_CASE("calendar: timestamps as text") {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"2024-1-5", "2024-01-05 00:00:00"},
      {"2024-01-15T10:20:30Z", "2024-01-15 10:20:30"},
      {"2024-01-15 10:20", "2024-01-15 10:20:00"},
      {"1969-12-31 23:59:59.01234567", "1969-12-31 23:59:59.012345"},
      {"-1", "1969-12-31 23:59:59.999999"},
      {"2024-01-15 00:30:00.5+02:00", "2024-01-14 22:30:00.500000"},
      {"2024-01-15T10:00-0530", "2024-01-15 15:30:00"},
      {"2024-01-15 10:00:00+00", "2024-01-15 10:00:00"},
  };
  for (const auto& [text, written] : cases) {
    CHECK(timestamp_text(parse_timestamp_micros_text(text).value(), TimePrecision::Exact) == written);
  }
  for (const std::string_view text :
       {"", "abc", "1900-02-29", "2024-13-01", "2024-01-15 10h", "2024-01-15 24:00:00", "2024-01-15 10:00:00.",
        "2024-01-15 10:00:00+2", "2024-01-15+02:00", "2024-01-15 10:00:00+24"}) {
    CHECK_FALSE_MESSAGE((parse_timestamp_micros_text(text) || parse_date32_text(text)), text);
  }
  CHECK(parse_date32_text("1969-12-31 23:00:00") == -1);
  CHECK(parse_date32_text("19782") == 19'782);
  // Eight digits that are a date are no number.
  CHECK_FALSE(parse_date32_text("20240229"));
  CHECK_FALSE(parse_timestamp_micros_text("20240229"));
  CHECK(parse_timestamp_micros_text("20240230") == 20'240'230);
}

}  // namespace
}  // namespace corvane
