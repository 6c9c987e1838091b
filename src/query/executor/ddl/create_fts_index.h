// The statements about text indexes.
#pragma once

#include "query/executor/context/execution.h"
#include "query/executor/context/query_output.h"

namespace corvane {

// The columns in which all but SHOW answer.
SchemaPtr fts_status_schema();

Result<QueryOutput> run(const statement::CreateFtsIndex& create, Execution& execution);
Result<QueryOutput> run(const statement::DropFtsIndex& drop, Execution& execution);
Result<QueryOutput> run(const statement::AlterFtsIndexDisable& disable, Execution& execution);
Result<QueryOutput> run(const statement::AlterFtsIndexEnable& enable, Execution& execution);
Result<QueryOutput> run(const statement::ShowFtsIndexes& show, Execution& execution);

}  // namespace corvane
