// Replaying the log: what it has as committed and the table's files lack is written again.
#pragma once

#include "storage/table/table_backend.h"

namespace corvane {

enum class Outstanding : uint8_t {
  Nothing,
  Batch,    // of new rows, which nobody has acknowledged
  Guarded,  // a transaction that may be decided, and of which the table may have a part
};

// What a replay would have to see to. Needs no lock.
Result<Outstanding> outstanding_records(const TableSnapshot& table);

// Applies what is outstanding and empties the log; at `safe` and `max` it makes one if there is none. For a log at
// rest that is one `stat`.
Status replay_and_truncate_wal(WriteScope& scope);

}  // namespace corvane
