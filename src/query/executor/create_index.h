// The statements about secondary indexes.
#pragma once

#include "query/executor/session.h"

namespace corvane {

Result<QueryOutput> run(const statement::CreateIndex& create, Execution& execution);
Result<QueryOutput> run(const statement::DropIndex& drop, Execution& execution);
Result<QueryOutput> run(const statement::Reindex& reindex, Execution& execution);

}  // namespace corvane
