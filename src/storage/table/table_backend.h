// What the process knows of one table, and the right to change it.
#pragma once

#include "base/fork.h"
#include "storage/on_demand/snapshot/snapshot.h"
#include "storage/table/lock_file.h"
#include "storage/table/slots.h"

namespace corvane {

// A snapshot was the table's state from `since` on, and still at the moment `seen`.
struct TableState {
  SnapshotPtr snapshot;
  Moment since = kUnknownMoment;
  Moment seen = 0;
};

// When rows outside row groups are folded into the table file, sooner than they would be anyway. 0 is never.
struct AutoFlush {
  uint64_t rows = 0;
  uint64_t bytes = 0;
};

class Catalog;
class Patience;
class TableUpkeep;
class WalWriter;
struct TableLife;
struct TableView;

// One per path, shared by all threads and database objects; `open_table` in database.h gives it. It stands for the
// path, not for one life of a table: it may be kept across DROP and CREATE, and across the closing of its database.
class TableBackend : public std::enable_shared_from_this<TableBackend> {
 public:
  TableBackend(Path path, std::shared_ptr<Catalog> catalog, const TableUpkeep& upkeep);
  ~TableBackend();

  const Path& path() const { return path_; }
  const Path& log_path() const { return log_path_; }
  bool in_memory() const { return in_memory_; }

  // The table now, with the finished writes of every process; for a thread inside a `WriteScope`, with its own too.
  // Waits for no writer. A table that does not exist is `NotFound`, one that has no file yet is empty.
  Result<SnapshotPtr> snapshot() { return TRY(look(false)).snapshot; }
  // The same with its dates, for those who need the states of several tables at one moment.
  Result<TableState> state() { return look(true); }
  Result<bool> exists();
  // The snapshot that the process has at hand, current or not; null when the table is closed. Opens nothing.
  SnapshotPtr known_snapshot() const;

  // The first of `count` new ids from `least` on, for rows that are written later. Waits for no writer.
  Result<RowId> reserve_row_ids(RowId least, uint64_t count);

  // Rises with every finished write of any process.
  Result<uint64_t> epoch();
  // The epoch of the known snapshot, if no process has begun a write since. What a reader finds in files that only
  // writers change belongs to the snapshot when this is the same before and after.
  std::optional<uint64_t> certain_epoch() const;

  // Whether the calling thread is inside a `WriteScope` of the table.
  bool is_held_here() const;

  // Rises when the table is dropped, or one created at its path, by this process or, as it finds out, by another.
  uint64_t life() const { return life_; }

  // Whether the log has records that this process has written and the table has.
  bool has_written_log() const;

  AutoFlush auto_flush() const;
  void set_auto_flush(AutoFlush limits);
  // An auto-flush fails after the rows are stored, so its error waits for the next flush.
  std::optional<Error> exchange_flush_failure(std::optional<Error> failure);

  // What another module derives from the table. It is forgotten when the table is closed or dropped; whether it fits
  // the present snapshot is for that module to know.
  template <class T>
  std::shared_ptr<T> slot() {
    const std::lock_guard lock(mutex_);
    return slots_.get<T>();
  }

 private:
  friend class WriteScope;
  friend class TableLifecycle;
  friend class BackendCache;
  struct Impl;
  struct Known;

  Result<TableState> look(bool with_dates);
  // Its steps: what the process has at hand, the adoption of what it has read instead, and the replay of
  // what a dead writer has left.
  Known recall();
  Result<bool> comes_to_show(const TableView& view, std::optional<Patience>& patience) const;
  // False when another thread was faster.
  bool adopt(const Known& known, const Result<std::optional<TableView>>& read);
  // Nothing while the writer is at work.
  Result<std::optional<SnapshotPtr>> finish_abandoned_write();
  // For a thread that has only taken the locks. Where not all could be finished, it has the table as far as that went.
  Status open_for_holder();

  Result<RowId> reserve_row_ids(TableFileLock& file, RowId least, uint64_t count) const;
  // Under the mutex: what the table's life file says, in the order in which it was seen.
  void note_life(const TableLife& seen);

