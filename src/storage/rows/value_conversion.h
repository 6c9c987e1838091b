// The one table by which a value becomes one of its column's type, for INSERT, UPDATE, defaults and direct writes.
//
//   column      takes
//   integer     integers; floats up to 2^63, cut toward zero or `exact`; dates and timestamps as their number
//   float       all numbers
//   text        everything that has a text: not vectors, nor bytes that aren't UTF-8
//   boolean     booleans
//   timestamp   timestamps, dates, their texts, microseconds
//   date        dates, timestamps, their texts, day numbers
//   binary      bytes; vectors and their texts as packed floats
//   blob        bytes, vectors, text
//   vector      vectors, packed floats, lists of numbers, "[1, 2]"
#pragma once

#include "data/arrays.h"
#include "storage/schema.h"

namespace corvane {

struct ConversionRules {
  bool is_update = false;       // words one message differently
  bool exact = false;           // integer columns refuse a float with a fraction
  bool nan_is_missing = false;  // columns that take texts take NaN for NULL, as pandas writes a missing text
  bool name_rows = false;       // a message says in which row the value stands
  uint64_t first_row = 0;       // the number by which it calls the first
  bool width_fidelity = false;  // Float32 columns are rounded to single precision
};

// `type` is the column's in the table: that of a vector column has dimension 0 until the first vector decides.
// What doesn't fit is refused as `UnfitValue`.
Result<ArrayPtr> convert_cells(std::span<const Value> cells, const SchemaColumn& column, const TypePtr& type,
                               const ConversionRules& rules);
// An array that has the type already is itself the answer.
Result<ArrayPtr> convert_array(const ArrayPtr& array, const SchemaColumn& column, const TypePtr& type,
                               const ConversionRules& rules);

// The column's default, still to be converted like any value; NULL when it has none. `now` is in microseconds.
Value convert_insert_value(const SchemaColumn& column, int64_t now);

// The type of a new column that holds all of `cells`: NULLs say nothing, integers beside floats give floats.
ColumnType column_type_for(std::span<const Value> cells);

}  // namespace corvane
