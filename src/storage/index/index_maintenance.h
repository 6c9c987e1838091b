// Keeps all that is looked up by key in step with the writes of a table.
#pragma once

#include "storage/index/keyed_table.h"

namespace corvane {

class FtsEngine;

// Stands around one write:
//
//   IndexMaintenance upkeep = TRY(IndexMaintenance::begin(scope));    before the first byte of the change
//   ... the change is made and published ...
//   upkeep.finish(changes, first_id);
//
// The mark `<table>.corv.index.stale` says that the index files are behind the table. `begin` sets it. `tidy_indexes` writes
// the files and clears it, unless they would cost more than the write did: then that waits for `save_index_files`.
//
// The text index has its own mark and log (storage/fts/fts_engine.h).
class IndexMaintenance {
 public:
  enum class Rows : uint8_t { Change, Stay };

  // Where the `changes` are known, those that no index sees set no mark.
  static Result<IndexMaintenance> begin(WriteScope& scope, const RowChanges* changes = nullptr,
                                        Rows rows = Rows::Change);

  // Neither can fail: what is not brought up to date here is built from the table when it is needed.
  void finish(const RowChanges& changes, RowId first_id);
  // After a write that is no `RowChanges`: a replay, a rewrite. If it has changed rows, the text index is stale.
  void finish();
  // After a stream of new rows, which have ids from `first_id` to before `end_id`.
  void finish_append(RowId first_id, RowId end_id);
  // After a stream that was refused before anything changed.
  void cancel();

 private:
  explicit IndexMaintenance(WriteScope& scope);

  void note_rows_written(uint64_t rows);

  WriteScope* scope_;
  std::shared_ptr<FtsEngine> text_;
  bool is_marked_ = false;
};

// Once a write shows: brings the indexes in memory, and the files where that is cheap, up to the table.
void tidy_indexes(WriteScope& scope);

// Before the rows that this process has kept in memory are saved, on whatever way. Fails when an index that another has
// made since refuses them.
Status admit_buffered_rows(WriteScope& scope);
Status save_buffered_rows(WriteScope& scope);

// For flush and close. `has_unsaved_indexes` needs no lock, and opens nothing.
bool has_unsaved_indexes(TableBackend& table);
Status save_index_files(WriteScope& scope);

// Each changes the table's set of indexes, wholly or not at all.
Status create_index(WriteScope& scope, IndexMeta index);
Status drop_index(WriteScope& scope, std::string_view name);
// Writes every index file anew, and answers their number.
Result<size_t> rebuild_indexes(WriteScope& scope);

// Calls `change`, which gives `column` the name `new_name`, or drops it when there is none. Its indexes follow.
Status change_indexed_column(WriteScope& scope, std::string_view column, std::optional<std::string_view> new_name,
                             FunctionRef<Status()> change);

// Whether a write would give two rows one key in these columns.
using RepeatsKey = FunctionRef<Result<bool>(const KeyColumns&)>;
// Fails when it would in a UNIQUE index.
Status check_unique_indexes(const KeyedTable& table, RepeatsKey repeats);

// For DROP TABLE: the catalog, the index files and the mark.
Status remove_index_files(const Path& table_path);

// True also when the table's index catalog is damaged.
bool has_secondary_indexes(TableBackend& table);

}  // namespace corvane
