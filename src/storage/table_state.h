// What the process knows of one table, and the right to change it.
#pragma once

#include "storage/on_demand/snapshot.h"

namespace corvane {

// One per path, shared by all threads and database objects.
class TableState {
 public:
  const Path& path() const;

  // The table now, with the finished writes of every process. Waits for no writer.
  Result<SnapshotPtr> snapshot();
};

using TablePtr = std::shared_ptr<TableState>;

// Holds a table's locks. Whatever changes a table takes one: without the lock it does not compile.
// When it ends after a change, it raises the table's epoch once and only then lets go.
class WriteScope {
 public:
  static Result<WriteScope> begin(TablePtr table, DurabilityLevel durability);

  TableState& table() const;
  DurabilityLevel durability() const;

  // The table's present state, which nobody else can change meanwhile.
  const SnapshotPtr& snapshot() const;

  // The first of `count` new ids.
  Result<RowId> reserve_row_ids(uint64_t count);

  // Makes `next` the table's state, once the files say the same.
  void publish(SnapshotPtr next);
};

}  // namespace corvane
