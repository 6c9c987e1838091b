// DROP TABLE.
#pragma once

#include "query/executor/context/execution.h"
#include "query/executor/context/query_output.h"

namespace corvane {

Result<QueryOutput> run(const statement::DropTable& drop, Execution& execution);

}  // namespace corvane
