// New values for stored rows.
#pragma once

#include "query/executor/context/execution.h"
#include "query/executor/context/query_output.h"
#include "query/executor/dml/write_target.h"
#include "storage/rows/column_batch.h"

namespace corvane {

Result<QueryOutput> run(const statement::Update& update, Execution& execution);

// Gives the live row `id` the cells of `row`, a batch of one row, and NULL in its other columns. False when there is
// no such row. Nothing is written when it holds these values already.
Result<bool> replace_row(const WriteTarget& target, RowId id, const ColumnBatch& row);

}  // namespace corvane
