// Deleting rows.
#pragma once

#include "query/executor/context/execution.h"
#include "query/executor/context/query_output.h"
#include "query/executor/dml/write_target.h"

namespace corvane {

Result<QueryOutput> run(const statement::Delete& statement, Execution& execution);

// Both answer how many rows they deleted. Ids that repeat or name no live row are passed over.
Result<uint64_t> delete_rows(const WriteTarget& target, std::span<const RowId> ids);
// Without a condition, every row. `execution` serves its variables and subqueries.
Result<uint64_t> delete_where(const WriteTarget& target, const std::optional<SqlExpr>& condition, Execution& execution);

}  // namespace corvane
