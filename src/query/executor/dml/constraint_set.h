// What a table demands of its rows: NOT NULL, UNIQUE, PRIMARY KEY, CHECK, FOREIGN KEY and UNIQUE indexes.
#pragma once

#include <functional>

#include "query/executor/dml/foreign_keys.h"
#include "storage/write_rows.h"

namespace corvane {

// What the messages need to know of the statement behind a write.
struct StatementFacts {
  std::function<bool(std::string_view column)> names_column;  // empty when it names them all
  bool deletes_all = false;                                   // DELETE without WHERE, and TRUNCATE
};

// Judges the finished rows of one write, under its locks and before anything is written. A write of which the rows
// come in several parts is judged by one object.
class ConstraintSet {
 public:
  explicit ConstraintSet(StatementFacts facts = {}) : facts_(std::move(facts)) {}

  // Fills in AUTOINCREMENT first.
  Status check(const KeyedTable& table, RowChanges& changes);

  // For the changes of many statements to several tables. Each table sees the others as they will be, and AUTOINCREMENT
  // goes on from the values that earlier rows were given, as it would have statement by statement.
  static Status check_together(std::span<TableWrite> writes);

 private:
  Status judge(const KeyedTable& table, const RowChanges& changes, ForeignKeys& foreign_keys);
  Status check_not_null(const RowChanges& changes) const;
  Status check_conditions(const KeyedTable& table, const RowChanges& changes) const;

  StatementFacts facts_;
  uint64_t rows_before_ = 0;  // new rows of earlier parts
};

}  // namespace corvane
