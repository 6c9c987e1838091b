#include "query/executor/plan/partial_groups.h"

#include <numeric>
#include <set>

#include "query/executor/aggregation/accumulator.h"
#include "query/executor/plan/inner_join.h"
#include "query/executor/plan/relation_steps.h"
#include "query/planner/rewrites.h"

namespace corvane {
namespace {

using Input = JoinInputs::Input;

constexpr double kLeastRows = 100'000;
constexpr double kClearGain = 1.5;

// What it costs to group a row, where a pair that a join makes costs 1: by measurement about 0.5 with 1,000 groups, and
// 4.5 with 100,000.
double cost_of_grouping(double groups) { return std::sqrt(groups / 5000); }

// Whether `pairs` of a join are more work than grouping the rows that come into it, and joining the groups.
bool is_worth_grouping(double rows, double groups, double pairs) {
  const double cost = std::min(rows, pairs) * cost_of_grouping(groups) + pairs * groups / rows;
  return kClearGain * cost < pairs;
}

bool is_within(const Input& input, int column) {
  return column >= input.first_column && column < input.first_column + input.relation->width();
}

// An argument that may fail must not be computed for a row without a partner.
bool can_be_split(const AggregateCall& call) {
  return partial_call(call) && std::ranges::none_of(call.arguments, [](const Expression& argument) {
           return argument.can_fail() || argument.is_random() || argument.has_subquery();
         });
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
      !std::ranges::all_of(aggregation.calls, can_be_split)) {
    return nullptr;
  }
  JoinInputs join(input->width());
  join.add(input, 0, conditions);
  std::vector<Input>& inputs = join.inputs();
  if (inputs.size() < 2) return nullptr;
  std::ranges::sort(inputs, {}, &Input::first_column);
  const Input* const chosen = input_to_group(inputs, aggregation.calls);
  if (!chosen) return nullptr;
  const auto& [table, first] = *chosen;
  const auto is_own = [&](int column) { return is_within(*chosen, column); };

  // What the rest of the query reads of the input are its keys.
  Expressions own, others;
  std::set<int> key_columns;
  const auto add_keys = [&](const Expression& expression) {
    std::ranges::copy_if(expression.columns(), std::inserter(key_columns, key_columns.end()), is_own);
  };
  for (const Expression& condition : join.conditions()) {
    if (condition.can_fail() || condition.is_random() || condition.has_subquery()) return nullptr;
    const Columns read = condition.columns();
    const bool reads_only_own = !read.empty() && std::ranges::all_of(read, is_own);
    (reads_only_own ? own : others).push_back(condition);
    if (!reads_only_own) add_keys(condition);
  }
  std::ranges::for_each(aggregation.keys, add_keys);
  if (key_columns.empty()) return nullptr;

  Columns in_table(input->width(), -1);
  std::iota(in_table.begin() + first, in_table.begin() + first + table->width(), 0);
  for (Expression& condition : own) condition = condition.remapped(in_table);
  const double rows = table->estimate_rows(own);
  double groups = 1;
  Aggregation partial;
  for (const int column : key_columns) {
    const TypePtr type = input->type(column);
    if (type->id() == arrow::Type::DOUBLE)
      return nullptr;  // one group has 0.0 and -0.0, which a condition can tell apart
    groups *= std::max(table->distinct_values(column - first), 1.0);
    partial.keys.push_back(Expression::column(column - first, type));
  }
  if (rows < kLeastRows || !is_worth_grouping(rows, groups, estimate_inner_join(join))) return nullptr;
  for (AggregateCall call : aggregation.calls) {
    for (Expression& argument : call.arguments) argument = argument.remapped(in_table);
    partial.calls.push_back(*partial_call(std::move(call)));
  }

  // The groups take the place of the table, and have its columns. What stands behind these moves the other inputs.
  const int first_added = first + table->width(), first_result = first_added + static_cast<int>(partial.keys.size());
  const RelationPtr partial_groups = grouped(filtered(table, std::move(own)), std::move(partial), context);
  const int added = partial_groups->width() - table->width();
  const auto moved = [&](int column) { return column < first_added ? column : column + added; };
  Columns places(input->width());
  for (int column = 0; column < input->width(); ++column) places[column] = moved(column);
  JoinInputs with_groups(input->width() + added);
  for (const Input& each : inputs) {
    with_groups.inputs().push_back({&each == chosen ? partial_groups : each.relation, moved(each.first_column)});
  }
  for (Expression& condition : others) condition = condition.remapped(places);
  with_groups.add_conditions(others, 0);

  InputColumns needed(with_groups.width());
  Aggregation merging;
  for (const Expression& key : aggregation.keys) merging.keys.push_back(needed.add(key.remapped(places)));
  for (int column = first_result; const AggregateCall& call : aggregation.calls) {
    const TypePtr type = partial_groups->type(column - first);
    merging.calls.push_back(merging_call(call, Expression::column(needed.add(column++), type)));
  }
  arrow::FieldVector fields;
  for (const int column : needed.columns()) {
    const bool is_added = column >= first_added && column < first_added + added;
    fields.push_back(arrow::field("", is_added               ? partial_groups->type(column - first)
                                      : column < first_added ? input->type(column)
                                                             : input->type(column - added)));
  }
  SourcePtr pairs = deferred(arrow::schema(std::move(fields)),
                             [with_groups = std::move(with_groups), columns = needed.columns(), &context]() mutable {
                               return open_inner_join(std::move(with_groups), {.columns = columns}, context);
                             });
  return aggregate(std::move(pairs), std::move(merging), context);
}

}  // namespace corvane
