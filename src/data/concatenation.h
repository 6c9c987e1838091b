// Many arrays as one, copied by all cores. `concatenate` and `plain`, which arrays.h declares, are defined with it.
//
// Where rows name long texts again and again, `concatenate`, `take` and `array_of` dictionary-encode them.
#pragma once

#include "base/functional.h"
#include "data/arrays.h"

namespace corvane {

// All rows in one batch, as callers outside the engine get them (array_value.h). Text and binary of more than 2 GiB
// become LargeUtf8 and LargeBinary.
Result<BatchPtr> exported_as_one(const arrow::Schema& schema, const Batches& batches);

// Plain text as the dictionary of others: without its NULLs.
ArrayPtr as_dictionary(const arrow::Array& texts);

// As `concatenate`, but text of more than an array can hold comes as Utf8View or BinaryView, whose rows point to it where
// it lies. Such an array never leaves the step that made it: `take` and `ComparableColumn` read it, and little else.
Result<ArrayPtr> line_up(const TypePtr& type, const arrow::ArrayVector& pieces);
Result<BatchPtr> line_up(const SchemaPtr& schema, const Batches& batches);

// Hands over the rows in the order given, in batches that `take` can make: only those of views may be several.
Status take_in_batches(const BatchPtr& lined_up, RowSpan rows, FunctionRef<Status(const BatchPtr&)> sink);

}  // namespace corvane
