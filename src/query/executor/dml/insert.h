// New rows, from SQL, from Python and from files. Defaults, constraints and indexes hold for all of them alike.
#pragma once

#include "query/executor/context/execution.h"
#include "query/executor/context/query_output.h"
#include "query/executor/dml/table_change.h"
#include "storage/rows/column_batch.h"

namespace corvane {

Result<QueryOutput> run(const statement::Insert& insert, Execution& execution);
Result<QueryOutput> run(const statement::InsertOnConflict& insert, Execution& execution);
Result<QueryOutput> run(const statement::InsertSelect& insert, Execution& execution);
Result<QueryOutput> run(const statement::InsertOverwrite& insert, Execution& execution);
Result<QueryOutput> run(const statement::HiveMultiInsert& insert, Execution& execution);

struct InsertOptions {
  CoerceOptions coerce;
  WriteMode mode = WriteMode::Logged;
};

// The new rows have the ids from `first_id` on.
Result<Written> insert_rows(const WriteTarget& target, const ColumnBatch& batch, const InsertOptions& options = {});

// All rows of `source` as one write, each column into the table's column of its name. The table is locked while the
// source is read, and memory stays small.
Result<Written> insert_stream(const WriteTarget& target, BatchSource& source, const QueryContext& context,
                              const CoerceOptions& options = {});

}  // namespace corvane
