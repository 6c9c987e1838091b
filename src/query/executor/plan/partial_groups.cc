#include "query/executor/plan/partial_groups.h"

#include <numeric>
#include <set>

#include "query/executor/aggregation/accumulator.h"
#include "query/executor/plan/inner_join.h"
#include "query/executor/plan/join_conditions.h"
#include "query/executor/plan/join_relation.h"
#include "query/executor/plan/relation_steps.h"
#include "query/planner/rewrites.h"

namespace corvane {
namespace {

constexpr double kLeastPairs = crossover(100'000);
constexpr double kLeastCost = crossover(5000);  // of grouping an input, however few its rows
constexpr double kClearGain = 1.5;
constexpr size_t kMostInputs = 40;  // the choice takes time in their fourth power

// What it costs to group a row, where a pair that a join makes costs 1: by measurement about 0.5 with 1,000 groups, and
// 4.5 with 100,000.
double cost_of_grouping(double groups) { return std::sqrt(groups / 5000); }

// The join that is aggregated. Expressions number the columns of all inputs together.
struct ReadJoin {
  struct Input {
    RelationPtr relation;  // with the conditions on it alone
    int first_column;
    bool is_padded = false;
  };

  int width = 0;
  // In the order of their columns. One without any, as an empty file is, shares its first column with the next.
  std::vector<Input> inputs;
  JoinType type = JoinType::Inner;  // an outer join has two inputs
  std::vector<Columns> classes;     // of columns that are equal in every row
  Expressions pairs;                // the other conditions by which rows meet
  Expressions late;                 // tested on the finished rows
  std::vector<JoinStep> steps;

  const Input& input_of(int column) const {
    return *std::prev(std::ranges::upper_bound(inputs, column, {}, &Input::first_column));
  }
  TypePtr type_of(int column) const {
    const Input& input = input_of(column);
    return input.relation->type(column - input.first_column);
  }
  Expression column(int column) const { return Expression::column(column, type_of(column)); }
};

ReadJoin read_inner_join(JoinInputs inputs) {
  ReadJoin join{.width = inputs.width()};
  JoinConditions conditions(std::move(inputs));
  join.steps = plan_inner_join(conditions);
  for (JoinConditions::Input& input : conditions.inputs) {
    join.inputs.push_back({filtered(input.relation, std::move(input.conditions)), input.first_column});
  }
  join.classes = std::move(conditions.classes);
  join.late = std::move(conditions.late);
  for (PairCondition& pair : conditions.pairs) {
    (pair.condition.can_fail() ? join.late : join.pairs).push_back(std::move(pair.condition));
  }
  return join;
}

ReadJoin read_outer_join(OuterJoin outer) {
  const int left_width = outer.left->width();
  ReadJoin join{.width = left_width + outer.right->width(), .type = outer.type};
  join.steps = {{.rows = outer.left->estimate_rows({}), .input = 0},
                {.rows = outer.right->estimate_rows({}), .input = 1},
                {.rows = outer.rows, .build = 1, .probe = 0}};
  join.inputs = {{std::move(outer.left), 0, pads_left(outer.type)},
                 {std::move(outer.right), left_width, pads_right(outer.type)}};
  join.pairs = std::move(outer.on);
  join.late = std::move(outer.above);
  return join;
}

// Some inputs of the join, which are joined and grouped first, or one that stays as it is.
struct Part {
  std::vector<const ReadJoin::Input*> inputs;
  std::optional<std::set<int>> keys;  // of the groups

  bool has(int column) const {
    return std::ranges::any_of(inputs, [&](const ReadJoin::Input* input) {
      return column >= input->first_column && column < input->first_column + input->relation->width();
    });
  }
  bool has_all(const Columns& columns) const {
    return std::ranges::all_of(columns, [&](int column) { return has(column); });
  }
  // Whether `condition` is one by which its inputs meet. On a single one ON can have conditions too.
  bool joins_by(const Expression& condition) const { return inputs.size() > 1 && has_all(condition.columns()); }
};

bool counts_copies(const AggregateCall& call) {
  return call.kind != AggregateKind::Min && call.kind != AggregateKind::Max &&
         call.kind != AggregateKind::CountDistinct;
}

// Chooses the parts: from the last join of the plan down, each that is worth grouping.
class PartChooser {
 public:
  PartChooser(const ReadJoin& join, const Aggregation& aggregation) : join_(join), aggregation_(aggregation) {}

  std::vector<Part> choose() && {
    const JoinStep& last = join_.steps.back();
    const double most = std::ranges::max(join_.steps, {}, &JoinStep::rows).rows;
    const bool is_small = join_.inputs.size() <= kMostInputs;
    if (is_small && last.input < 0 && most >= kLeastPairs) choose_below(last, last.rows);
    return std::move(parts_);
  }

  // Whether the groups of `part` can have partial results of `call`.
  static bool has_results(const ReadJoin& join, const Part& part, const AggregateCall& call) {
    if (call.arguments.empty() || !partial_call(call)) return false;
    const Columns read = call.arguments[0].columns();
    if (read.empty() || !part.has_all(read)) return false;
    const ReadJoin::Input& first = *part.inputs[0];
    return !first.is_padded || is_null_in_padding(call.arguments[0], join.width, first.first_column, *first.relation);
  }

  // Whether a group of the result has each value of `call`, a COUNT(DISTINCT), in one pair, if `part` is grouped by
  // `keys`. Then it need not remember them:
  //
  //   SELECT e.id, COUNT(DISTINCT f.sal) FROM e JOIN f ON f.sal >= e.sal GROUP BY e.id     where e.id is unique, is
  //   SELECT e.id, COUNT(f.sal) FROM e JOIN (SELECT DISTINCT sal FROM f) f ON f.sal >= e.sal GROUP BY e.id
  static bool has_values_once(const ReadJoin& join, const Part& part, const std::set<int>& keys,
                              const Aggregation& aggregation, const AggregateCall& call) {
    const std::optional<int> value =
        call.kind == AggregateKind::CountDistinct ? call.arguments[0].as_column() : std::nullopt;
    if (!value || !part.has(*value) || join.type != JoinType::Inner || join.inputs.size() != part.inputs.size() + 1) {
      return false;
    }
    // One row of the other input is in all pairs of a group, and leaves no other key of the part a choice.
    const auto& other = *std::ranges::find_if(
        join.inputs, [&](const ReadJoin::Input& input) { return std::ranges::count(part.inputs, &input) == 0; });
    Columns of_groups, of_other;
    for (const Expression& key : aggregation.keys) {
      const std::optional<int> column = key.as_column();
      if (column) of_groups.push_back(*column);
      if (column && &join.input_of(*column) == &other) of_other.push_back(*column - other.first_column);
    }
    const auto is_settled = [&](int key) {
      return key == *value || std::ranges::count(of_groups, key) > 0 ||
             std::ranges::any_of(join.classes, [&](const Columns& equal) {
               return std::ranges::count(equal, key) > 0 && !part.has_all(equal);
             });
    };
    return other.relation->are_distinct_by(of_other) && std::ranges::all_of(keys, is_settled);
  }

 private:
  // Returns by which factor this makes the joins above smaller, which give `above` rows.
  double choose_below(const JoinStep& join, double above) {
    double factor = 1;
    std::array<int, 2> sides = {join.build, join.probe};
    if (join_.steps[join.build].rows < join_.steps[join.probe].rows) std::swap(sides[0], sides[1]);
    for (const int side : sides) factor *= choose_at(join_.steps[side], above * factor);
    return factor;
  }

  double choose_at(const JoinStep& step, double above) {
    Part part;
    add_inputs(step, part);
    if (const std::optional<Groups> groups = above < kLeastCost ? std::nullopt : groups_at(step, part)) {
      const double left = groups->count / std::max(step.rows, 1.0);
      const double cost = std::min(groups->cost, above * cost_of_grouping(groups->count));
      const bool saves_values = std::ranges::any_of(aggregation_.calls, [&](const AggregateCall& call) {
        return has_values_once(join_, part, groups->keys, aggregation_, call);
      });
      if (kClearGain * (kLeastCost + cost + (saves_values ? 0 : above * left)) < above) {
        part.keys = groups->keys;
        parts_.push_back(std::move(part));
        return left;
      }
    }
    if (step.input < 0) return choose_below(step, above + step.rows);
    parts_.push_back(std::move(part));
    return 1;
  }

  struct Groups {
    std::set<int> keys;
    double count, cost;
  };

  // What it takes to group the rows of `step`, which `part` has the inputs of. Null where that can't be done.
  std::optional<Groups> groups_at(const JoinStep& step, const Part& part) const {
    std::optional<std::set<int>> keys = keys_of(part);
    if (!keys) return std::nullopt;
    const double rows = std::max(step.rows, 1.0), count = std::min(groups_of(*keys), rows);
    Groups groups{*std::move(keys), count, rows * cost_of_grouping(count)};
    // Its own sides may be grouped first. Of an outer join they are not known here.
    if (step.input >= 0) {
      constexpr double kGroupings = 4;
      const double read = join_.inputs[step.input].relation->estimate({}).most_read;
      groups.cost = std::min(groups.cost, kGroupings * (read + count) * (1 + cost_of_grouping(count)));
      return groups;
    }
    double pairs = rows, cost = 0;
    for (const int side : {step.build, step.probe}) {
      Part below;
      add_inputs(join_.steps[side], below);
      const std::optional<Groups> of_side = groups_at(join_.steps[side], below);
      if (!of_side) return groups;
      pairs *= of_side->count / std::max(join_.steps[side].rows, 1.0);
      cost += of_side->cost;
    }
    groups.cost = std::min(groups.cost, cost + pairs * (1 + cost_of_grouping(count)));
    return groups;
  }

  void add_inputs(const JoinStep& step, Part& part) const {
    if (step.input >= 0) {
      part.inputs.push_back(&join_.inputs[step.input]);
      return;
    }
    add_inputs(join_.steps[step.build], part);
    add_inputs(join_.steps[step.probe], part);
  }

  // The columns of `part` that the rest of the query reads. Null where it can't be grouped.
  std::optional<std::set<int>> keys_of(const Part& part) const {
    std::set<int> keys;
    const auto add = [&](const Columns& columns) {
      std::ranges::copy_if(columns, std::inserter(keys, keys.end()), [&](int column) { return part.has(column); });
    };
    for (const Columns& columns : join_.classes) {
      const auto own = std::ranges::find_if(columns, [&](int column) { return part.has(column); });
      if (own != columns.end() && !part.has_all(columns)) keys.insert(*own);
    }
    for (const Expression& condition : join_.pairs) {
      if (!part.joins_by(condition)) add(condition.columns());
    }
    for (const Expression& condition : join_.late) add(condition.columns());
    for (const Expression& key : aggregation_.keys) add(key.columns());
    for (const AggregateCall& call : aggregation_.calls) {
      if (has_results(join_, part, call)) continue;
      for (const Expression& argument : call.arguments) add(argument.columns());
    }
    // One group has 0.0 and -0.0, which a condition can tell apart.
    const auto is_float = [&](int column) { return join_.type_of(column)->id() == arrow::Type::DOUBLE; };
    if (std::ranges::any_of(keys, is_float)) return std::nullopt;
    return keys;
  }

  double groups_of(const std::set<int>& keys) const {
    double groups = 1;
    for (const ReadJoin::Input& input : join_.inputs) {
      Columns own;
      for (const int column : keys) {
        if (&join_.input_of(column) == &input) own.push_back(column - input.first_column);
      }
      if (!own.empty()) groups *= std::max(input.relation->distinct_values(own), 1.0);
    }
    return groups;
  }

  const ReadJoin& join_;
  const Aggregation& aggregation_;
  std::vector<Part> parts_;
};

// The join of the parts, and the aggregation over it.
class JoinOfParts {
 public:
  JoinOfParts(const ReadJoin& join, std::vector<Part> parts, const Aggregation& aggregation, QueryContext& context)
      : join_(join), parts_(std::move(parts)), aggregation_(aggregation), context_(context), places_(join.width, -1) {
    if (join.type != JoinType::Inner && parts_[0].inputs[0] != &join.inputs[0]) std::ranges::reverse(parts_);
  }

  // Null if equal columns can't be compared after all.
  SourcePtr aggregate_all() && {
    results_.resize(aggregation_.calls.size());
    for (const Part& part : parts_) {
      const std::optional<RelationPtr> relation = part.keys ? group(part) : part.inputs[0]->relation;
      if (!relation) return nullptr;
      if (!part.keys) place(*part.inputs[0], width_);
      relations_.push_back(*relation);
      width_ += (*relation)->width();
    }
    std::optional<Expressions> on = connections();
    if (!on) return nullptr;
    const bool is_inner = join_.type == JoinType::Inner;
    RelationPtr all = relations_[0];
    for (size_t i = 1; i < relations_.size(); ++i) {
      all =
          joined(all, relations_[i], is_inner ? JoinType::Cross : join_.type, is_inner ? Expressions() : *on, context_);
    }
    Expressions above = is_inner ? *std::move(on) : Expressions();
    for (const Expression& condition : join_.late) above.push_back(condition.remapped(places_));
    return merge(filtered(std::move(all), std::move(above)));
  }

 private:
  void place(const ReadJoin::Input& input, int first) {
    std::iota(places_.begin() + input.first_column, places_.begin() + input.first_column + input.relation->width(),
              first);
  }

  // Equalities between the columns of a class, of which those for which `group_of` is equal are so already.
  bool add_equalities(const Columns& columns, auto group_of, Expressions& conditions) const {
    std::optional<int> last;
    std::set<int> met;
    for (const int column : columns) {
      const std::optional<int> group = group_of(column);
      if (!group || !met.insert(*group).second) continue;
      if (last) {
        const Result<Expression> equal = Expression::equality(join_.column(*last), join_.column(column));
        if (!equal) return false;
        conditions.push_back(*equal);
      }
      last = column;
    }
    return true;
  }

  // Null as above.
  std::optional<RelationPtr> group(const Part& part) {
    RelationPtr rows;
    Columns in_part(join_.width, -1);
    for (const ReadJoin::Input* input : part.inputs) {
      const int first = rows ? rows->width() : 0;
      for (int i = 0; i < input->relation->width(); ++i) in_part[input->first_column + i] = first + i;
      rows = rows ? joined(rows, input->relation, JoinType::Cross, {}, context_) : input->relation;
    }
    Expressions conditions;
    for (const Columns& columns : join_.classes) {
      const auto input_in_part = [&](int column) {
        return part.has(column) ? std::optional(join_.input_of(column).first_column) : std::nullopt;
      };
      if (!add_equalities(columns, input_in_part, conditions)) return std::nullopt;
    }
    std::ranges::copy_if(join_.pairs, std::back_inserter(conditions),
                         [&](const Expression& condition) { return part.joins_by(condition); });
    for (Expression& condition : conditions) condition = condition.remapped(in_part);
    rows = filtered(std::move(rows), std::move(conditions));

    Aggregation partial;
    for (const int column : *part.keys) {
      places_[column] = width_ + in_part[column];
      partial.keys.push_back(join_.column(column).remapped(in_part));
    }
    // Where the rest of the query reads no column of the part. Without any key, no rows would still make a group.
    if (partial.keys.empty()) partial.keys.push_back(Expression::constant(Value::int64(1)));
    int next = width_ + rows->width() + static_cast<int>(partial.keys.size());
    bool counts_rows = false;
    for (size_t i = 0; i < results_.size(); ++i) {
      const AggregateCall& call = aggregation_.calls[i];
      if (!PartChooser::has_results(join_, part, call)) {
        counts_rows |= counts_copies(call);
        continue;
      }
      AggregateCall below = *partial_call(call);
      results_[i] = Expression::column(next++, below.type);
      for (Expression& argument : below.arguments) argument = argument.remapped(in_part);
      partial.calls.push_back(std::move(below));
    }
    if (counts_rows) {
      counts_.push_back({Expression::column(next, arrow::int64()), &part});
      partial.calls.push_back({.kind = AggregateKind::Count, .type = arrow::int64()});
    }
    return grouped(std::move(rows), std::move(partial), context_);
  }

  // The conditions by which the parts meet.
  std::optional<Expressions> connections() const {
    Expressions conditions;
    const auto part_of = [&](int column) -> std::optional<int> {
      if (places_[column] < 0) return std::nullopt;
      return std::ranges::find_if(parts_, [&](const Part& part) { return part.has(column); }) - parts_.begin();
    };
    for (const Columns& columns : join_.classes) {
      if (!add_equalities(columns, part_of, conditions)) return std::nullopt;
    }
    std::ranges::copy_if(join_.pairs, std::back_inserter(conditions), [&](const Expression& condition) {
      return std::ranges::none_of(parts_, [&](const Part& part) { return part.joins_by(condition); });
    });
    for (Expression& condition : conditions) condition = condition.remapped(places_);
    return conditions;
  }

  SourcePtr merge(RelationPtr all) const {
    InputColumns needed(all->width());
    Aggregation merging;
    for (const Expression& key : aggregation_.keys) merging.keys.push_back(needed.add(key.remapped(places_)));
    for (size_t i = 0; i < results_.size(); ++i) {
      AggregateCall call = aggregation_.calls[i];
      std::optional<Expression> value = results_[i];
      if (!value && !call.arguments.empty()) value = call.arguments[0].remapped(places_);
      Expressions repeats;
      for (const auto& [count, part] : counts_) {
        if (counts_copies(call) && !PartChooser::has_results(join_, *part, call)) repeats.push_back(count);
      }
      if (!repeats.empty()) value = repeated_results(call, value, repeats);
      if (value) value = needed.add(*value);
      if (results_[i] || !repeats.empty()) {
        call = merging_call(call, *std::move(value));
      } else if (value) {
        const bool has_values_once = std::ranges::any_of(parts_, [&](const Part& part) {
          return part.keys && PartChooser::has_values_once(join_, part, *part.keys, aggregation_, call);
        });
        if (has_values_once) call.kind = AggregateKind::Count;
        call.arguments = {*std::move(value)};
      }
      merging.calls.push_back(std::move(call));
    }
    SourcePtr pairs = deferred(schema_of(needed.columns(), *all), [all, columns = needed.columns()] {
      return all->open({.columns = columns, .any_order = true});
    });
    return aggregate(std::move(pairs), std::move(merging), context_);
  }

  struct Count {
    Expression rows;  // in a group
    const Part* part;
  };

  const ReadJoin& join_;
  std::vector<Part> parts_;
  const Aggregation& aggregation_;
  QueryContext& context_;
  int width_ = 0;
  std::vector<RelationPtr> relations_;              // of the parts, side by side
  Columns places_;                                  // there, of the join's columns
  std::vector<std::optional<Expression>> results_;  // for each call, where a part has partial ones
  std::vector<Count> counts_;
};

// Whether the right side of a LEFT JOIN does nothing but to repeat rows, which nobody counts.
bool only_left_matters(const OuterJoin& join, const Aggregation& aggregation) {
  const auto reads_left = [&](const Expression& expression) {
    const Columns read = expression.columns();
    return read.empty() || read.back() < join.left->width();
  };
  return join.type == JoinType::Left && std::ranges::all_of(join.above, reads_left) &&
         std::ranges::all_of(aggregation.keys, reads_left) &&
         std::ranges::all_of(aggregation.calls, [&](const AggregateCall& call) {
           return !counts_copies(call) && std::ranges::all_of(call.arguments, reads_left);
         });
}

SourcePtr aggregate_left(OuterJoin join, const Aggregation& aggregation, QueryContext& context) {
  Columns results(aggregation.keys.size() + aggregation.calls.size());
  std::iota(results.begin(), results.end(), join.left->width());
  const RelationPtr groups = grouped(filtered(std::move(join.left), std::move(join.above)),
                                     {.keys = aggregation.keys, .calls = aggregation.calls}, context);
  return deferred(schema_of(results, *groups), [groups, results] { return groups->open({.columns = results}); });
}

bool can_be_split(const AggregateCall& call) {
  return (partial_call(call) || call.kind == AggregateKind::CountDistinct) &&
         std::ranges::none_of(call.arguments, [](const Expression& argument) {
           return argument.is_random() || argument.has_subquery();
         });
}

}  // namespace

SourcePtr aggregate_below_join(const RelationPtr& input, const Expressions& conditions, const Aggregation& aggregation,
                               QueryContext& context) {
  if (!rewrites_enabled() || !aggregation.sets.empty() || !std::ranges::all_of(aggregation.calls, can_be_split) ||
      std::ranges::any_of(aggregation.keys, &Expression::is_random)) {
    return nullptr;
  }
  JoinInputs inputs(input->width());
  inputs.add(input, 0, conditions);
  ReadJoin join;
  if (inputs.inputs().size() > 1) {
    join = read_inner_join(std::move(inputs));
  } else {
    std::optional<OuterJoin> outer = inputs.inputs()[0].relation->as_outer_join(inputs.conditions());
    if (!outer) return nullptr;
    if (only_left_matters(*outer, aggregation)) return aggregate_left(*std::move(outer), aggregation, context);
    join = read_outer_join(*std::move(outer));
  }
  if (std::ranges::any_of(join.late, &Expression::is_random) ||
      std::ranges::any_of(join.pairs, &Expression::is_random)) {
    return nullptr;
  }
  std::vector<Part> parts = PartChooser(join, aggregation).choose();
  if (std::ranges::none_of(parts, [](const Part& part) { return part.keys.has_value(); })) return nullptr;
  return JoinOfParts(join, std::move(parts), aggregation, context).aggregate_all();
}

}  // namespace corvane
