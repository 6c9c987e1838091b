// Looking at the cells of a write, and at those that it replaces.
#pragma once

#include "storage/on_demand/snapshot/snapshot.h"

namespace corvane {

// Positions in a table's schema, where `_id` has none.
using ColumnPositions = std::vector<size_t>;

// The cells of live rows.
Result<arrow::ArrayVector> stored_cells(const TableSnapshot& table, std::span<const RowId> ids,
                                        const ColumnPositions& columns);
// The cells that the rows of `changed` have once the change is made.
Result<arrow::ArrayVector> finished_cells(const TableSnapshot& table, const CellChanges& changed,
                                          const ColumnPositions& columns);
// The columns of a batch of new rows.
arrow::ArrayVector columns_of(const arrow::RecordBatch& rows, const ColumnPositions& columns);

bool touches(const CellChanges& changed, const ColumnPositions& columns);
// Of the new rows. Unless they were given, they are those from `first_id` on.
RowIds ids_of_new_rows(const RowChanges& changes, RowId first_id);
// How many rows `changes` add, change and delete.
uint64_t rows_of(const RowChanges& changes);

// The first row in which two equally long arrays of one column don't hold the very same value.
Result<std::optional<int64_t>> first_difference(const ArrayPtr& a, const ArrayPtr& b);

// `changed`, but where a vector is what the stored one reads as, that is kept as it is: each time that a TurboQuant
// vector is read and written back, it gets shorter.
Result<CellChanges> without_recoding(const TableSnapshot& table, CellChanges changed);

// Whether the column is a quantised companion, which nobody writes directly.
bool is_companion(const FileSchema& schema, std::string_view column);

}  // namespace corvane
