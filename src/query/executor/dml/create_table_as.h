// A new table that is born with its rows.
#pragma once

#include "data/stream/batch_source.h"
#include "query/executor/context/execution.h"
#include "query/executor/context/query_output.h"

namespace corvane {

Result<QueryOutput> run(const statement::CreateTableAs& create, Execution& execution);

// Creates the table `name` with the columns of `source`, `_id` aside, and all its rows, and answers their number. The
// table appears when it is complete. A temporary one is entered in the session.
Result<uint64_t> create_table_from(std::string_view name, bool temporary, SourcePtr source, Execution& execution,
                                   ColumnType binaries = ColumnType::Blob);

}  // namespace corvane
