// The assignments of an UPDATE or of ON CONFLICT DO UPDATE.
#pragma once

#include "query/ast/syntax_tree.h"
#include "storage/on_demand/snapshot/snapshot.h"
#include "storage/rows/column_finder.h"

namespace corvane {

class Scope;

// Each assigns a constant, a column of the row as it was, or a column of the proposed row (`EXCLUDED.a`).
class SetList {
 public:
  // Checks the names and converts the constants. `name` qualifies the table's columns.
  static Result<SetList> bind(const Assignments& assignments, SnapshotPtr table, std::string_view name,
                              bool has_proposed_row);

  // The positions in the table's Arrow schema that are read from the old rows.
  const std::vector<int>& stored_fields() const { return stored_fields_; }

  // Whether a row that was met by `key`, positions in the table's schema, may have another one afterwards.
  bool may_change(std::span<const size_t> key) const;

  // `stored` has an array for each of `stored_fields`. `proposed` has the table's columns, or is null.
  Result<CellChanges> apply(RowIds ids, const arrow::ArrayVector& stored, const BatchPtr& proposed) const;

 private:
  struct Copy {
    size_t target;
    bool is_proposed;
    size_t source;  // in `proposed` or in `stored`
  };

  // `stored` has the table's columns. `proposed` finds those of the proposed row, or is null.
  Status add_copy(size_t target, const std::string& reference, const Scope& stored, ColumnFinder* proposed);

  SnapshotPtr table_;
  CellChanges constants_;  // for one row
  std::vector<Copy> copies_;
  std::vector<int> stored_fields_;
};

}  // namespace corvane
