// The statements about secondary indexes.
#pragma once

#include "query/executor/context/execution.h"
#include "query/executor/context/query_output.h"

namespace corvane {

Result<QueryOutput> run(const statement::CreateIndex& create, Execution& execution);
Result<QueryOutput> run(const statement::DropIndex& drop, Execution& execution);
Result<QueryOutput> run(const statement::Reindex& reindex, Execution& execution);

}  // namespace corvane
