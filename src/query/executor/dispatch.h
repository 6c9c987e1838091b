// Runs a statement by the handler of its kind, which takes the locks that it needs.
#pragma once

#include "query/executor/context/execution.h"
#include "query/executor/context/query_output.h"

namespace corvane {

Result<QueryOutput> execute_statement(const SqlStatement& statement, Execution& execution);

}  // namespace corvane
