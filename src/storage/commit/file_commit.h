// The steps of which apply_changes.h and rewrite.h make their writes to a table's files.
//
//   change               small step                   what a later step makes of it
//
//   new rows        →    a record of the side file    row groups behind the end     write_behind(NewRows)
//   one deletion    →    a bit of its row group, or a small side file anew, without the row
//   deletions       →    ids in the delta store       bits of their row groups      write_behind(Deletions)
//   changed cells   →    cells in the delta store     their row groups anew         write_behind(Everything)
//
// A footer behind the last one names the row groups that count, and the header names the footer. Where most of the
// table would be written, or most of the file is waste, `rewrite` makes a new file instead.
#pragma once

#include "storage/delta/delta_store.h"
#include "storage/on_demand/snapshot/snapshot_builder.h"
#include "storage/on_demand/write/file_writer.h"

namespace corvane {

class WriteScope;

// One write, under the table's lock. Each step changes the files and moves `table()` on to what they then say.
//
// Some steps take a `state`: `table()` with the write's own changes laid over in memory, or that very snapshot. Side file
// and delta store go only after the step that makes the write visible, and until then lie over its result. So `state` may
// bring changes to stored rows only where there are no such files; new rows it may always bring.
class FileCommit {
 public:
  // Makes the table ready (a file, no buffered rows, no interrupted fold), runs `write` and publishes the outcome.
  static Status run(WriteScope& scope, FunctionRef<Status(FileCommit&)> write);

  // The table after the last step. Where its files could not be read again after that, this is the failure: no step can
  // build on an older state.
  const Result<SnapshotPtr>& table() const { return table_; }
  DurabilityLevel durability() const { return durability_; }

  // Small steps, which cost what they change.

  // For rows that `fits_side_file`.
  Status append_to_side_file(const arrow::RecordBatch& rows, RowGroupIds ids);
  // In the table file or the side file where that is enough, else through the store.
  Status delete_one(RowId id);
  // Changes to stored rows: `draft_store` writes them, and nobody sees them before `show_store`. In both, `next` is
  // `table()` with the changes. A guarded write appends its new rows in between.
  Result<DeltaStoreChange> draft_store(const TableSnapshot& next, const RowChanges& changes);
  Status show_store(SnapshotBuilder next, DeltaStoreChange draft);
  // Replaces the store by one with all that lies over `next`. The ids `hidden`, which ascend, count as deleted too.
  Status save_store(SnapshotBuilder next, std::span<const RowId> hidden = {});

  // Steps that end in a new header.

  // Looks at the files again. To be done before a `state` is made whose rows will be written anew: a deletion bit that
  // was set behind the lock file's back would be lost for good.
  Status reread();

  // What a new footer takes in. Each takes what those before it take.
  enum class Extent : uint8_t {
    Deletions,   // those that can be bits
    NewRows,     // all rows outside row groups, with the last row groups while these are small
    Everything,  // the row groups that have changed cells, or deletions that cannot be bits
  };
  Status write_behind(const TableSnapshot& state, Extent extent);
  Status rewrite(const TableSnapshot& state, FileHeader header, FileSchemaPtr schema, const ColumnPlan& columns = {});
  // One of the two, whichever suits the amount.
  Status write_in_row_groups(const TableSnapshot& state, Extent extent);

  // Ends what `FileWriter::anew` began, or `behind` with the `present_entries` and rows that lie in no other file.
  Status finish(FileWriter& file);
  // Folds side file and store in, and makes sure that what was folded is gone.
  Status fold(Extent extent = Extent::Everything);
  // The same where further steps of the commit follow. Of the store, `NewRows` takes only what concerns those.
  Status fold_first(Extent extent = Extent::Everything);
  Status compact();

  // Folds, marks deletions or rewrites, where waiting would cost more and the disk has the room.
  Status run_maintenance();

 private:
  explicit FileCommit(WriteScope& scope);

  Status prepare();
  // The steps so far have changed no rows.
  void show_files() const;
  Status remove_statistics();
  Status save_buffered_rows();
  Status fold_new_rows();
  Status count_deletions();
  Result<bool> delete_by_bit(RowId id);
  Result<bool> leave_out_of_side_file(RowId id);
  // Each goes on to the table as a step has left it, by what the step knows or by a look at the files. The step has
  // happened, so a failure is left to the next one, or to whoever needs the table next.
  void advance(SnapshotBuilder next, TableFiles files);
  void follow(const HeldFilePtr& placed = nullptr);
  bool shows_part_of_write(const TableSnapshot& present) const;
  Status sync_side_file(const TableFiles& files) const;
  Status remove_folded_files(const TableFiles& files, bool store_too);

  WriteScope& scope_;
  const DurabilityLevel durability_;
  Result<SnapshotPtr> table_;
  SnapshotPtr start_;          // before the first step that readers could see
  HeldFilePtr unsynced_rows_;  // the file where this write's new rows are not on stable storage yet
  bool has_draft_ = false;     // the store is about to have cells
  const bool began_hidden_;    // an earlier step of the scope's write, or of a dead writer, doesn't show yet
  // Why side file or store stayed after the last fold. The write has happened all the same.
  Status removal_;
};

// Whether `run_maintenance` may have something to do. Costs next to nothing.
bool needs_maintenance(const TableSnapshot& table, DurabilityLevel durability);

// Whether there is a side file or a delta store.
bool has_changes_beside_file(const TableSnapshot& table);
// The directory of the table's footer, with counts that are up to the deletion bits.
std::vector<RowGroupEntry> present_entries(const TableSnapshot& table);
// The header for a file that is written anew with the rows of `state`.
FileHeader header_for_new_file(const TableSnapshot& state);
// What folding `state` would cost, in bytes written or their equal in time. `stored` is what the files say.
Result<uint64_t> cost_of_fold(const TableSnapshot& stored, const TableSnapshot& state);

}  // namespace corvane
