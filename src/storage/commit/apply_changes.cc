#include "storage/commit/apply_changes.h"

#include "base/parallel.h"
#include "storage/commit/file_commit.h"
#include "storage/commit/rewrite.h"
#include "storage/delta/delta_store.h"
#include "storage/on_demand/format/side_file.h"
#include "storage/on_demand/snapshot/blob_store.h"
#include "storage/on_demand/write/memory_table.h"
#include "storage/rows/cells.h"
#include "storage/table/table_backend.h"

namespace corvane {
namespace {

using Extent = FileCommit::Extent;
using Source = Segment::Source;

// Changes below this go to the store without a look at what else they might cost.
constexpr uint64_t kSmallChange = crossover(1 << 20);

bool changes_stored_rows(const RowChanges& changes) {
  const auto has_cells = [](const CellChanges& cells) { return !cells.ids.empty() && !cells.columns.empty(); };
  return !changes.deleted.empty() || std::ranges::any_of(changes.changed, has_cells);
}

bool brings_columns(const TableSnapshot& table, const RowChanges& changes) {
  return changes.schema && changes.schema->columns.size() > table.schema()->columns.size();
}

Result<std::optional<RowChanges>> with_blobs_stored(const TableSnapshot& table, const RowChanges& changes) {
  return with_blob_cells(table, changes, [&](const ArrayPtr& contents) { return store_blobs(table.path(), contents); });
}

// The new rows as one batch for the side file, if they may go there.
Result<BatchPtr> side_file_rows(const TableSnapshot& table, const RowChanges& changes) {
  const Batches& rows = changes.new_rows;
  const bool fits = table.stored_rows() > 0 && !brings_columns(table, changes) &&
                    fits_side_file(*table.schema(), rows, table.files().side.end);
  if (!fits) return nullptr;
  return rows.size() == 1 ? rows[0] : concatenate(rows[0]->schema(), rows);
}

RowGroupIds ids_in_record(const RowChanges& changes, RowId first_id) {
  return changes.new_ids.empty() ? RowGroupIds(first_id) : RowGroupIds(std::span(changes.new_ids));
}

Status append(FileCommit& commit, const RowChanges& changes, RowId first_id, bool may_rewrite) {
  const SnapshotPtr table = TRY(commit.table());
  if (const BatchPtr rows = TRY(side_file_rows(*table, changes))) {
    return commit.append_to_side_file(*rows, ids_in_record(changes, first_id));
  }
  TRY(commit.reread());
  SnapshotBuilder state(*TRY(commit.table()));
  if (changes.schema) state.add_columns_of(*changes.schema);
  TRY(state.append_rows(changes.new_rows, first_id, Source::Memory, changes.new_ids));
  return may_rewrite ? commit.write_in_row_groups(state.table(), Extent::NewRows)
                     : commit.write_behind(state.table(), Extent::NewRows);
}

// All in one new footer or file, without the store.
Status write_through(FileCommit& commit, const RowChanges& changes, RowId first_id) {
  TRY(commit.fold_first());
  SnapshotBuilder state(*TRY(commit.table()));
  TRY(state.apply(changes, first_id));
  return commit.write_in_row_groups(state.table(), Extent::Everything);
}

// New rows and other changes lie in two files, and appear together with the last rename of the store.
Status write_mixed(FileCommit& commit, const RowChanges& changes, RowId first_id) {
  const RowIds ids = ids_of_new_rows(changes, first_id);
  TRY(commit.save_store(SnapshotBuilder(*TRY(commit.table())), ids));
  TRY(append(commit, changes, first_id, false));  // a rewrite would remove the store that hides them
  SnapshotBuilder next(*TRY(commit.table()));
  TRY(next.revive_rows(ids));
  TRY(next.apply_to_stored_rows(changes));
  return commit.save_store(std::move(next));
}

Status write_to_files(FileCommit& commit, const RowChanges& changes, RowId first_id, bool would_be_finished) {
  const bool has_rows = count_rows(changes.new_rows) > 0;
  if (!changes_stored_rows(changes)) return append(commit, changes, first_id, true);
  if (!has_rows && changes.changed.empty() && changes.deleted.size() == 1) return commit.delete_one(changes.deleted[0]);

  const FileSchemaPtr schema = TRY(commit.table())->schema();
  const uint64_t store_bytes = delta_store_bytes(changes.schema ? *changes.schema : *schema, changes);
  const bool is_small = store_bytes <= kSmallChange;
  if (!is_small) TRY(commit.reread());
  const SnapshotPtr table = TRY(commit.table());
  SnapshotBuilder next(*table);
  if (changes.schema) next.add_columns_of(*changes.schema);
  TRY(next.apply_to_stored_rows(changes));
  // New columns, and the dimension that a column gets with its first vector, stand only in the table file.
  const bool changes_columns = brings_columns(*table, changes) || next.table().arrow_schema() != table->arrow_schema();
  const uint64_t most_bytes = is_small ? kLongestDeltaStore : TRY(cost_of_fold(*table, next.table()));
  if (changes_columns || store_bytes > std::min(most_bytes, kLongestDeltaStore)) {
    return write_through(commit, changes, first_id);
  }
  if (has_rows && !would_be_finished) return write_mixed(commit, changes, first_id);

  DeltaStoreChange draft = TRY(commit.draft_store(next.table(), changes));
  if (!has_rows) return commit.show_store(std::move(next), std::move(draft));
  // Nobody sees the new rows before the changes, and what can lack room has come first.
  TRY(append(commit, changes, first_id, false));
  SnapshotBuilder with_rows(*TRY(commit.table()));
  TRY(with_rows.apply_to_stored_rows(changes));
  return commit.show_store(std::move(with_rows), std::move(draft));
}

// For a table in memory.
Status publish_tidied(WriteScope& scope, const SnapshotPtr& next) {
  const SnapshotPtr tidied = TRY(tidy_blocks(next));
  if (tidied != next) scope.note_move(*next, tidied);
  scope.publish(tidied);
  return {};
}

// The rows of a streamed append that are not written yet, and so have no ids.
class StreamedRows {
 public:
  StreamedRows(WriteScope& scope, const FileSchemaPtr& schema, NextRows next)
      : scope_(scope), next_(next), rows_{.schema = schema} {}

