// Converts columns to single values and back, and exports columns to callers outside the engine.
#pragma once

#include "base/bytes.h"
#include "data/arrays.h"
#include "data/value.h"

namespace corvane {

// One cell. A vector of any codec is a FixedList of its floats.
Result<Value> value_at(const arrow::Array& array, int64_t row);
Result<Value> vector_value(const VectorType& type, Bytes payload);

// The type of a column that holds `value`.
TypePtr arrow_type_of(const Value& value);

// Each value must be NULL or of the kind that `value_at` gives for `type`; nothing is converted here.
Result<ArrayPtr> array_of(const TypePtr& type, std::span<const Value> values);

// A column as callers outside the engine get it: text plain, vectors as FixedSizeList<Float32>, bare NULLs as Int64.
TypePtr exported_type(const TypePtr& type);
Result<ArrayPtr> exported(const ArrayPtr& array);
// `exported_type` of every field, with blobs as LargeBinary. `exported_as_one` (concatenation.h) gives rows of this
// schema.
SchemaPtr exported_schema(const arrow::Schema& schema);

}  // namespace corvane
