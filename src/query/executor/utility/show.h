// SHOW and DESCRIBE.
#pragma once

#include "query/executor/context/execution.h"
#include "query/executor/context/query_output.h"

namespace corvane {

Result<QueryOutput> run(const statement::ShowTables& show, Execution& execution);
Result<QueryOutput> run(const statement::ShowDatabases& show, Execution& execution);
Result<QueryOutput> run(const statement::ShowColumns& show, Execution& execution);
Result<QueryOutput> run(const statement::Describe& describe, Execution& execution);

}  // namespace corvane
