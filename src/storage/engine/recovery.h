// Replaying the log: what it has as committed and the table's files lack is written again.
#pragma once

#include "storage/table/table_backend.h"

namespace corvane {

// Applies what is outstanding and empties the log; at `safe` and `max` it makes one if there is none. For a log at
// rest that is one `stat`. A table in memory has no log.
Status replay_and_truncate_wal(WriteScope& scope);

}  // namespace corvane
