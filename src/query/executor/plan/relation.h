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

#include "base/once.h"
#include "query/executor/operators/order.h"
#include "storage/on_demand/mmap_scan/scan.h"
#include "storage/table/table_backend.h"

namespace corvane {

using Columns = std::vector<int>;
using Expressions = std::vector<Expression>;

// A promise to use, of the rows that agree in a column, only the first `most` by `order`. Others may be left out. Without
// `most` all of them have to come, but it saves memory if they come one after another.
struct FirstRows {
  int column;
  std::vector<SortKey> order;
  RowBound most;
  bool keeps_order = false;  // those that come have to stand as they would among all
};

struct RowRequest {
  Columns columns;               // each once, in the order wanted
  Expressions conditions;        // all of them hold for every row that comes
  RowBound row_bound;            // a promise to use no more rows than these
  std::shared_ptr<TopRows> top;  // of a column that `Relation::knows_top_of`; null if all rows are wanted
  bool any_order = false;        // the rows may come in any order that does not depend on the threads
  std::shared_ptr<const FirstRows> first;
  std::shared_ptr<SkippedRows> skipped;  // as in `ScanRequest`
  bool only_extremes = false;            // as in `ScanRequest`
  ScanPredicate wanted;                  // rows for which it does not hold may be left out
  bool shows_order = false;  // their order only shows in that of the answer: to keep it is not worth much memory
  // Duplicates do no harm: a step that removes them need not do so. It holds for the columns as they are. What is
  // computed from them may tell 0.0 from -0.0, of which only the first is there without duplicates.
  bool may_repeat = false;
};

class JoinInputs;

struct RowEstimate {
  RowEstimate(double rows) : rows(rows), most_handled(rows), most_read(rows) {}

  double rows;
  double most_handled;  // by any step on the way to them: a few groups may come from many rows
  double most_read;     // of any table
};

struct OuterJoin;

// Immutable: it may be opened any number of times, from any thread.
class Relation : public std::enable_shared_from_this<Relation> {
 public:
  explicit Relation(int width) : width_(width) {}
  virtual ~Relation() = default;

  int width() const { return width_; }
  virtual TypePtr type(int column) const = 0;

  // The names in the source's schema mean nothing. The source does not need the relation to live on.
  virtual Result<SourcePtr> open(RowRequest request) const = 0;

  // The table of which each row here is one, if the first columns are the table's, unchanged. So `_id` is column 0, and
  // a condition on it finds the same rows again. Null for any other relation.
  virtual const TableSnapshot* table() const { return nullptr; }

  // Whether it saves work to know that only the first rows by `column` are wanted.
  virtual bool knows_top_of(int column) const;

  // For the planner of joins: they read at most a sample. Where nothing is known they are a guess.
  // Of the rows that meet `conditions`, of which none is correlated. That of all rows is made once and kept: each step
  // above asks for it several times, and so would each step above that.
  RowEstimate estimate(const Expressions& conditions) const;
  double estimate_rows(const Expressions& conditions) const { return estimate(conditions).rows; }
  // About how many combinations of values the columns have.
  virtual double distinct_values(const Columns& columns) const;
  // Whether nearly every row has a value of its own in `column`. False where no table tells.
  bool is_nearly_unique(int column) const;
  // Whether no two rows agree in all of these columns, as groups never do in their keys.
  virtual bool are_distinct_by(const Columns&) const { return false; }
  // Whether every plan gives the same rows with these columns, in some order: neither ties, nor rounding, nor chance
  // decide about them.
  virtual bool has_one_content(const Columns&) const { return false; }

  // Adds the inputs and conditions of an inner join to those of the join around it, and says whether it is one. Its
  // columns are there from `first_column` on.
  virtual bool add_to(JoinInputs& join, int first_column) const;
  // What an outer join comes to below `conditions`. Nothing for any other relation.
  virtual std::optional<OuterJoin> as_outer_join(const Expressions& conditions) const;

 private:
  virtual RowEstimate make_estimate(const Expressions& conditions) const = 0;

  int width_;
  Once<RowEstimate> estimate_of_all_;
};

using RelationPtr = std::shared_ptr<const Relation>;

// A LEFT, RIGHT or FULL join. Conditions number the columns of the right side after those of the left.
struct OuterJoin {
  JoinType type;
  RelationPtr left, right;  // with the conditions that can be tested there
  Expressions on;           // none of which may fail
  Expressions above;        // tested on the joined rows
  double rows;              // about so many have a partner
};

// Estimate after `conditions` tests of unknown selectivity.
RowEstimate guess_rows(RowEstimate rows, size_t conditions);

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

// Adds the columns that `expressions` read, and says whether these alone decide about their values.
bool add_read_columns(const Expressions& expressions, Columns& columns);

Expression column_of(const BatchSource& source, int position);

std::vector<TypePtr> types_of(const Relation& relation);

// The columns at `positions` of each batch, which may repeat.
SourcePtr pick(SourcePtr input, const Columns& positions);
// The columns at `positions`, under the names of `schema`.
SourcePtr pick(SourcePtr input, Columns positions, SchemaPtr schema);

// The schema of a source of these columns of `relation`.
SchemaPtr schema_of(const Columns& columns, const Relation& relation);

// For a step that can do nothing with conditions: `open` gives all its rows, and they are tested afterwards.
using OpenRows = FunctionRef<Result<SourcePtr>(const Columns&, RowBound)>;
Result<SourcePtr> open_and_filter(int width, RowRequest request, OpenRows open);

// Takes from `conditions` those that a step can leave to its input: those that read only columns which it passes on.
// One that may fail never overtakes another, which may be what keeps it from failing.
Expressions take_conditions(Expressions& conditions, FunctionRef<bool(int column)> passes_on);
// For a step that passes on all the columns of `input`.
Expressions take_conditions(Expressions& conditions, const Relation& input);

// Whatever can be scanned as a table is. Nobody knows how many rows a file has.
using Scanner = std::function<Result<SourcePtr>(ScanRequest)>;
RelationPtr scanned(SchemaPtr schema, Scanner scanner, double guessed_rows = 100'000);
// The rows of `snapshot`. What ANALYZE has found out about `table` serves the estimates. `context` is as in
// `ScanRequest`.
RelationPtr scanned(SnapshotPtr snapshot, TablePtr table = nullptr, const QueryContext* context = nullptr);

// Rows in memory. What they have been charged stays so while a relation or a source of them lives.
struct CollectedRows {
  SchemaPtr schema;
  Batches batches;
  MemoryReservation reservation;
  std::optional<int> unique_column = {};  // that has no value twice, if one is known
};
using RowsPtr = std::shared_ptr<const CollectedRows>;

RowsPtr collected_rows(SchemaPtr schema, Batches batches, MemoryReservation reservation);
Result<RowsPtr> collect_charged(BatchSource& source, QueryContext& context, RowBound row_bound = {});
// As the other `collect_few`; null where that gives nothing.
Result<RowsPtr> collect_few(SourcePtr source, double most, QueryContext& context);
SourcePtr source_of(const RowsPtr& rows);
RelationPtr in_memory(RowsPtr rows);

RelationPtr filtered(RelationPtr input, Expressions conditions);
// `input` with a further column for each expression.
RelationPtr extended(RelationPtr input, Expressions expressions);

}  // namespace corvane