  const Path path_;
  const Path log_path_;
  const bool in_memory_;
  const TableUpkeep& upkeep_;
  mutable ForkSafeMutex mutex_;  // never held during a system call that may wait
  Slots slots_;
  std::atomic<uint64_t> life_ = 0;
  std::unique_ptr<Impl> impl_;
};

using TablePtr = std::shared_ptr<TableBackend>;

// Holds a table's locks. Whatever changes a table takes one: without the lock it does not compile.
//
//   WriteScope scope = TRY(WriteScope::begin(table, DurabilityLevel::Fast));
//   TRY(write_rows(scope, std::move(changes), check_constraints));
//
// When it ends after a change, it raises the table's epoch, and only then lets go.
//
// The order on disk, all of it under the lock. What `max` syncs is synced before the next step:
//
//   1. The log is brought to rest: what a killed writer has left in it is replayed, then it is emptied. So a replay
//      never meets rows that were changed or deleted since, and a fold or rewrite need not think of the log.
//   2. Everything is converted and checked.
//   3. `IndexMaintenance::begin` marks the indexes stale.
//   4. The epoch's top bit is set, so that no process trusts what it has seen.
//   5. A batch of new rows is written to the log. If a step fails before anything shows, it is cut off again.
//   6. Blobs, rows and cell changes are committed to the table's own files. The write has happened.
//   7. `IndexMaintenance::finish` brings the log of the text index up to date.
//   8. The new snapshot is swapped in and the epoch raised. Until then nobody sees the write: other processes go on with
//      the state that they know, or wait.
//   9. Folds and compaction, where they are due, and the indexes follow. They change no row at any step, so nobody but
//      other writers waits for them. If they have changed a file, the epoch is raised again. A long log is emptied. The
//      lock is released.
//
// The write of a transaction may take several steps to show. Between `begin_guarded` and `end_guarded` nobody reads the
// table, and whoever finds it so after its writer has died replays the log. Steps 5 and 6 are then:
//
//   one table   guard odd → log: TxnBegin, rows, TxnCommit → files → checkpoint → guard even
//   several     all guards odd, with a token → each log: Marker(token), TxnBegin, rows → decision file
//               → each log: TxnCommit → decision file removed → each table: files, checkpoint, guard even
//   replay      guard odd → TxnCommit, if it was decided → files → log emptied → guard even; all of it synced
//
// The decision file (wal/decision_file.h) is the commit point. Step 7 comes after the last guard is even.
//
// A thread may begin a scope inside one of the same table; the outermost ends the write. Scopes of several tables are
// taken in the order of their paths, and the catalog's lock after them. A scope ends in the thread that began it.
class WriteScope {
 public:
  // Waits for other threads without limit, for other processes 30 seconds. The table must exist.
  static Result<WriteScope> begin(TablePtr table, DurabilityLevel durability);
  // Nothing when another thread or process holds the table: for readers that would like to leave something behind.
  static Result<std::optional<WriteScope>> try_begin(TablePtr table, DurabilityLevel durability);

  WriteScope(WriteScope&& other) noexcept = default;
  ~WriteScope();

  TableBackend& table() const { return *table_; }
  DurabilityLevel durability() const { return durability_; }

  // The table's present state, which nobody else can change meanwhile.
  const SnapshotPtr& snapshot() const;

  // The epoch at which the scope began. It has risen once a scope that published has ended.
  uint64_t epoch() const;

  // Before the snapshot's buffered rows are saved.
  Status admit_buffered_rows();

  // The first of `count` new ids.
  Result<RowId> reserve_row_ids(uint64_t count);
  // Before rows leave the files for good: the lock file alone will remember that their ids were given.
  Status keep_row_ids();

  WalWriter& log();

  // Before the first byte of a change: until the epoch rises, no process trusts what it has seen.
  Status announce_change();

  // Between these two, no other process or thread reads the table: a replay would finish the write, so its steps need
  // not each leave a whole table. The token is that of a COMMIT over several tables.
  Status begin_guarded(uint64_t token = 0);
  Status end_guarded();
  bool is_guarded() const;
  const TableLife& life() const;
  // Before the column at `place` is dropped, and after it is or has stayed. Rows that other processes have buffered find
  // their columns by it. If this process ends in between, the next scope does the second.
  Status begin_to_drop(size_t place);
  Status count_dropped_column();

  // Whether there may be a statistics file. It must go before the first change, and whoever leaves one says so.
  bool may_have_statistics() const;
  void note_statistics(bool may_be_there);

  // The files may have told of a write that has failed.
  void note_failed_write();
  // A write has failed after steps that readers can see.
  void note_partial_write();
  bool has_partial_write() const;

  // The files hold a finished write, and could not be read again. `snapshot` is from before it; whoever comes next
  // reads the table anew.
  void drop_view();
  bool has_dropped_view() const;

  // Makes `next` the table's state, once the files say the same. Other threads see it when the scope ends.
  // Publishing the present snapshot only raises the epoch.
  void publish(SnapshotPtr next);
  // Says that a step has only moved the rows of `from`, which now lie in `to`.
  void note_move(const TableSnapshot& from, const SnapshotPtr& to);
  // Shows what was published to all and raises the epoch, as the end of the scope would, but keeps the locks. What
  // several tables are to show at one moment is announced for all of them before the first shows it.
  void announce();
  void reveal(Moment shown);
  // Since when the table has been as the scope found it.
  Moment unchanged_since() const;
  // Whether what was published shows other rows or columns. Else the table counts as unchanged: a reader that leaves
  // something behind, as statistics or a text index, must not end the transactions of others.
  bool has_changed_rows() const;

  // Between these two, other processes don't read the table's files, which tell of changes that don't show yet. Their
  // state from before holds until the change is revealed. So whatever takes long comes before. It does nothing once the
  // write shows.
  void hide_files();
  void unhide_files();
  bool has_hidden_files() const;

 private:
  friend class TableLifecycle;
  friend class TableBackend;

  // Takes the locks alone, whether a table is there or not.
  static Result<std::optional<WriteScope>> claim(TablePtr table, DurabilityLevel durability, bool wait);
  // Loads the present state, and replays a log that a dead writer left.
  Status open();
  void adopt(TableView seen);
  Status change_life(const TableLife& next);

  WriteScope(TablePtr table, DurabilityLevel durability) : table_(std::move(table)), durability_(durability) {}

  TablePtr table_;
  DurabilityLevel durability_;
};

}  // namespace corvane
