// COPY TO: all rows of a table, `_id` included, into a file. An export that fails leaves the old file.
#pragma once

#include "query/executor/context/execution.h"
#include "query/executor/context/query_output.h"

namespace corvane {

Result<QueryOutput> run(const statement::CopyExport& copy, Execution& execution);
Result<QueryOutput> run(const statement::CopyToParquet& copy, Execution& execution);

}  // namespace corvane
