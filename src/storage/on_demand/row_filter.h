// The condition of a scan.
#pragma once

#include <functional>

#include "data/column_test.h"
#include "storage/row_changes.h"

namespace corvane {

// A condition over the columns of a source, which rules out whole row groups by their zone maps and tests the others
// before their remaining columns are decoded. A row passes where the condition is true, not where it is NULL.
// Columns are numbered as in the source's whole schema: for a table, `_id` is 0.
class RowFilter {
 public:
  // Gets the columns that it named, in their order, and gives the rows that pass, ascending. It is asked only about
  // rows that passed what stands before it in an `all_of`, and from many threads.
  using Function = std::function<Result<Selection>(const BatchPtr&)>;

  // Every row.
  RowFilter();

  static RowFilter test(int column, ColumnTest test);
  static RowFilter function(std::vector<int> columns, Function function);
  static RowFilter all_of(std::vector<RowFilter> conditions);
  static RowFilter any_of(std::vector<RowFilter> conditions);

  bool keeps_all() const;
  std::vector<int> columns() const;

  // For sources that are no table: which of `rows` rows pass, given a way to get each column.
  Result<Selection> match(int64_t rows, const std::function<Result<ArrayPtr>(int column)>& column_of) const;
  // False only when no row can pass, given the least and greatest value of each column where they are known.
  using Extremes = std::optional<std::pair<Value, Value>>;
  bool may_match(const std::function<Extremes(int column)>& extremes_of) const;
};

}  // namespace corvane
