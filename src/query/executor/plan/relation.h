// What binding makes of a query: a tree of steps that knows no names, and that reads nothing until it is opened.
//
// The columns of a relation are numbered. A step keeps the numbers of its input and puts what it computes behind them,
// so one `Scope` serves a SELECT from its FROM to its select list. Most columns never come into being: whoever opens a
// relation says which ones are wanted, and each step asks its input for just what that takes. Conditions and the row
// bound travel down the same way, as far as they leave the answer alone: through views and subqueries into the scans.
//
//   SELECT b FROM t WHERE a > 1     filtered(scanned(t), {a > 1})->open({.columns = {b}})
//                                   scans t with the condition, and reads no column but a and b
#pragma once

#include "query/executor/expressions/expression.h"
#include "storage/on_demand/mmap_scan/scan.h"

namespace corvane {

using Columns = std::vector<int>;
using Expressions = std::vector<Expression>;

struct RowRequest {
  Columns columns;         // each once, in the order wanted
  Expressions conditions;  // all of them hold for every row that comes
  RowBound row_bound;      // a promise to use no more rows than these
};

// Immutable: it may be opened any number of times, from any thread.
class Relation {
 public:
  explicit Relation(int width) : width_(width) {}
  virtual ~Relation() = default;

  int width() const { return width_; }

  // The names in the source's schema mean nothing. The source does not need the relation to live on.
  virtual Result<SourcePtr> open(RowRequest request) const = 0;

 private:
  int width_;
};

using RelationPtr = std::shared_ptr<const Relation>;

// The columns that a step asks of its input, and where each then stands in the batches.
class InputColumns {
 public:
  explicit InputColumns(int width) : positions_(width, -1) {}

  const Columns& columns() const { return columns_; }
  bool has(int column) const { return column < std::ssize(positions_) && positions_[column] >= 0; }

  int add(int column);
  Columns add(const Columns& columns);
  // Adds what `expression` reads, and gives it over those batches.
  Expression add(const Expression& expression);

 private:
  Columns columns_;
  std::vector<int> positions_;
};

Expression column_of(const BatchSource& source, int position);

// The columns at `positions` of each batch, which may repeat.
SourcePtr pick(SourcePtr input, const Columns& positions);
// The columns at `positions`, under the names of `schema`.
SourcePtr pick(SourcePtr input, Columns positions, SchemaPtr schema);

// For a step that can do nothing with conditions: `open` gives all its rows, and they are tested afterwards.
using OpenRows = FunctionRef<Result<SourcePtr>(const Columns&, RowBound)>;
Result<SourcePtr> open_and_filter(int width, RowRequest request, OpenRows open);

// Takes the conditions from the front of `conditions` that a step can leave to its input: those that read only columns
// which it passes on. None overtakes another, since the first may be what keeps the second from failing.
Expressions take_leading_conditions(Expressions& conditions, FunctionRef<bool(int column)> passes_on);
// For a step that passes on all the columns of `input`.
Expressions take_leading_conditions(Expressions& conditions, const Relation& input);

// Whatever can be scanned as a table is: a snapshot, a file.
using Scanner = std::function<Result<SourcePtr>(ScanRequest)>;
RelationPtr scanned(int width, Scanner scanner);

// Rows in memory. What they have been charged stays so while a relation or a source of them lives.
struct CollectedRows {
  SchemaPtr schema;
  Batches batches;
  MemoryReservation reservation;
};
using RowsPtr = std::shared_ptr<const CollectedRows>;

RowsPtr collected_rows(SchemaPtr schema, Batches batches, MemoryReservation reservation);
Result<RowsPtr> collect_charged(BatchSource& source, QueryContext& context, RowBound row_bound = {});
SourcePtr source_of(const RowsPtr& rows);
RelationPtr in_memory(RowsPtr rows);

RelationPtr filtered(RelationPtr input, Expressions conditions);
// `input` with a further column for each expression.
RelationPtr extended(RelationPtr input, Expressions expressions);

}  // namespace corvane
