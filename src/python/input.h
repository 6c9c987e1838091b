// Python's rows and columns as a `ColumnBatch`. The key "_id" is passed over: the engine gives the ids.
#pragma once

#include "base/functional.h"
#include "python/values.h"
#include "storage/rows/column_batch.h"

namespace corvane {

// Calls `visit(key, value)` for the entries of a dict, which it owns meanwhile. RuntimeError if the dict changes.
void for_each_entry(const nb::dict& dict, FunctionRef<void(nb::handle key, nb::handle value)> visit);

// One row; its cells are `Value`s.
ColumnBatch batch_of_row(const nb::dict& row, Sequences sequences);

// A list of dicts. Columns stand in the order of their first appearance.
ColumnBatch batch_of_rows(const nb::list& rows);

// Fast conversions for rows of numbers, texts and booleans alone. They return nothing if a row has any other cell, or
// if a row of the list has none.
std::optional<ColumnBatch> batch_of_plain_row(const nb::dict& row);
std::optional<ColumnBatch> batch_of_plain_rows(const nb::list& rows);

// A dict of lists of one length.
ColumnBatch batch_of_columns(const nb::dict& columns);

}  // namespace corvane
