// What a table demands of its rows: NOT NULL, UNIQUE, PRIMARY KEY, CHECK, FOREIGN KEY and UNIQUE indexes.
#pragma once

#include <functional>
#include <map>

#include "query/executor/constraints/foreign_keys.h"
#include "storage/engine/write_rows.h"

namespace corvane {

class Transaction;

// What the messages need to know of the statement behind a write.
struct StatementFacts {
  std::function<bool(std::string_view column)> names_column;  // empty when it names them all
  bool deletes_all = false;                                   // DELETE without WHERE, and TRUNCATE
};

// Fails if a CHECK of `table` can't be bound to the columns of `schema`.
Status validate_checks(const FileSchema& schema, const Path& table);

// Judges the finished rows of one write, under its locks and before anything is written. A write of which the rows
// come in several parts is judged by one object.
class ConstraintSet {
 public:
  explicit ConstraintSet(StatementFacts facts = {}) : facts_(std::move(facts)) {}

  // Fills in AUTOINCREMENT first.
  Status check(const KeyedTable& table, RowChanges& changes);

  // Gives the new rows of one statement their AUTOINCREMENT values. Those of a `transaction` keep them until COMMIT.
  static Status number_rows(const KeyedTable& table, RowChanges& changes, Transaction* transaction);

  // For new rows that come in several parts: `check_part` checks each, and `check_parts`, after the last, what rows of
  // different parts must not have in common.
  Status check_part(const KeyedTable& table, RowChanges& part);
  Status check_parts(const KeyedTable& table);

  // For the changes of many statements to several tables, which have numbered their rows. Each table sees the others as
  // they will be.
  static Status check_together(std::span<TableWrite> writes);

 private:
  Status list_unique_keys();
  Status fill_autoincrement(const KeyedTable& table, RowChanges& changes, Transaction* transaction);
  Status judge(const KeyedTable& table, const RowChanges& changes, ForeignKeys& foreign_keys);
  Status check_not_null(const RowChanges& changes) const;
  Status check_conditions(const KeyedTable& table, const RowChanges& changes) const;

  StatementFacts facts_;
  // What earlier parts have left.
  uint64_t rows_before_ = 0;
  std::map<KeyColumns, WrittenKeys> unique_keys_;
  RowChanges latest_part_;                  // whose keys are not listed yet: a write of one part needs no list
  std::map<size_t, int64_t> last_numbers_;  // of AUTOINCREMENT, by column
};

}  // namespace corvane
