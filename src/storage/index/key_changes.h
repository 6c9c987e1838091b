// What becomes of one key of a table.
#pragma once

#include "storage/index/key_list.h"
#include "storage/on_demand/snapshot/difference.h"
#include "storage/rows/cells.h"

namespace corvane {

using KeyColumns = ColumnPositions;

struct KeyChanges {
  RowIds leaving;    // sorted: the rows that are deleted, or whose key is written
  KeyList entering;  // sorted: the keys that are written

  // By a write to `table`.
  static Result<KeyChanges> of(const TableSnapshot& table, const RowChanges& changes, RowId first_id,
                               const KeyColumns& columns, KeyList::Nulls nulls);
  // From one state of the table to another, whoever has changed it and how. Nothing where `changed_rows` has nothing.
  static Result<std::optional<KeyChanges>> between(const TableSnapshot& before, const TableSnapshot& after,
                                                   const KeyColumns& columns);
};

// The rows that may differ in `columns`. Nothing where it is better to read all of `after`, the columns are no longer the
// same, or the file of `before` was overwritten.
std::optional<SnapshotDifference> changed_rows(const TableSnapshot& before, const TableSnapshot& after,
                                               const KeyColumns& columns);

}  // namespace corvane
