// The text index of one table, kept in step with its rows.
//
// Brackets mean: under the table's lock.
//
//   write    [mark stale → rows → log → epoch raised → state]
//   build    [mark stale → old file removed, new log, new generation → epoch raised → state] → scan → next file
//            → [rename]
//   compact  file and log → next file → [mark stale → rename, rest of the log kept, new generation → state]
//
// The index is *current* when the epoch in its state file is the table's, else *stale*: then the next search builds it
// anew, as it does when other columns are wanted than the file has. A write never builds, and needs neither `t.cfts`
// nor the settings. Trouble with the index fails no write.
#pragma once

#include "base/fork.h"
#include "fts/search/index.h"
#include "storage/fts/fts_files.h"
#include "storage/table/table_backend.h"

namespace corvane {

// How a search wants the index.
struct FtsDemand {
  IndexedColumns columns;
  FtsSnapshotOptions file;
};

// A slot of `TableBackend`, which gets a new one when another thread closes the table. Inside a `WriteScope` it stays.
class FtsEngine {
 public:
  // For any thread.

  // Null when the table has no text index.
  std::shared_ptr<FtsFiles> files(TableBackend& table);
  // After files that are no longer in place: the next `files` is sure to look for others.
  void look_again();
  // For a reader who may search `snapshot` once others have written to the table: notes where the files have its index.
  void note_present(TableBackend& table, const SnapshotPtr& snapshot);
  // The index of `snapshot`, or nothing when it would have to be built or waited for.
  std::optional<FtsIndex> find(TableBackend& table, const SnapshotPtr& snapshot, const FtsDemand& demand);
  // The index that the files hold, as far as `state` says.
  Result<FtsIndex> load(const FtsFiles& files, const FtsState& state, const FtsSnapshotOptions& options);
  // Keeps an index of `columns` for as long as anybody has `snapshot`. Without a generation, `state` is that of no
  // file.
  void remember(const SnapshotPtr& snapshot, const FtsState& state, const IndexedColumns& columns,
                const FtsIndex& index);
  // False while another compaction of this process is under way.
  bool begin_compaction() { return !is_compacting_.exchange(true); }
  void end_compaction() { is_compacting_ = false; }

  // In a forked child, for a table in memory: keeps only the files. What was read from them has locks of its own.
  void enter_child();

  // For `WriteScope`. `enter` is called when the outermost scope begins, before any replay, and `keep_state` each time
  // that it has raised the epoch or is about to end, whether anything has changed or not.
  void enter(WriteScope& scope);
  void keep_state(WriteScope& scope);
  void leave();

  // For the holder of the table's lock.

  // Around a write. The index is stale in between, and stays so without a `finish_write`.
  void begin_write(WriteScope& scope, const RowChanges* changes);
  Status finish_write(WriteScope& scope, const RowChanges& changes, RowId first_id);
  // After an append of all rows that have ids from `first_id` to before `end_id`.
  Status finish_append(WriteScope& scope, RowId first_id, RowId end_id);
  // After a write that was refused before it changed anything.
  void cancel_write();
  // Changes documents that are no rows.
  Status write_documents(WriteScope& scope, const DocumentRecords& records);

  // Null without an index.
  const std::shared_ptr<FtsFiles>& held_files() const { return held_; }
  // Whether the index holds the rows of the scope's snapshot.
  bool is_current() const { return is_current_; }
  const FtsState& state() const { return state_; }
  // Stops the upkeep until the next build.
  void mark_stale(WriteScope& scope);
  Status create_files(WriteScope& scope, const IndexedColumns& columns);
  // For a change of names; the documents stay as they are.
  Status set_columns(WriteScope& scope, const IndexedColumns& columns);
  // Makes the index stale, also for threads that have searched the present rows before.
  void forget(WriteScope& scope);
  // The same, and drops all documents, also those that are no rows.
  void empty(WriteScope& scope);
  // The first step of a build: an index of nothing but `documents`, to whose log writers add from now on.
  Status restart(WriteScope& scope, const IndexedColumns& columns, const DocumentRecords& documents);
  // The last step of a build or a compaction, which has written the index as it was at `begun`. False when that is of
  // no use any more.
  Result<bool> install(WriteScope& scope, const FtsState& begun, FtsFiles::NextSnapshot next, bool is_compaction);
  // Removes the index and its files.
  Status remove(WriteScope& scope);

 private:
  // The index of a state of the table. It is read from the files when it is first needed.
  struct Known {
    std::weak_ptr<const TableSnapshot> snapshot;
    FtsState state;
    IndexedColumns columns;
    std::optional<FtsIndex> index;
    uint64_t file_bytes = 0;  // of the `t.cfts` that was read, in `newest_` alone
  };

  std::optional<FtsState> state_of(TableBackend& table, const SnapshotPtr& snapshot, const FtsFiles& files) const;
  Known* find_known(const SnapshotPtr& snapshot);
  void note(const SnapshotPtr& snapshot, const FtsState& state, const IndexedColumns& columns,
            std::optional<FtsIndex> index = {});
  // Drops what was read from a `t.cfts` that somebody has shortened since: reading on in its map would end the process.
  void drop_if_shortened(const FtsFiles& files);
  std::shared_ptr<FtsFiles> look_for_files(const TableBackend& table, uint64_t epoch);
  Status append(WriteScope& scope, const DocumentRecords& records);
  void begin_generation(WriteScope& scope);
  void hold(std::shared_ptr<FtsFiles> files);

  std::atomic<bool> is_compacting_ = false;
  mutable ForkSafeMutex mutex_;
  std::shared_ptr<FtsFiles> files_;
  uint64_t seen_epoch_ = UINT64_MAX;  // of the table when `files_` was looked for
  std::vector<Known> known_;
  Known newest_;  // what was last read from the files

  // For the holder of the table's lock.
  bool is_entered_ = false;
  std::shared_ptr<FtsFiles> held_;  // null between scopes, and without an index
  FtsState state_;
  bool is_current_ = false;
  bool is_writing_ = false;
};

}  // namespace corvane
