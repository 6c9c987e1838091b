// The one write: INSERT, UPDATE, DELETE, imports, COMMIT and the direct methods all end here.
#pragma once

#include "base/functional.h"
#include "data/stream/batch_source.h"
#include "storage/rows/column_batch.h"
#include "storage/table/table_backend.h"

namespace corvane {

// Judges finished rows against the table that they are about to change, and fills in what only that state can tell
// (AUTOINCREMENT). It comes as a function because CHECK needs expressions.
using ConstraintCheck = FunctionRef<Status(WriteScope&, RowChanges&)>;

enum class WriteMode : uint8_t {
  Logged,    // at `safe` and `max`, a batch of new rows goes to the log first
  Unlogged,  // for whole columns, which the log could only take apart row by row
  Buffered,  // new rows stay in memory until the next other write, flush or close, unless others have to see them
};

struct Written {
  RowId first_id = 0;  // new rows have the ids from here on, with gaps if they came as a stream
  uint64_t rows = 0;   // new, changed and deleted ones
};

// Checks, logs, commits and keeps the indexes in step. All that can refuse comes before the first byte is written, and
// the changes appear together or not at all. `changes` were converted for the schema of `scope.snapshot()`.
Result<Written> write_rows(WriteScope& scope, RowChanges changes, ConstraintCheck check,
                           WriteMode mode = WriteMode::Logged);

// Inserts all of `rows`, whose fields are named as the table's columns, in one write. They are converted, checked and
// written a part at a time, unless the table refers to itself. If there were several parts, `check_parts` has the last
// word before they appear.
Result<Written> write_stream(WriteScope& scope, BatchSource& rows, const QueryContext& context,
                             const CoerceOptions& options, ConstraintCheck check, FunctionRef<Status()> check_parts);

struct TableWrite {
  WriteScope* scope;
  RowChanges changes;
};

// As `ConstraintCheck`, for the changes to all tables at once: a foreign key may rely on any of them.
using CommitCheck = FunctionRef<Status(std::span<TableWrite>)>;

struct CommitFailure {
  // Also by `TRY`, for what fails before the write.
  CommitFailure(Error error, bool may_have_happened = false)
      : error(std::move(error)), may_have_happened(may_have_happened) {}

  Error error;
  bool may_have_happened;  // else no table has changed, and none will
};

// The write of a transaction. All tables are checked, then all row records logged, then the commit records; then the
// changes are applied and the logs checkpointed. One table at `fast` needs no log.
std::expected<std::vector<Written>, CommitFailure> write_together(std::span<TableWrite> writes, uint64_t transaction,
                                                                  CommitCheck check);

}  // namespace corvane
