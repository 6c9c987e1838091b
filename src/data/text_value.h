// Text that stands for a date, a timestamp or a vector.
#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "base/result.h"

namespace corvane {

// Days since 1970 of "2024-01-15", of the day of a timestamp, or of a plain day number.
Result<int32_t> parse_date32_text(std::string_view text);

// Microseconds since 1970 of "2024-01-15 10:00:00.5" (also with 'T' and a final 'Z'), of a date at midnight, or of a
// plain number of microseconds.
Result<int64_t> parse_timestamp_micros_text(std::string_view text);

// "[1, 2.5, -3]"; "[]" is the empty vector. Nothing when the text is no vector.
std::optional<std::vector<float>> parse_vector_text(std::string_view text);

}  // namespace corvane
