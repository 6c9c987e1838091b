// SET and RESET of session variables, which queries read as `$name`.
#pragma once

#include "query/executor/context/execution.h"
#include "query/executor/context/query_output.h"

namespace corvane {

Result<QueryOutput> run(const statement::SetVariable& set, Execution& execution);
Result<QueryOutput> run(const statement::ResetVariable& reset, Execution& execution);

}  // namespace corvane
