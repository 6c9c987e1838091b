// One table's write on its way. `write_rows` takes these steps in turn, `write_together` each for all tables.
#pragma once

#include "storage/engine/write_rows.h"
#include "storage/index/index_maintenance.h"

namespace corvane {

enum class BufferedRows : uint8_t { Keep, Save };

class PendingWrite {
 public:
  PendingWrite(WriteScope& scope, RowChanges& changes);

  WriteScope& scope() const { return scope_; }
  const Written& written() const { return written_; }
  bool is_empty() const { return written_.rows == 0; }
  bool only_inserts() const { return new_rows_ == written_.rows; }
  bool is_mixed() const { return new_rows_ > 0 && !only_inserts(); }
  bool is_logged() const { return is_logged_; }

  // Whether a replay would give exactly these changes, and they take no more than `most_bytes`.
  bool can_be_logged(uint64_t most_bytes = UINT64_MAX) const;

  // Empties the log, gives ids to the new rows and marks the indexes stale. Nobody sees any of it.
  Status prepare(BufferedRows buffered_rows = BufferedRows::Save);

  // New rows outside a transaction. The scope becomes guarded where other tables are checked against these rows.
  Status log_batch();
  // A transaction, in a guarded scope. With the token of a COMMIT over several tables it is undecided; else it ends
  // with its TxnCommit.
  Status log_transaction(uint64_t transaction, std::optional<uint64_t> token);
  Status log_commit(uint64_t transaction);

  // Makes the changes, or keeps new rows in memory. From here on nothing is thrown: whoever calls these knows the
  // outcome, and has to tell it.
  Status apply(BufferedRows new_rows = BufferedRows::Save);
  // After `apply`: notes in the log that they were made, and lowers the guard. A failure only leaves work to a replay.
  void conclude();
  // After the guards of all tables: brings the indexes up to date. What fails is done when it is next needed. Nothing is
  // due where the changes were not made.
  void follow();

  // After a failure, as long as nobody can have seen the changes: makes sure that no replay brings them.
  Status undo();

 private:
  bool syncs() const { return scope_.durability() == DurabilityLevel::Max; }
  RowId next_row_id() const { return std::max(written_.first_id, scope_.snapshot()->next_row_id()); }

  WriteScope& scope_;
  RowChanges& changes_;
  Written written_;
  uint64_t new_rows_;
  bool is_logged_ = false;
  bool is_applied_ = false;
  bool was_guarded_ = false;
  std::optional<IndexMaintenance> indexes_;
};

}  // namespace corvane
