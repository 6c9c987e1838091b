#include "query/executor/bind/calls.h"

#include "query/tree_calls.h"
#include "query/tree_walk.h"

namespace corvane {
namespace {

// The calls, each once however often and in whatever spelling it is written. Their columns begin at `first_column`.
Result<std::vector<AggregateCall>> bind_aggregates(std::span<const SqlExpr> trees, int first_column, const Scope& scope,
                                                   QueryContext& context, std::vector<Computed>& computed) {
  std::vector<AggregateCall> calls;
  std::vector<const SqlExpr*> distinct;
  for (const SqlExpr& tree : trees) {
    const auto number = std::ranges::find_if(distinct, [&](const SqlExpr* known) { return scope.same(*known, tree); }) -
                        distinct.begin();
    if (number == std::ssize(distinct)) {
      const expr::Function& call = *tree.get_if<expr::Function>();
      Expressions arguments;
      for (const SqlExpr& argument : call.args) arguments.push_back(TRY(bind_expression(argument, scope, context)));
      calls.push_back(TRY(aggregate_call(call.name, std::move(arguments))));
      distinct.push_back(&tree);
    }
    computed.push_back({tree, calls[number].type, first_column + static_cast<int>(number)});
  }
  return calls;
}

Result<Window> bind_window(const expr::Window& written, const Scope& scope, BindTree bind) {
  Window window;
  for (const std::string& key : written.partition_by) window.partition_by.push_back(TRY(bind(expr::Column{key})));
  for (const OrderByClause& key : written.order_by) {
    Expression value = TRY(bind(key_tree(key, scope)));
    window.order_by.push_back({std::move(value), key.descending, key.nulls_first});
  }
  return window;
}

}  // namespace

SqlExpr key_tree(const OrderByClause& key, const Scope& scope) {
  if (key.expr) return *key.expr;
  if (scope.find(key.column)) return expr::Column{key.column};
  return aggregate_call_named(key.column).value_or(expr::Column{key.column});
}

void FoundCalls::search(const SqlExpr& tree) {
  if (const auto* call = tree.get_if<expr::Function>()) {
    const CallKind kind = kind_of_call(call->name);
    if (kind != CallKind::Scalar) return (kind == CallKind::Aggregate ? aggregates : concatenations).push_back(tree);
  } else if (const auto* window = tree.get_if<expr::Window>()) {
    windows.push_back(tree);
    for (const OrderByClause& key : window->order_by) {
      if (!key.expr) search(key_tree(key, scope_));
    }
  }
  for_each_child(tree, [&](const SqlExpr& operand) { search(operand); });
}

Status add_groups(Stage& stage, std::span<const SqlExpr> keys, const SelectStatement& select,
                  std::span<const SqlExpr> calls, const Scope& scope, QueryContext& context) {
  Aggregation aggregation;
  int column = stage.rows->width();
  for (const SqlExpr& tree : keys) {
    const Expression& key = aggregation.keys.emplace_back(TRY(bind_expression(tree, scope, context)));
    if (!key.as_column() && !key.as_constant()) stage.computed.push_back({tree, key.type(), column});
    ++column;
  }
  aggregation.calls = TRY(bind_aggregates(calls, column, scope, context, stage.computed));
  if (select.grouping_sets) {
    for (const std::vector<uint64_t>& set : *select.grouping_sets) {
      if (std::ranges::any_of(set, [&](uint64_t key) { return key >= keys.size(); })) {
        return invalid_input("A grouping set names a key that GROUP BY lacks");
      }
      aggregation.sets.emplace_back(set.begin(), set.end());
    }
  }
  stage.rows = grouped(std::move(stage.rows), std::move(aggregation), context);
  return {};
}

Status add_totals(Stage& stage, std::span<const SqlExpr> calls, const Scope& scope, QueryContext& context) {
  std::vector<AggregateCall> totals = TRY(bind_aggregates(calls, stage.rows->width(), scope, context, stage.computed));
  stage.rows = with_totals(std::move(stage.rows), std::move(totals), context);
  return {};
}

Status add_windows(Stage& stage, std::span<const SqlExpr> calls, const Scope& scope, BindTree bind,
                   QueryContext& context) {
  std::vector<bool> done(calls.size());
  for (size_t first = 0; first < calls.size(); ++first) {
    if (done[first]) continue;
    const expr::Window& shared = *calls[first].get_if<expr::Window>();
    Window window = TRY(bind_window(shared, scope, bind));
    for (size_t i = first; i < calls.size(); ++i) {
      const expr::Window& call = *calls[i].get_if<expr::Window>();
      if (call.partition_by != shared.partition_by || call.order_by != shared.order_by) continue;
      done[i] = true;
      Expressions arguments;
      for (const SqlExpr& argument : call.args) arguments.push_back(TRY(bind(argument)));
      const int column = stage.rows->width() + static_cast<int>(window.calls.size());
      window.calls.push_back(TRY(window_call(call.name, std::move(arguments), call.frame, !call.order_by.empty())));
      stage.computed.push_back({calls[i], window.calls.back().type, column});
    }
    stage.rows = with_window(std::move(stage.rows), std::move(window), context);
  }
  return {};
}

}  // namespace corvane
