// The one write: INSERT, UPDATE, DELETE, imports, COMMIT and the direct methods all end here.
#pragma once

#include "base/functional.h"
#include "storage/table_state.h"

namespace corvane {

// Judges finished rows against the table that they are about to change, and fills in what only that state can tell
// (AUTOINCREMENT). It comes as a function because CHECK needs expressions.
using ConstraintCheck = FunctionRef<Status(WriteScope&, RowChanges&)>;

struct Written {
  RowId first_id = 0;  // new rows have the ids from here on
  uint64_t rows = 0;   // new, changed and deleted ones
};

// Checks, logs, commits and keeps the indexes in step. All that can refuse comes before the first byte is written, and
// the changes appear together or not at all.
Result<Written> write_rows(WriteScope& scope, RowChanges changes, ConstraintCheck check);

}  // namespace corvane
