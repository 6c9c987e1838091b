// Python's rows and columns as a `ColumnBatch`. The key "_id" is passed over, as far as `pass_over_id` allows: the engine
// gives the ids.
#pragma once

#include "base/functional.h"
#include "python/values.h"
#include "storage/rows/column_batch.h"

namespace corvane {

// What a column of the table holds; nothing if it lacks the column.
using TypeOfColumn = FunctionRef<std::optional<ColumnType>(std::string_view name)>;

// Calls `visit(key, value)` for the entries of a dict, which it owns meanwhile. RuntimeError if the dict changes.
void for_each_entry(const nb::dict& dict, FunctionRef<void(nb::handle key, nb::handle value)> visit);

// ValueError for an `_id` that is no number, as other databases have: it would be lost.
void pass_over_id(nb::handle id);

// One row; its cells are `Value`s. `sequences` counts where the type of the column doesn't decide.
ColumnBatch batch_of_row(const nb::dict& row, Sequences sequences, TypeOfColumn type_of);

// A list of dicts. Columns stand in the order of their first appearance.
ColumnBatch batch_of_rows(const nb::list& rows, Sequences sequences, TypeOfColumn type_of);

// A dict of lists of one length.
ColumnBatch batch_of_columns(const nb::dict& columns, TypeOfColumn type_of);

}  // namespace corvane
