// The calls that need many rows: aggregates and windows. They are computed by a step of their own, and the expressions
// around them then read that step's columns.
#pragma once

#include "query/executor/bind/scope.h"
#include "query/executor/plan/relation_steps.h"

namespace corvane {

// The rows of a SELECT at one point of its way, and the names and calls that can be read there.
struct Stage {
  RelationPtr rows;
  Scope scope;
  std::optional<Expression> outer_number;  // as in `BoundFrom`: no step mixes the rows of two numbers
  bool has_groups = false;
};

// An ORDER BY key as an expression. `COUNT(*)` is a column of that name only where the SELECT has no groups, which is
// how a table that keeps the counts of a grouping is put in order.
SqlExpr key_tree(const OrderByClause& key, const Stage& stage);

// The calls in some expressions, outside of subqueries and of each other's arguments. Aggregates in a window count.
struct FoundCalls {
  void search(const SqlExpr& tree);

  std::vector<SqlExpr> aggregates;
  std::vector<SqlExpr> concatenations;
  std::vector<SqlExpr> windows;
};

struct GroupKey {
  SqlExpr tree;
  OptionalName alias = std::nullopt;  // by which GROUP BY names an item of the select list
};

// Each of these puts a step on top of `stage`, and offers what it computes in the scope.
Status add_groups(Stage& stage, std::span<const GroupKey> keys, const SelectStatement& select,
                  std::span<const SqlExpr> calls, std::atomic<uint64_t>& batch_count, QueryContext& context);
Status add_totals(Stage& stage, std::span<const SqlExpr> calls, QueryContext& context);

// Keys and arguments are bound by `bind`.
using BindTree = FunctionRef<Result<Expression>(const SqlExpr&)>;
Status add_windows(Stage& stage, std::span<const SqlExpr> calls, BindTree bind, QueryContext& context);

}  // namespace corvane
