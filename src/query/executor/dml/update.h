// New values for stored rows.
#pragma once

#include "query/executor/context/execution.h"
#include "query/executor/context/query_output.h"
#include "query/executor/dml/table_change.h"
#include "storage/rows/column_batch.h"

namespace corvane {

Result<QueryOutput> run(const statement::Update& update, Execution& execution);

// Gives the live row `id` the cells of `row`, a batch of one row, and NULL in its other columns. False when there is
// no such row. Nothing is written when it holds these values already.
Result<bool> replace_row(const WriteTarget& target, RowId id, const ColumnBatch& row);

// A number for any numeric column: `integer` where that is known, since `real` would round it.
struct Number {
  std::optional<int64_t> integer;
  double real;
};

// Gives the live row `ids[i]` the number `values[i]` in `column`, and returns for each id whether there is such a row.
// An integer column takes a fraction without what follows the point. Nothing is written, and nothing returned, unless
// the column is numeric, without constraints and in no index.
ScanOutcome<std::vector<uint8_t>> update_numbers(const WriteTarget& target, std::span<const int64_t> ids,
                                                 std::string_view column, std::span<const Number> values);

}  // namespace corvane
