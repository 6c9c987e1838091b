// From VALUES and from the result of a query to new rows of a table.
#pragma once

#include "query/executor/context/execution.h"
#include "query/executor/dml/table_change.h"
#include "storage/rows/column_batch.h"

namespace corvane {

// The columns that a statement names, checked; without a list, all that can be written.
Result<Names> target_columns(const FileSchema& schema, const std::optional<Names>& listed);

// The change keeps a reference to `listed`.
Result<TableChange> rows_of_values(const TableSnapshot& table, const std::optional<Names>& listed,
                                   const InsertRows& values);

// Column i of the batches goes into `targets[i]`.
Result<TableChange> rows_of_batches(const TableSnapshot& table, const Names& targets, const Batches& batches,
                                    const CoerceOptions& options = {});

// The rows of `source` without a column `_id`, as `check_row_ids` says.
Result<SourcePtr> without_ids(SourcePtr source);

// The types of the table's columns, each once.
std::vector<TypePtr> types_in(const TableSnapshot& table);

// The rows of `query` for `table`. `targets` returns the columns into which those of the query go, given their names.
// Only `with_ids` is a column `_id` among these.
Result<SourcePtr> open_source_for(std::string_view table, const SqlStatement& query, std::string_view refusal,
                                  FunctionRef<Result<Names>(const FileSchema& schema, const Names& given)> targets,
                                  Execution& execution, bool with_ids = false);

// `refusal` begins the message for a statement that is no query; nothing of it is run.
Result<SourcePtr> open_source(const SqlStatement& query, std::string_view refusal, Execution& execution);

}  // namespace corvane
