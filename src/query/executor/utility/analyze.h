// ANALYZE: one scan of a table into the statistics of its columns.
#pragma once

#include "query/executor/context/execution.h"
#include "query/executor/context/query_output.h"

namespace corvane {

// The columns of the answer.
SchemaPtr analyze_schema();
Result<QueryOutput> run(const statement::AnalyzeTable& analyze, Execution& execution);

}  // namespace corvane
