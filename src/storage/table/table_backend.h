// What the process knows of one table, and the right to change it.
#pragma once

#include <mutex>

#include "storage/on_demand/snapshot/snapshot.h"
#include "storage/table/slots.h"

namespace corvane {

// When rows outside row groups are folded into the table file, sooner than they would be anyway. 0 is never.
struct AutoFlush {
  uint64_t rows = 0;
  uint64_t bytes = 0;
};

class Catalog;

// One per path, shared by all threads and database objects; `open_table` in database.h gives it. It stands for the
// path, not for one life of a table: it may be kept across DROP and CREATE, and across the closing of its database.
class TableBackend : public std::enable_shared_from_this<TableBackend> {
 public:
  TableBackend(Path path, std::shared_ptr<Catalog> catalog);
  ~TableBackend();

  const Path& path() const { return path_; }
  const Path& log_path() const { return log_path_; }
  bool in_memory() const { return in_memory_; }

  // The table now, with the finished writes of every process; for a thread inside a `WriteScope`, with its own too.
  // Waits for no writer. A table that does not exist is `NotFound`, one that has no file yet is empty.
  Result<SnapshotPtr> snapshot();
  Result<bool> exists();
  // The snapshot that the process has at hand, current or not; null when the table is closed. Opens nothing.
  SnapshotPtr known_snapshot() const;

  // Rises with every finished write of any process.
  Result<uint64_t> epoch();

  // Rises when this process drops the table, or creates one at its path.
  uint64_t life() const { return life_; }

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

  const Path path_;
  const Path log_path_;
  const bool in_memory_;
  mutable std::mutex mutex_;  // never held during a system call that may wait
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
// When it ends after a change, it raises the table's epoch once and only then lets go.
//
// The order on disk, all of it under the lock:
//
//   1. The log is brought to rest: what is outstanding is applied (at `max` synced), then it is emptied. So a replay
//      never meets rows that were changed or deleted since, and a fold or rewrite need not think of the log.
//   2. Everything is converted and checked.
//   3. The log record is written, at `max` synced. If a step fails before the change is visible, it is cut off again.
//   4. If the table has indexes, they are marked stale.
//   5. Blobs, rows and cell changes are committed, at `max` synced.
//   6. The indexes are brought up to date and the mark is cleared.
//   7. The new snapshot is swapped in, the epoch raised, the lock released.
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

  // The epoch at which the scope began. It is one more once a scope that published has ended.
  uint64_t epoch() const;

  // The first of `count` new ids.
  Result<RowId> reserve_row_ids(uint64_t count);
  // Before rows leave the files for good: the lock file alone will remember that their ids were given.
  Status keep_row_ids();

  // For a scope that writes more than once: after `note_logged`, `rest_log` takes step 1 again.
  void note_logged();
  Status rest_log();

  // Before a change that leaves no other sign in the files: until the epoch rises, no process trusts what it has seen.
  void announce_change();
  // Makes `next` the table's state, once the files say the same. Other threads see it when the scope ends.
  // Publishing the present snapshot only raises the epoch.
  void publish(SnapshotPtr next);
  // Shows what was published to all and raises the epoch, as the end of the scope would, but keeps the locks.
  void reveal();

 private:
  friend class TableLifecycle;
  friend class TableBackend;

  // The locks alone, whether a table is there or not.
  static Result<std::optional<WriteScope>> claim(TablePtr table, DurabilityLevel durability, bool wait);
  // Reads what others have changed and brings the log to rest.
  Status open();

  WriteScope(TablePtr table, DurabilityLevel durability) : table_(std::move(table)), durability_(durability) {}

  TablePtr table_;
  DurabilityLevel durability_;
};

}  // namespace corvane
