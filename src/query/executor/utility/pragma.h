// PRAGMA: what a table holds, and whether it is sound.
#pragma once

#include "query/executor/context/execution.h"
#include "query/executor/context/query_output.h"

namespace corvane {

Result<QueryOutput> run(const statement::Pragma& pragma, Execution& execution);

}  // namespace corvane
