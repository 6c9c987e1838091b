// Keeps all that is looked up by key in step with the writes of a table.
#pragma once

#include "storage/table_state.h"

namespace corvane {

class KeyedTable;

// Stands around one write:
//
//   IndexUpkeep upkeep = TRY(IndexUpkeep::begin(scope));    before the first byte of the change
//   ... the change is made and published ...
//   upkeep.finish(changes, first_id);
//
// The mark `<table>.corv.index.stale` says that the index files are behind the table. `begin` sets it. `finish` writes
// the files and clears it, unless they would cost more than the write did: then that waits for `save_index_files`.
class IndexUpkeep {
 public:
  static Result<IndexUpkeep> begin(WriteScope& scope);

  // Neither can fail: what is not brought up to date here is built from the table when it is needed.
  void finish(const RowChanges& changes, RowId first_id);
  // After a write that is no `RowChanges`: a stream of rows, a replay, a rewrite.
  void finish();

 private:
  IndexUpkeep(WriteScope& scope, std::shared_ptr<const KeyedTable> before);

  WriteScope* scope_;
  std::shared_ptr<const KeyedTable> before_;
};

// For flush and close. The first needs no lock, and opens nothing.
bool has_unsaved_indexes(TableState& table);
Status save_index_files(WriteScope& scope);

// For DROP TABLE: the catalog, the index files and the mark.
Status remove_index_files(const Path& table_path);

// True also when the table's index catalog is damaged.
bool has_secondary_indexes(TableState& table);

}  // namespace corvane
