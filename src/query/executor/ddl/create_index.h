// The statements about secondary indexes.
#pragma once

#include "query/executor/context/execution.h"
#include "query/executor/context/query_output.h"

namespace corvane {

Result<QueryOutput> run(const statement::CreateIndex& create, Execution& execution);
Result<QueryOutput> run(const statement::DropIndex& drop, Execution& execution);
// The stored table of the present database that has this index. Fails unless there is one such table.
Result<std::string> table_with_index(std::string_view index, const SessionState& state);
Result<QueryOutput> run(const statement::Reindex& reindex, Execution& execution);

}  // namespace corvane