  const Appended& appended() const { return appended_; }
  bool has_ended() const { return has_ended_; }
  RowChanges& rows() { return rows_; }

  // The first of consecutive ids for `rows`. Those of an earlier call need not lie right before them.
  Result<RowId> reserve_ids(const Batches& rows) {
    const uint64_t count = count_rows(rows);
    const RowId first_id = TRY(scope_.reserve_row_ids(count));
    if (appended_.rows == 0) appended_.first_id = first_id;
    if (count > 0) appended_.end_id = first_id + count;
    appended_.rows += count;
    return first_id;
  }

  // Pulls until another part is at hand, or the stream ends. Blobs are written as they come.
  Status pull() {
    for (uint64_t bytes = 0; bytes < stream_part_bytes();) {
      RowChanges more{rows_.schema};
      more.new_rows = TRY(next_());
      has_ended_ = more.new_rows.empty();
      if (has_ended_) break;
      if (count_rows(more.new_rows) == 0) continue;
      const TableSnapshot& table = *scope_.snapshot();
      std::optional<RowChanges> stored;
      if (!table.in_memory()) stored = TRY(with_blobs_stored(table, more));
      for (const BatchPtr& batch : stored ? stored->new_rows : more.new_rows) {
        bytes += byte_size(*batch) + batch->num_rows() * sizeof(RowId);
        rows_.new_rows.push_back(batch);
      }
    }
    return {};
  }

  // Takes out all rows at the end, and before it as many as fill whole row groups.
  Batches take(uint32_t rows_per_group) {
    int64_t count = count_rows(rows_.new_rows);
    if (!has_ended_ && count >= rows_per_group) count -= count % rows_per_group;
    Batches taken, left;
    for (const BatchPtr& batch : rows_.new_rows) {
      const int64_t share = std::min(count, batch->num_rows());
      if (share > 0) taken.push_back(batch->Slice(0, share));
      if (share < batch->num_rows()) left.push_back(batch->Slice(share));
      count -= share;
    }
    rows_.new_rows = std::move(left);
    return taken;
  }

