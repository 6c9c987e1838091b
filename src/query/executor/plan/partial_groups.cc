#include "query/executor/plan/partial_groups.h"

#include "query/executor/expressions/choice.h"
#include "query/executor/plan/inner_join.h"
#include "query/executor/plan/relation_steps.h"
#include "query/planner/rewrites.h"

namespace corvane {
namespace {

using Input = JoinInputs::Input;

constexpr double kLeastRows = 100'000;
constexpr double kLeastRowsOfGroup = 4;

bool is_within(const Input& input, int column) {
  return column >= input.first_column && column < input.first_column + input.relation->width();
}

// Integers are added up in one go, because a partial sum may overflow where the total does not.
bool can_be_merged(const AggregateCall& call) {
  return call.kind == AggregateKind::Count || call.kind == AggregateKind::Min || call.kind == AggregateKind::Max ||
         (call.kind == AggregateKind::Sum && call.type->id() == arrow::Type::DOUBLE);
}

// The input that all calls read; without such a column the largest one. Null where they read several.
const Input* input_to_group(const std::vector<Input>& inputs, const std::vector<AggregateCall>& calls) {
  const Input* chosen = nullptr;
  for (const AggregateCall& call : calls) {
    for (const Expression& argument : call.arguments) {
      for (const int column : argument.columns()) {
        const auto owner = std::ranges::find_if(inputs, [&](const Input& input) { return is_within(input, column); });
        if (chosen && chosen != &*owner) return nullptr;
        chosen = &*owner;
      }
    }
  }
  if (chosen) return chosen;
  return &*std::ranges::max_element(inputs, {}, [](const Input& input) { return input.relation->estimate_rows({}); });
}

}  // namespace

SourcePtr aggregate_below_join(const RelationPtr& input, const Expressions& conditions, const Aggregation& aggregation,
                               QueryContext& context) {
  if (!rewrites_enabled() || !aggregation.sets.empty() || aggregation.calls.empty() ||
      !std::ranges::all_of(aggregation.calls, can_be_merged)) {
    return nullptr;
  }
  JoinInputs join(input->width());
  join.add(input, 0, conditions);
  std::vector<Input>& inputs = join.inputs();
  if (inputs.size() < 2) return nullptr;
  std::ranges::sort(inputs, {}, &Input::first_column);
  const Input* const grouped_input = input_to_group(inputs, aggregation.calls);
  if (!grouped_input) return nullptr;
  const int first = grouped_input->first_column, width = grouped_input->relation->width();

  // What the rest of the query reads of the input are its keys.
  Expressions own, others;
  std::set<int> key_columns;
  const auto add_keys = [&](const Expression& expression) {
    for (const int column : expression.columns()) {
      if (is_within(*grouped_input, column)) key_columns.insert(column - first);
    }
  };
  for (const Expression& condition : join.conditions()) {
    if (condition.can_fail() || condition.is_random() || condition.has_subquery()) return nullptr;
    const Columns read = condition.columns();
    const bool is_own =
        !read.empty() && std::ranges::all_of(read, [&](int column) { return is_within(*grouped_input, column); });
    (is_own ? own : others).push_back(condition);
    if (!is_own) add_keys(condition);
  }
  std::ranges::for_each(aggregation.keys, add_keys);
  if (key_columns.empty()) return nullptr;

  Columns in_input(input->width(), -1);
  for (int column = 0; column < width; ++column) in_input[first + column] = column;
  for (Expression& condition : own) condition = condition.remapped(in_input);
  const double rows = grouped_input->relation->estimate_rows(own);
  double groups = 1;
  Aggregation partial;
  for (const int column : key_columns) {
    groups *= std::max(grouped_input->relation->distinct_values(column), 1.0);
    partial.keys.push_back(Expression::column(column, grouped_input->relation->type(column)));
  }
  if (rows < kLeastRows || groups * kLeastRowsOfGroup > rows) return nullptr;
  for (AggregateCall call : aggregation.calls) {
    for (Expression& argument : call.arguments) argument = argument.remapped(in_input);
    partial.calls.push_back(std::move(call));
  }
  const int first_partial = width + static_cast<int>(partial.keys.size());
  const RelationPtr partial_groups =
      grouped(filtered(grouped_input->relation, std::move(own)), std::move(partial), context);

  // The groups stand behind the other inputs.
  Columns moved(input->width(), -1);
  int next_column = 0;
  const auto place = [&](const Input& placed) {
    const int begin = next_column;
    for (int column = 0; column < placed.relation->width(); ++column) {
      if (placed.first_column + column < input->width()) moved[placed.first_column + column] = next_column + column;
    }
    next_column += placed.relation->width();
    return begin;
  };
  std::vector<Input> placed;
  for (const Input& other : inputs) {
    if (&other != grouped_input) placed.push_back({other.relation, place(other)});
  }
  const int first_of_groups = next_column;
  for (int column = 0; column < width; ++column) moved[first + column] = first_of_groups + column;
  placed.push_back({partial_groups, first_of_groups});
  JoinInputs with_groups(first_of_groups + partial_groups->width());
  with_groups.inputs() = std::move(placed);
  for (Expression& condition : others) condition = condition.remapped(moved);
  with_groups.add_conditions(others, 0);

  InputColumns needed(with_groups.width());
  Aggregation merging;
  for (const Expression& key : aggregation.keys) merging.keys.push_back(needed.add(key.remapped(moved)));
  for (size_t i = 0; i < aggregation.calls.size(); ++i) {
    const AggregateCall& call = aggregation.calls[i];
    const int position = needed.add(first_of_groups + first_partial + static_cast<int>(i));
    const bool is_extreme = call.kind == AggregateKind::Min || call.kind == AggregateKind::Max;
    merging.calls.push_back(
        {is_extreme ? call.kind : AggregateKind::Sum, {Expression::column(position, call.type)}, call.type});
  }
  arrow::FieldVector fields;
  for (const int column : needed.columns()) {
    const auto owner = std::ranges::find_if(with_groups.inputs(),
                                            [&](const Input& placed_input) { return is_within(placed_input, column); });
    fields.push_back(arrow::field("", owner->relation->type(column - owner->first_column)));
  }
  SourcePtr pairs = deferred(arrow::schema(std::move(fields)),
                             [with_groups = std::move(with_groups), columns = needed.columns(), &context]() mutable {
                               return open_inner_join(std::move(with_groups), columns, context);
                             });
  SourcePtr merged = aggregate(std::move(pairs), std::move(merging), context);
  if (!aggregation.keys.empty()) return merged;

  // Without a pair the sum of all counts is NULL.
  Expressions totals;
  for (size_t i = 0; i < aggregation.calls.size(); ++i) {
    Expression total = Expression::column(static_cast<int>(i), aggregation.calls[i].type);
    if (aggregation.calls[i].kind == AggregateKind::Count) {
      const Result<NodePtr> or_zero = choice("COUNT", {{nullptr, total.root()}, {nullptr, constant(Value::int64(0))}});
      if (or_zero) total = Expression(*or_zero);
    }
    totals.push_back(std::move(total));
  }
  const size_t count = totals.size();
  return project(std::move(merged), std::move(totals), Names(count));
}

}  // namespace corvane
