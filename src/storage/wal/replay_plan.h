// What a log has as committed and the table's files lack, so that a replay must write it again.
#pragma once

#include <map>
#include <set>

#include "storage/on_demand/snapshot/snapshot.h"
#include "storage/wal/wal.h"

namespace corvane {

// A row stands in one of the three at most.
struct Replay {
  std::map<RowId, LoggedRow> inserts;
  std::map<RowId, LoggedRow> updates;  // of two cells of a column, the later holds
  std::set<RowId> deletes;
  RowId next_row_id = 0;                        // above every id that the log names as inserted
  uint64_t log_end = 0;                         // of the last whole record
  bool has_marker = false;                      // it is a part of a COMMIT over several tables
  std::optional<uint64_t> decided_transaction;  // one that lacks its TxnCommit

  bool empty() const { return inserts.empty() && updates.empty() && deletes.empty(); }
};

// Needs the table's lock, since it may settle the fate of a COMMIT over several tables.
Result<Replay> plan_replay(const TableSnapshot& table);

enum class Outstanding : uint8_t {
  Nothing,
  Batch,    // of new rows, which nobody has acknowledged
  Guarded,  // a transaction that may be decided, and of which the table may have a part
};

// What a replay would have to see to. Needs no lock. The ids of a batch are those of `table` from then on: after a power
// cut, the lock file may not know that they were given.
Result<Outstanding> outstanding_records(SnapshotPtr& table);

}  // namespace corvane
