// CREATE TABLE with a list of columns.
#pragma once

#include "query/executor/context/execution.h"
#include "query/executor/context/query_output.h"

namespace corvane {

Result<QueryOutput> run(const statement::CreateTable& create, Execution& execution);

}  // namespace corvane
