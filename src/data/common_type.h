// The type in which the values of two columns can stand together, as UNION, CASE and comparisons need it.
#pragma once

#include "data/arrays.h"

namespace corvane {

// The type that holds the values of both: Float64 for an integer and a float, Timestamp for a date and a timestamp,
// the other type beside a bare NULL or a column without a vector. Null when there is none.
TypePtr common_type(const TypePtr& a, const TypePtr& b);

// `array` as `type`, which `common_type` has given for its own and another.
Result<ArrayPtr> widen(const ArrayPtr& array, const TypePtr& type);

// As messages name it: "Int64", "Utf8", "Date32".
std::string type_name(const arrow::DataType& type);
// The same beside `other`, for two types that don't go together: vectors of two codecs name these, as "Float16Vector(3)".
std::string type_name(const arrow::DataType& type, const arrow::DataType& other);

}  // namespace corvane
