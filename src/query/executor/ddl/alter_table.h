// Changing the columns of a table, and emptying it. Indexes and constraints follow.
#pragma once

#include "query/executor/context/execution.h"
#include "query/executor/context/query_output.h"

namespace corvane {

Result<QueryOutput> run(const statement::AlterTable& alter, Execution& execution);
Result<QueryOutput> run(const statement::TruncateTable& truncate, Execution& execution);

// With a `transaction`, no column goes before its `check_loss`.
Status alter_table(const TablePtr& table, DurabilityLevel durability, const AlterTableOp& operation,
                   Transaction* transaction = nullptr);

// A companion `target` that always holds the vectors of `source`, in `codec`.
Status create_quantized_column(const TablePtr& table, DurabilityLevel durability, const std::string& source,
                               const std::string& target, VectorCodec codec);
Status drop_quantized_column(const TablePtr& table, DurabilityLevel durability, const std::string& target);

}  // namespace corvane
