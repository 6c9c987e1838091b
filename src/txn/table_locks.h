// The locks of one write, whether it belongs to a statement or to a COMMIT.
#pragma once

#include "txn/transaction.h"

namespace corvane {

// A `WriteScope` for each table, taken in the order of their paths. Their end is the moment in which the write happens
// for transactions: those that are open keep the old states, those that begin later see all of the new ones.
class TableLocks {
 public:
  // Also locks the tables that foreign keys of `tables` refer to, so that no row goes which a new one relies on. Those
  // that this process has only in memory are saved, as a kill would take them alone.
  static Result<TableLocks> take(std::span<const TablePtr> tables, DurabilityLevel durability);
  static Result<TableLocks> take(const TablePtr& table, DurabilityLevel durability) {
    return take({&table, 1}, durability);
  }

  TableLocks(TableLocks&&) = default;
  ~TableLocks();

  WriteScope& scope(const TablePtr& table) { return held(table).scope; }
  // The table as it was when it was locked.
  const KeyedTable& before(const TablePtr& table) { return held(table).before; }

  bool holds(const TablePtr& table) const;

  // Makes all that was written so far visible, as the end would, but keeps the locks.
  void reveal();

  // Open transactions that have changed one of these rows too can't commit.
  void report(const TablePtr& table, CommittedRows rows) { held(table).committed = std::move(rows); }

 private:
  struct Held {
    WriteScope scope;
    KeyedTable before;
    std::optional<CommittedRows> committed;
  };

  TableLocks() = default;

  Status add(const TablePtr& table, DurabilityLevel durability);
  Result<std::vector<TablePtr>> parents_of(std::span<const TablePtr> tables);
  Held& held(const TablePtr& table);
  void show();

  std::vector<Held> held_;
};

// The table that a foreign key of `child` names; it lies in the same directory, if it exists.
Path parent_path(const Path& child, const ForeignKey& key);

}  // namespace corvane
