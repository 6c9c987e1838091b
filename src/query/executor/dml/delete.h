// Deleting rows.
#pragma once

#include "query/executor/context/execution.h"
#include "query/executor/context/query_output.h"
#include "query/executor/dml/table_change.h"

namespace corvane {

Result<QueryOutput> run(const statement::Delete& statement, Execution& execution);

// TRUNCATE: puts an empty table in the place of `table`, and returns how many rows have gone. With a `transaction`, none
// go before its `check_loss`.
Result<uint64_t> delete_all_rows(const TablePtr& table, DurabilityLevel durability, Transaction* transaction = nullptr);

// Returns how many rows it has deleted. Ids that repeat or name no live row are passed over.
Result<uint64_t> delete_rows(const WriteTarget& target, std::span<const RowId> ids);

}  // namespace corvane
