// Rows, changed cells and deletions on their way into a table's files.
//
// Each function makes its change wholly or not at all, syncs what the scope's durability asks for, and publishes the
// next snapshot to the scope. A table without a file gets one, a table in memory none. Buffered rows are saved first.
// Whatever the durability syncs is synced before the next arrow:
//
//   append   side-file record,  or  row groups → footer → header
//   update   delta store
//   delete   one bit,  or  side file anew,  or  store → footer → bits in the file → header → their ids out of the store
//   mixed    store with the new ids as deleted → append → store with the changes and without these ids
//   guarded  store with the changes, not yet shown → append → store shown
//
// The last stands for new rows with other changes that are logged while the scope is guarded: nobody looks, and a replay
// would finish it. A write has happened with the step that makes it visible.
#pragma once

#include "data/stream/batch_source.h"
#include "storage/on_demand/snapshot/snapshot.h"

namespace corvane {

class WriteScope;

// The new rows get the ids from `first_id` on. `is_logged` says that a replay would finish this write in a guarded scope.
Status apply_changes(WriteScope& scope, const RowChanges& changes, RowId first_id, bool is_logged = false);

// Deletes rows that are too many to list. `find` hands over their ids in parts of any size; it is called once, when the
// scope's snapshot has nothing beside the row groups.
using IdSink = FunctionRef<Status(std::span<const RowId>)>;
Status apply_deletions(WriteScope& scope, FunctionRef<Status(IdSink)> find);

// The next rows of an append, as `RowChanges::new_rows` has them; none at the end.
using NextRows = FunctionRef<Result<Batches>()>;

// How much of a stream is written at a time: enough for every core to encode a row group.
uint64_t stream_part_bytes();

// The new rows have ids from `first_id` to before `end_id`, and so may rows to come: transactions reserve ids meanwhile.
struct Appended {
  RowId first_id = 0;
  RowId end_id = 0;
  uint64_t rows = 0;
};

// One append of more rows than memory holds. They have the columns of `schema`, which is the table's or that with
// further columns behind it, and take their ids from the scope. They appear together at the end.
Result<Appended> apply_stream(WriteScope& scope, const FileSchemaPtr& schema, NextRows next);

// Adds new rows to the snapshot alone, until the next commit or flush. Rows that bring a column, or binary, blob or
// vector values, are committed instead.
Status buffer_rows(WriteScope& scope, const RowChanges& changes, RowId first_id);

// Saves the buffered rows, and brings the counts of footer and header up to the deletion bits.
Status flush_table(WriteScope& scope);
// Whether `flush_table` has anything to do.
bool needs_flush(const TableSnapshot& table);

// Forces all of the table's files to stable storage. Needs no lock.
Status sync_table(const TableSnapshot& table);

}  // namespace corvane
