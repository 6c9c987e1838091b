// Answers as Python objects. Dates are day numbers, timestamps microseconds, vectors the bytes of their 32-bit floats.
#pragma once

#include "data/value.h"
#include "python/errors.h"
#include "query/executor/context/query_output.h"

namespace corvane {

nb::object to_python(std::string_view text);
nb::object to_python(const Value& value);

// {name: [values]}, with `distinct_names`.
nb::dict column_lists(const QueryOutput& output);
// [{name: value}]
nb::list row_dicts(const QueryOutput& output);

// {key: content, "rows_affected": rows_affected}
nb::dict answer(const char* key, nb::handle content, uint64_t rows_affected = 0);
// {"columns": [name], "rows": [[count]], "rows_affected": 0}, and the same with empty lists.
nb::dict count_answer(std::string_view name, uint64_t count);
nb::dict empty_answer();

}  // namespace corvane
