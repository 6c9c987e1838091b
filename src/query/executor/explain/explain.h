// EXPLAIN and EXPLAIN ANALYZE.
#pragma once

#include "query/executor/context/execution.h"
#include "query/executor/context/query_output.h"

namespace corvane {

// The columns of the answer.
SchemaPtr explain_schema();

using ExecuteStatement = Result<QueryOutput>(const SqlStatement& statement, Execution& execution);

// EXPLAIN ANALYZE runs its statement by `execute`.
Result<QueryOutput> run(const statement::Explain& explain, Execution& execution, ExecuteStatement& execute);

}  // namespace corvane
