// The calls that need many rows: aggregates and windows. They are computed by a step of their own, and the expressions
// around them then read that step's columns.
#pragma once

#include "query/executor/relation_steps.h"

namespace corvane {

// An ORDER BY key as an expression. A column of that very name comes before an aggregate that is written so.
SqlExpr key_tree(const OrderByClause& key, const Scope& scope);

// The calls in some expressions, outside of subqueries and of each other's arguments. Aggregates in a window count.
class FoundCalls {
 public:
  explicit FoundCalls(const Scope& scope) : scope_(scope) {}

  void search(const SqlExpr& tree);

  std::vector<SqlExpr> aggregates;
  std::vector<SqlExpr> concatenations;
  std::vector<SqlExpr> windows;

 private:
  const Scope& scope_;
};

// A tree that has been computed, and the column that holds it.
struct Computed {
  SqlExpr tree;
  TypePtr type;
  int column;
};

// The rows of a SELECT at one point of its way, and what they have to offer.
struct Stage {
  RelationPtr rows;
  std::vector<Computed> computed;
};

// Each of these puts a step on top of `stage`. Keys and arguments are bound in `scope`.
Status add_groups(Stage& stage, std::span<const SqlExpr> keys, const SelectStatement& select,
                  std::span<const SqlExpr> calls, const Scope& scope, QueryContext& context);
Status add_totals(Stage& stage, std::span<const SqlExpr> calls, const Scope& scope, QueryContext& context);

using BindTree = FunctionRef<Result<Expression>(const SqlExpr&)>;
Status add_windows(Stage& stage, std::span<const SqlExpr> calls, const Scope& scope, BindTree bind,
                   QueryContext& context);

}  // namespace corvane
