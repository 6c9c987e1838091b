// A new table that is born with its rows.
#pragma once

#include "data/stream/batch_source.h"
#include "query/executor/context/execution.h"
#include "query/executor/context/query_output.h"
#include "storage/table/table_backend.h"

namespace corvane {

Result<QueryOutput> run(const statement::CreateTableAs& create, Execution& execution);

// Creates the table `name` with the columns of `source`, `_id` aside, and all its rows, and answers their number. The
// table appears when it is complete. A temporary one is entered in the session.
Result<uint64_t> create_table_from(std::string_view name, bool temporary, SourcePtr source, Execution& execution,
                                   ColumnType binaries = ColumnType::Blob);

// A table that a statement has created without rows. They come in one write with those of other tables, or at COMMIT.
struct NewTable {
  TablePtr table;
  Moment since;  // when it came to show
};

Result<NewTable> create_before_rows(std::string_view name, const SchemaPtr& schema, Execution& execution,
                                    ColumnType binaries = ColumnType::Blob);
// Drops the table after the statement has failed, unless others have changed it since.
void take_back(const NewTable& created, Execution& execution);

}  // namespace corvane
