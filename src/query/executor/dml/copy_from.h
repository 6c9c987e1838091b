// COPY FROM: all rows of a file into a table, or none. A table that is missing is born with them.
#pragma once

#include "query/executor/context/execution.h"
#include "query/executor/context/query_output.h"

namespace corvane {

Result<QueryOutput> run(const statement::CopyImport& copy, Execution& execution);
Result<QueryOutput> run(const statement::CopyFromParquet& copy, Execution& execution);

// Imports a file into a new temporary table. The ending of `path` tells the format; an unknown one is Parquet. The name
// must be free: rows that are meant for a stored table would else be gone with this one.
Result<QueryOutput> load_temporary_table(std::string_view name, const std::string& path, const OptionList& options,
                                         Execution& execution);

}  // namespace corvane
