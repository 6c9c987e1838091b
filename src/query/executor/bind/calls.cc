#include "query/executor/bind/calls.h"

#include "base/numbers.h"
#include "query/ast/tree_calls.h"
#include "query/ast/tree_walk.h"
#include "query/executor/bind/bind_expression.h"
#include "query/executor/functions/functions.h"
#include "query/executor/plan/empty_groups.h"

namespace corvane {
namespace {

// The calls, each once however often and in whatever spelling it is written.
struct BoundAggregates {
  std::vector<const SqlExpr*> trees;
  std::vector<AggregateCall> calls;
};

// Nothing where there is no column at all, as in COUNT(*).
std::optional<bool> reads_only_outer_columns(const SqlExpr& tree, const Scope& scope) {
  std::optional<bool> only_outer;
  if (const std::string* name = column_named_by(tree)) only_outer = !scope.find(*name) && scope.find_outer(*name);
  for_each_child(tree, [&](const SqlExpr& child) {
    const std::optional<bool> below = reads_only_outer_columns(child, scope);
    if (below) only_outer = *below && only_outer.value_or(true);
  });
  return only_outer;
}

Result<BoundAggregates> bind_aggregates(std::span<const SqlExpr> written, const Scope& scope, QueryContext& context) {
  BoundAggregates bound;
  std::vector<std::pair<const SqlExpr*, Expression>> known;  // so that calls with the same arguments share them
  const auto bind = [&](const SqlExpr& tree) -> Result<Expression> {
    for (const auto& [other, expression] : known) {
      if (scope.same(*other, tree)) return expression;
    }
    const Expression expression = TRY(bind_expression(tree, scope, context));
    if (!expression.is_random()) known.emplace_back(&tree, expression);
    return expression;
  };
  for (const SqlExpr& tree : written) {
    if (std::ranges::any_of(bound.trees, [&](const SqlExpr* known) { return scope.same(*known, tree); })) continue;
    const expr::Function& call = *tree.get_if<expr::Function>();
    if (reads_only_outer_columns(tree, scope).value_or(false)) {
      return unsupported("An aggregate over nothing but columns of the outer query belongs there: write it outside");
    }
    Expressions arguments;
    for (const SqlExpr& argument : call.args) arguments.push_back(TRY(bind(argument)));
    bound.calls.push_back(TRY(aggregate_call(call.name, std::move(arguments))));
    bound.trees.push_back(&tree);
  }
  return bound;
}

void offer(Scope& scope, const BoundAggregates& bound, int column) {
  for (size_t i = 0; i < bound.calls.size(); ++i) scope.offer(*bound.trees[i], bound.calls[i].type, column++);
}

Result<Window> bind_window(const expr::Window& written, const Stage& stage, BindTree bind) {
  Window window;
  for (const std::string& key : written.partition_by) window.partition_by.push_back(TRY(bind(expr::Column{key})));
  for (const OrderByClause& key : written.order_by) {
    if (!key.expr && parse_unsigned(key.column)) continue;  // a number sorts nothing here
    Expression value = TRY(bind(key_tree(key, stage)));
    window.order_by.push_back({std::move(value), key.descending, key.nulls_first});
  }
  return window;
}

}  // namespace

SqlExpr key_tree(const OrderByClause& key, const Stage& stage) {
  if (key.expr) return *key.expr;
  if (!stage.has_groups && stage.scope.find(key.column)) return expr::Column{key.column};
  return aggregate_call_named(key.column).value_or(expr::Column{key.column});
}

void FoundCalls::search(const SqlExpr& tree) {
  if (const auto* call = tree.get_if<expr::Function>()) {
    const CallKind kind = kind_of_call(call->name);
    if (kind != CallKind::Scalar) return (kind == CallKind::Aggregate ? aggregates : concatenations).push_back(tree);
  } else if (tree.is<expr::Window>()) {
    windows.push_back(tree);
  }
  for_each_child(tree, [&](const SqlExpr& operand) { search(operand); });
}

Status add_groups(Stage& stage, std::span<const GroupKey> keys, const SelectStatement& select,
                  std::span<const SqlExpr> calls, std::atomic<uint64_t>& batch_count, QueryContext& context) {
  Aggregation aggregation{.batch_count = &batch_count};
  std::vector<const SqlExpr*> unique;
  std::vector<size_t> places;  // of each key in `unique`: a grouping set may hold any of its mentions
  for (const auto& [key, alias] : keys) {
    const auto known =
        std::ranges::find_if(unique, [&](const SqlExpr* other) { return stage.scope.same(*other, key); });
    places.push_back(known - unique.begin());
    if (known != unique.end()) continue;
    unique.push_back(&key);
    aggregation.keys.push_back(TRY(bind_expression(key, stage.scope, context)));
  }
  // Inside an aggregate, an alias stands for the value of each row, outside for that of the group.
  for (size_t key = 0; key < keys.size(); ++key) {
    const Expression& value = aggregation.keys[places[key]];
    if (keys[key].alias && !value.is_random()) stage.scope.add_alias(*keys[key].alias, value.root());
  }
  const BoundAggregates bound = TRY(bind_aggregates(calls, stage.scope, context));
  aggregation.calls = bound.calls;
  int column = stage.rows->width();
  for (size_t key = 0; key < keys.size(); ++key) {
    if (!keys[key].alias) continue;
    const TypePtr type = logical_type(aggregation.keys[places[key]].type());
    stage.scope.add_alias(*keys[key].alias, Expression::column(column + places[key], type).root());
  }
  for (size_t i = 0; i < unique.size(); ++i, ++column) {
    const Expression& key = aggregation.keys[i];
    // A constant is offered only where a grouping set may leave it out.
    if (!key.as_column() && (!key.as_constant() || select.grouping_sets))
      stage.scope.offer(*unique[i], key.type(), column);
  }
  if (stage.outer_number) {
    if (select.grouping_sets) return unsupported("Grouping sets answer for one outer row");
    aggregation.keys.push_back(*stage.outer_number);
    ++column;
  }
  offer(stage.scope, bound, column);
  if (select.grouping_sets) {
    for (const std::vector<uint64_t>& set : *select.grouping_sets) {
      std::vector<size_t>& members = aggregation.sets.emplace_back();
      for (const uint64_t key : set) {
        if (key >= places.size()) return invalid_input("A grouping set names a key that GROUP BY lacks");
        if (std::ranges::count(members, places[key]) == 0) members.push_back(places[key]);
      }
    }
  }
  stage.rows = grouped(std::move(stage.rows), std::move(aggregation), context);
  if (stage.outer_number && keys.empty()) {
    const RelationPtr outer = in_memory(stage.scope.outer()->all_rows());
    stage.rows = TRY(with_empty_groups(std::move(stage.rows), outer, bound.calls, context));
  }
  return {};
}

Status add_totals(Stage& stage, std::span<const SqlExpr> calls, QueryContext& context) {
  if (stage.outer_number) return unsupported("Totals answer for one outer row");
  BoundAggregates bound = TRY(bind_aggregates(calls, stage.scope, context));
  offer(stage.scope, bound, stage.rows->width());
  stage.rows = with_totals(std::move(stage.rows), std::move(bound.calls), context);
  return {};
}

Status add_windows(Stage& stage, std::span<const SqlExpr> calls, BindTree bind, QueryContext& context) {
  std::vector<bool> done(calls.size());
  for (size_t first = 0; first < calls.size(); ++first) {
    if (done[first]) continue;
    const expr::Window& shared = *calls[first].get_if<expr::Window>();
    Window window = TRY(bind_window(shared, stage, bind));
    if (stage.outer_number) window.partition_by.push_back(*stage.outer_number);
    for (size_t i = first; i < calls.size(); ++i) {
      const expr::Window& call = *calls[i].get_if<expr::Window>();
      if (call.partition_by != shared.partition_by || call.order_by != shared.order_by) continue;
      done[i] = true;
      Expressions arguments;
      for (const SqlExpr& argument : call.args) arguments.push_back(TRY(bind(argument)));
      const int column = stage.rows->width() + static_cast<int>(window.calls.size());
      window.calls.push_back(TRY(window_call(call.name, std::move(arguments), call.frame, !call.order_by.empty())));
      stage.scope.offer(calls[i], window.calls.back().type, column);
    }
    stage.rows = with_window(std::move(stage.rows), std::move(window), context);
  }
  return {};
}

}  // namespace corvane
