// Text that stands for a vector. That of dates and timestamps is read in `base/calendar.h`.
#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "base/calendar.h"
#include "base/result.h"

namespace corvane {

// "[1, 2.5, -3]"; "[]" is the empty vector. `nullopt` when the text is no vector.
std::optional<std::vector<float>> parse_vector_text(std::string_view text);

// Parses the query of a vector search, which may not be empty. The error says what is wrong with the text.
Result<std::vector<float>> parse_query_vector(std::string_view text);

}  // namespace corvane
