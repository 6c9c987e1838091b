// CREATE VIEW and DROP VIEW.
#pragma once

#include "query/executor/context/execution.h"
#include "query/executor/context/query_output.h"

namespace corvane {

Result<QueryOutput> run(const statement::CreateView& create, Execution& execution);
Result<QueryOutput> run(const statement::DropView& drop, Execution& execution);

}  // namespace corvane
