// What follows a table's locks but is built on writes itself: the replay of the log, and the indexes.
#pragma once

#include "storage/table/table_backend.h"

namespace corvane {

// Whoever opens a table brings it. All of it is called by the holder of the table's locks.
class TableUpkeep {
 public:
  // The outermost scope has the table in hand, and nobody else sees it yet.
  virtual Status begin(WriteScope& scope) const = 0;
  // The rows that this process has kept in memory are about to be saved. Fails when an index that another has made since
  // refuses them.
  virtual Status admit_buffered_rows(WriteScope& scope) const = 0;
  // A step of a write has moved the rows of `from`, which now lie in `to`. Nobody else sees either yet.
  virtual void follow_move(WriteScope& scope, const TableSnapshot& from, const SnapshotPtr& to) const = 0;
  // What was written is shown to all, and the epoch raised.
  virtual void follow(WriteScope& scope) const = 0;
  // The outermost scope has written, and all of it shows. What is left changes no row.
  virtual void tidy(WriteScope& scope) const = 0;
  // The outermost scope is about to end. Without the table at hand (`is_present`) nothing can be brought up to date.
  virtual void end(WriteScope& scope, bool is_present) const = 0;

  // In a forked child, for a table in memory, which keeps its slots: no thread is left of those that have used them.
  virtual void enter_child(TableBackend& table) const = 0;

  // Around the removal of the table's own files.
  virtual Status begin_removal(WriteScope& scope) const = 0;
  virtual Status end_removal(WriteScope& scope) const = 0;

 protected:
  ~TableUpkeep() = default;
};

}  // namespace corvane
