// Expressions, bound once and then evaluated batch by batch.
#pragma once

#include "data/batch_source.h"
#include "query/executor/scope.h"
#include "storage/on_demand/row_filter.h"

namespace corvane {

// Columns are indexes, functions are found and the result type is known before a row is read. Immutable, cheap to copy,
// and safe to evaluate from many threads.
class Expression {
 public:
  static Expression column(int index, TypePtr type);
  static Expression constant(Value value);

  const TypePtr& type() const;
  // Its index, when the expression is a bare column.
  std::optional<int> as_column() const;

  // One value for each row.
  Result<ArrayPtr> evaluate(const BatchPtr& batch) const;
  // The rows for which a predicate is true.
  Result<Selection> select(const BatchPtr& batch) const;

  // The indexes that it reads, ascending.
  std::vector<int> columns() const;
  // The same expression over batches that have column `i` at `new_index[i]`.
  Expression remapped(std::span<const int> new_index) const;
};

// Wrong names, types and numbers of arguments fail here. The expression must not outlive `context`.
Result<Expression> bind_expression(const SqlExpr& tree, const Scope& scope, QueryContext& context);
Result<Expression> bind_predicate(const SqlExpr& tree, const Scope& scope, QueryContext& context);

// As much of `predicate` as possible in tests that a scan understands, the rest as a function.
RowFilter to_row_filter(const Expression& predicate);

// The rows of `input` for which `predicate` is true.
SourcePtr filter(SourcePtr input, Expression predicate);
// One column for each expression.
SourcePtr project(SourcePtr input, std::vector<Expression> expressions, const Names& names);

}  // namespace corvane
