// The rows that a caller asks for without writing a statement: by their ids, or by a condition.
#pragma once

#include "python/errors.h"
#include "query/ast/syntax_tree.h"
#include "query/executor/context/query_output.h"
#include "storage/on_demand/snapshot/snapshot.h"

namespace corvane {

// An integer, or whatever has a float value. Found by `Signature` through its type.
struct Number;
void read(nb::handle object, Number& out);

// Positions in a table's `arrow_schema`.
using ColumnList = std::vector<int>;

ColumnList all_columns(const TableSnapshot& table);
// `nullopt` when the table lacks one of them.
std::optional<ColumnList> columns_named(const TableSnapshot& table, std::span<const std::string> names);

// Ids as Python gives them. A negative one becomes one that no row has.
RowIds row_ids(std::span<const int64_t> ids);
// Ascending and each once, without the negative ones.
RowIds distinct_row_ids(std::span<const int64_t> ids);

// The live rows among `ids`, in their order.
Result<QueryOutput> rows_by_id(const TableSnapshot& table, std::span<const RowId> ids, const ColumnList& columns);

// One row. Arrays would cost several times as much as its cells do.
class Row {
 public:
  // `nullopt` when there is no such live row.
  static Result<std::optional<Row>> read(SnapshotPtr table, int64_t id, ColumnList columns);

  // {name: value}
  nb::dict to_dict() const;

 private:
  SnapshotPtr table_;
  ColumnList columns_;
  std::vector<Value> cells_;
};

// `SELECT * FROM table WHERE condition` and `DELETE FROM table WHERE condition`. The condition cannot bring a second
// statement with it or name another table to work on; ORDER BY and LIMIT may follow that of a SELECT.
Result<SqlStatement> select_where(const std::string& table, std::optional<std::string_view> condition,
                                  std::optional<uint64_t> limit);
Result<SqlStatement> delete_where(const std::string& table, std::string_view condition);

}  // namespace corvane
