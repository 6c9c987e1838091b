// Columns of text out of fields.
#pragma once

#include "query/executor/files/fields.h"

namespace corvane {

// Coded where there are few values. Fails with the first row that is not UTF-8, or that has no room in one array.
std::expected<ArrayPtr, size_t> text_column(std::span<const Field> fields);

}  // namespace corvane