 private:
  WriteScope& scope_;
  NextRows next_;
  RowChanges rows_;
  Appended appended_;
  bool has_ended_ = false;
};

// Where the first rows alone outnumber the table's, the file is written anew with all.
Result<FileWriter> writer_for(FileCommit& commit, StreamedRows& stream) {
  const SnapshotPtr table = TRY(commit.table());
  SnapshotBuilder first_rows(*table);
  TRY(first_rows.apply(stream.rows(), table->next_row_id()));
  const SnapshotPtr start = first_rows.finish();
  if (start->rows_outside_row_groups() > table->stored_rows()) {
    return FileWriter::anew(start->path(), header_for_new_file(*start), start->schema());
  }
  FileWriter file = TRY(FileWriter::behind(table->files(), start->schema()));
  file.entries() = present_entries(*table);
  return file;
}

Status append_stream(FileCommit& commit, StreamedRows& stream) {
  TRY(commit.fold_first());
  FileWriter file = TRY(writer_for(commit, stream));
  SnapshotBuilder wave(*TRY(commit.table()));
  wave.add_columns_of(*stream.rows().schema);
  if (!file.is_anew()) wave.remove_segments(Source::RowGroup);
  for (;; TRY(stream.pull())) {
    const Batches rows = stream.take(file.rows_per_group());
    TRY(wave.append_rows(rows, TRY(stream.reserve_ids(rows)), Source::Memory));
    TRY(file.write_groups(wave.table(), TRY(plan_row_groups(wave.table(), 0, file.rows_per_group()))));
    if (stream.has_ended()) return commit.finish(file);
    wave.remove_segments(Source::RowGroup);
  }
}

}  // namespace

Status apply_changes(WriteScope& scope, const RowChanges& changes, RowId first_id, bool is_logged) {
  const SnapshotPtr table = scope.snapshot();
  const bool changes_rows = changes_stored_rows(changes);
  if (!changes_rows && count_rows(changes.new_rows) == 0) return {};
  const bool replaces_all = changes_rows && changes.deleted.size() == table->row_count();
  if (replaces_all && has_other_dimension(*table, changes.new_rows)) {
    const std::optional<RowChanges> stored =
        table->in_memory() ? std::nullopt : TRY(with_blobs_stored(*table, changes));
    return replace_all_rows(scope, stored ? *stored : changes, first_id);
  }
  if (table->in_memory()) {
    const SnapshotPtr next = TRY(table->with_changes(changes, first_id, Source::Memory));
    if (changes_rows) return publish_tidied(scope, next);
    scope.publish(next);
    return {};
  }
  const std::optional<RowChanges> stored = TRY(with_blobs_stored(*table, changes));
  return FileCommit::run(scope, [&](FileCommit& commit) {
    return write_to_files(commit, stored ? *stored : changes, first_id, is_logged && scope.is_guarded());
  });
}

Status apply_deletions(WriteScope& scope, FunctionRef<Status(IdSink)> find) {
  TRY(fold_table(scope));
  SnapshotBuilder next(*scope.snapshot());
  TRY(find([&](std::span<const RowId> ids) -> Status {
    TRY(next.delete_rows(ids));
    return {};
  }));
  if (scope.snapshot()->in_memory()) {
    return publish_tidied(scope, next.finish());
  }
  return FileCommit::run(scope, [&](FileCommit& commit) -> Status {
    TRY(commit.reread());
    return commit.write_in_row_groups(next.table(), Extent::Everything);
  });
}

uint64_t stream_part_bytes() { return std::clamp<uint64_t>(thread_count(), 2, 8) * (8 << 20); }

Result<Appended> apply_stream(WriteScope& scope, const FileSchemaPtr& schema, NextRows next) {
  StreamedRows stream(scope, schema, next);
  do TRY(stream.pull());
  while (scope.snapshot()->in_memory() && !stream.has_ended());

  const RowChanges& rows = stream.rows();
  if (count_rows(rows.new_rows) == 0) return Appended();
  if (!stream.has_ended()) {
    TRY(FileCommit::run(scope, [&](FileCommit& commit) { return append_stream(commit, stream); }));
    return stream.appended();
  }
  const RowId first_id = TRY(stream.reserve_ids(rows.new_rows));
  if (scope.snapshot()->in_memory()) {
    TRY(apply_changes(scope, rows, first_id));
  } else {
    TRY(FileCommit::run(scope, [&](FileCommit& commit) { return append(commit, rows, first_id, true); }));
  }
  return stream.appended();
}

Status buffer_rows(WriteScope& scope, const RowChanges& changes, RowId first_id) {
  if (!scope.snapshot()->in_memory() && !scope.snapshot()->has_file()) {
    TRY(FileCommit::run(scope, [](FileCommit&) { return Status(); }));
  }
  const TableSnapshot& table = *scope.snapshot();
  // Buffered rows outlive what other processes do to the table, so they must not lay claim to a column or dimension.
  const auto has_only_plain_values = [](const BatchPtr& batch) {
    return std::ranges::all_of(batch->columns(), [](const ArrayPtr& column) {
      const bool is_plain = column->type_id() != arrow::Type::BINARY && !as_vector_type(*column->type());
      return is_plain || column->null_count() == column->length();
    });
  };
  if (table.in_memory() || changes_stored_rows(changes) || brings_columns(table, changes) ||
      !std::ranges::all_of(changes.new_rows, has_only_plain_values)) {
    return apply_changes(scope, changes, first_id);
  }
  SnapshotBuilder next(table);
  TRY(next.append_rows(changes.new_rows, first_id, Source::Memory));
  scope.publish(next.finish());
  return {};
}

bool needs_flush(const TableSnapshot& table) {
  return table.has_file() && (table.buffered_rows() > 0 || table.files().counts_behind);
}

Status flush_table(WriteScope& scope) {
  const TableSnapshot& now = *scope.snapshot();
  const bool counts_behind = now.has_file() && now.files().counts_behind;
  const bool found_counts_behind = now.has_file() && now.files().found_counts_behind;  // left to the maintenance
  if (!needs_flush(now) && !found_counts_behind) return {};
  return FileCommit::run(scope, [&](FileCommit& commit) -> Status {
    return counts_behind ? commit.write_behind(*TRY(commit.table()), Extent::Deletions) : Status();
  });
}

Status sync_table(const TableSnapshot& table) {
  if (!table.has_file()) return {};
  const TableFiles& files = table.files();
  for (const SeenFile* seen : {&files.base->seen, &files.side.seen, &files.store.seen}) {
    if (*seen) TRY(seen->held->file().sync());
  }
  return sync_directory(files.paths->directory);
}

}  // namespace corvane
