// Expressions, bound once and then evaluated batch by batch.
//
//   const Expression total = TRY(bind_expression(tree, scope, context));   // price * quantity
//   const ArrayPtr values = TRY(total.evaluate(batch));                    // one for each row of the batch
#pragma once

#include "data/stream/batch_source.h"
#include "query/ast/syntax_tree.h"
#include "storage/on_demand/mmap_scan/scan_predicate.h"

namespace corvane {

class Node;
class SharedExtractions;
using NodePtr = std::shared_ptr<const Node>;

struct ComparedValues;

// Columns are indexes, functions are found and the result type is known before a row is read. Immutable, cheap to copy,
// and safe to evaluate from many threads.
class Expression {
 public:
  Expression() = default;  // only to be assigned to
  explicit Expression(NodePtr root) : root_(std::move(root)) {}

  static Expression column(int index, TypePtr type);
  // Of any value but an array.
  static Expression constant(Value value);
  // The predicate that holds where each of `predicates` does, of which there is at least one, or where any does.
  static Expression all_of(std::vector<Expression> predicates);
  static Expression any_of(std::vector<Expression> predicates);
  // `left = right`; fails for types that can't be compared.
  static Result<Expression> equality(const Expression& left, const Expression& right);

  // A bare NULL has the type Null.
  const TypePtr& type() const;
  // Its index, when the expression is a bare column.
  std::optional<int> as_column() const;
  // Whether both are one column, or copies of one expression. Others may give the same values too.
  bool is_copy_of(const Expression& other) const;
  // Its value, when that is known without a row. Whatever consists of constants has been computed, unless that fails.
  const Value* as_constant() const;
  // Whether it is known without a row to be NULL, of whatever type.
  bool is_null() const;
  // Whether it calls RAND, and so must be evaluated once for each row of the clause that it stands in.
  bool is_random() const;
  // Whether it has a subquery that refers to the row around it.
  bool is_correlated() const;
  // Whether some row may give an error.
  bool can_fail() const;
  // What a predicate joins by AND, or by OR; else the predicate alone.
  std::vector<Expression> conjuncts() const;
  std::vector<Expression> disjuncts() const;
  // A predicate that can't fail and holds at least where this one does: where it fails, it holds for the whole batch.
  Expression as_hint() const;
  // This predicate over rows that have passed `hint`, which `as_hint` gave for it and which may fail. It is tested
  // again only after the hint has failed.
  Expression retested_after(const Expression& hint) const;
  // Whether the value meets `predicate`, which was made for its type.
  Expression meets(ColumnPredicate predicate) const;
  // Nothing unless it is a comparison, of which neither side is a constant.
  std::optional<ComparedValues> as_comparison() const;
  // The sides of such an equality, as `as_keys` gives them.
  std::optional<std::pair<Expression, Expression>> as_equality() const;

  // One value for each row. Text may come dictionary-encoded. Expressions over one batch are evaluated by
  // `evaluate_all`, so that they may share `extractions`.
  Result<ArrayPtr> evaluate(const BatchPtr& batch, SharedExtractions* extractions = nullptr) const;
  // The rows for which a predicate is true.
  Result<Selection> select(const BatchPtr& batch) const;

  bool has_subquery() const;
  // Runs the subqueries that run once, on all cores. Else each thread that needs one before it is there runs it. An
  // error is kept for the first row that reaches it.
  void prepare() const;

  // The indexes that it reads, ascending; those that its subqueries refer to are among them.
  std::vector<int> columns() const;
  // This expression over batches that have column `i` at `new_index[i]`.
  Expression remapped(std::span<const int> new_index) const;
  // Its values as `type`, which `common_type` has given for its own and another.
  Expression widened(const TypePtr& type) const;

  const NodePtr& root() const { return root_; }

 private:
  NodePtr root_;
};

// Of one type, or an integer and a float.
struct ComparedValues {
  Expression left;
  Comparison comparison;
  Expression right;
};

// The values of each expression over `batch`.
Result<arrow::ArrayVector> evaluate_all(std::span<const Expression> expressions, const BatchPtr& batch);
// Calls `compute` for all rows of `batch`: at once, or for fewer at a time where `expressions` are thousands.
Status in_parts(std::span<const Expression> expressions, const BatchPtr& batch,
                FunctionRef<Status(const BatchPtr&)> compute);

// The sides of `left = right` as keys of one type, which are equal and not NULL exactly where the equality is true.
Result<std::pair<Expression, Expression>> as_keys(const Expression& left, const Expression& right);

// As much of `predicate` as possible in tests that a scan understands, the rest as a function. It calls `prepare`, so
// its place is where rows are about to be read.
ScanPredicate to_scan_predicate(const Expression& predicate);

// The rows of `input` for which `predicate` is true. No more than `row_bound` of them will be used.
SourcePtr filter(SourcePtr input, Expression predicate, RowBound row_bound = {});
// One column for each expression.
SourcePtr project(SourcePtr input, std::vector<Expression> expressions, const Names& names);

}  // namespace corvane
