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

// What a query asks of the input that is grouped.
struct Share {
  Expressions own;            // conditions on it alone
  Expressions others;         // all other conditions
  std::set<int> key_columns;  // those of its columns that the rest of the query reads
};

std::optional<Share> share_of(const Input& chosen, const Expressions& conditions, const Expressions& keys) {
  Share share;
  const auto is_own = [&](int column) { return is_within(chosen, column); };
  const auto add_keys = [&](const Expression& expression) {
    std::ranges::copy_if(expression.columns(), std::inserter(share.key_columns, share.key_columns.end()), is_own);
  };
  for (const Expression& condition : conditions) {
    if (condition.can_fail() || condition.is_random() || condition.has_subquery()) return std::nullopt;
    const Columns read = condition.columns();
    const bool reads_only_own = !read.empty() && std::ranges::all_of(read, is_own);
    (reads_only_own ? share.own : share.others).push_back(condition);
    if (!reads_only_own) add_keys(condition);
  }
  std::ranges::for_each(keys, add_keys);
  // One group has 0.0 and -0.0, which a condition can tell apart.
  const auto is_float = [&](int column) {
    return chosen.relation->type(column - chosen.first_column)->id() == arrow::Type::DOUBLE;
  };
  if (share.key_columns.empty() || std::ranges::any_of(share.key_columns, is_float)) return std::nullopt;
  return share;
}

// The groups of the chosen input with the partial results of `calls`; null where making them costs too much.
RelationPtr group_input(const JoinInputs& join, const Input& chosen, Share& share, std::vector<AggregateCall> calls,
                        QueryContext& context) {
  const auto& [table, first] = chosen;
  Columns in_table(join.width(), -1);
  std::iota(in_table.begin() + first, in_table.begin() + first + table->width(), 0);
  for (Expression& condition : share.own) condition = condition.remapped(in_table);
  const double rows = table->estimate_rows(share.own);
  double groups = 1;
  Aggregation partial;
  for (const int column : share.key_columns) {
    groups *= std::max(table->distinct_values(column - first), 1.0);
    partial.keys.push_back(Expression::column(column - first, table->type(column - first)));
  }
  if (rows < kLeastRows || !is_worth_grouping(rows, groups, estimate_inner_join(join))) return nullptr;
  for (AggregateCall& call : calls) {
    for (Expression& argument : call.arguments) argument = argument.remapped(in_table);
    partial.calls.push_back(*partial_call(std::move(call)));
  }
  return grouped(filtered(table, std::move(share.own)), std::move(partial), context);
}

// Joins `groups` in the place of the chosen input, whose columns they have, and merges their partial results. What they
// add behind these columns moves the other inputs.
SourcePtr join_groups(JoinInputs& join, const Input& chosen, const RelationPtr& groups, Share share,
                      const Aggregation& aggregation, const Relation& input, QueryContext& context) {
  const int first = chosen.first_column, first_added = first + chosen.relation->width();
  const int added = groups->width() - chosen.relation->width();
  const auto moved = [&](int column) { return column < first_added ? column : column + added; };
  Columns places(join.width());
  for (int column = 0; column < join.width(); ++column) places[column] = moved(column);
  JoinInputs with_groups(join.width() + added);
  for (const Input& each : join.inputs()) {
    with_groups.inputs().push_back({&each == &chosen ? groups : each.relation, moved(each.first_column)});
  }
  for (Expression& condition : share.others) condition = condition.remapped(places);
  with_groups.add_conditions(share.others, 0);

  InputColumns needed(with_groups.width());
  Aggregation merging;
  for (const Expression& key : aggregation.keys) merging.keys.push_back(needed.add(key.remapped(places)));
  int result = first_added + static_cast<int>(share.key_columns.size());
  for (const AggregateCall& call : aggregation.calls) {
    const TypePtr type = groups->type(result - first);
    merging.calls.push_back(merging_call(call, Expression::column(needed.add(result++), type)));
  }
  arrow::FieldVector fields;
  for (const int column : needed.columns()) {
    const bool is_added = column >= first_added && column < first_added + added;
    fields.push_back(arrow::field("", is_added               ? groups->type(column - first)
                                      : column < first_added ? input.type(column)
                                                             : input.type(column - added)));
  }
  SourcePtr pairs = deferred(arrow::schema(std::move(fields)),
                             [with_groups = std::move(with_groups), columns = needed.columns(), &context]() mutable {
                               return open_inner_join(std::move(with_groups), {.columns = columns}, context);
                             });
  return aggregate(std::move(pairs), std::move(merging), context);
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
  if (join.inputs().size() < 2) return nullptr;
  std::ranges::sort(join.inputs(), {}, &Input::first_column);
  const Input* const chosen = input_to_group(join.inputs(), aggregation.calls);
  std::optional<Share> share = chosen ? share_of(*chosen, join.conditions(), aggregation.keys) : std::nullopt;
  const RelationPtr groups = share ? group_input(join, *chosen, *share, aggregation.calls, context) : nullptr;
  return groups ? join_groups(join, *chosen, groups, *std::move(share), aggregation, *input, context) : nullptr;
}

}  // namespace corvane
