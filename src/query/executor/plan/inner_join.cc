#include "query/executor/plan/inner_join.h"

#include "query/executor/expressions/operand.h"
#include "query/executor/joins/join.h"
#include "query/planner/join_order.h"
#include "query/planner/rewrites.h"

namespace corvane {
namespace {

// Fewer rows are tested sooner than a filter for them is made.
constexpr double kLeastRowsToFilter = 4 * kBatchRows;
// A filter that keeps a larger share of the rows costs more than it saves.
constexpr double kMostRowsKept = 0.8;
constexpr double kShareOfComparison = 0.3, kShareOfOther = 0.5;

// A condition on several inputs.
struct PairCondition {
  Expression condition;
  JoinGraph::Inputs inputs;
  std::optional<std::pair<Expression, Expression>> sides;  // of an equality, each of inputs of its own
  JoinGraph::Inputs side_inputs[2];
  // One that may fail is tested again in the end. It serves as a key only where all conditions before it have been
  // tested, which read one input or are numbered below this.
  bool can_fail = false;
};

// What the keys of a build side say about a column of the inputs.
struct ColumnFilter {
  int column;
  ColumnPredicate predicate;
};

class InnerJoin {
 public:
  InnerJoin(JoinInputs join, QueryContext& context) : width_(join.width()), context_(context) {
    std::ranges::sort(join.inputs(), {}, &JoinInputs::Input::first_column);
    for (JoinInputs::Input& input : join.inputs()) {
      inputs_.push_back({std::move(input.relation), input.first_column});
      input_of_.insert(input_of_.end(), inputs_.back().relation->width(), static_cast<int>(inputs_.size()) - 1);
    }
    class_of_.assign(width_, -1);
    if (rewrites_enabled()) {
      for (const Expression& condition : join.conditions()) place(condition);
      complete_classes();
    } else {
      for (const Expression& condition : join.conditions()) place_as_written(condition);
    }
    choose_order();
  }

  Result<SourcePtr> open(const Columns& columns) const {
    return open_and_filter(width_, {columns, late_conditions_},
                           [&](const Columns& read, RowBound) { return open_step(root(), read, {}); });
  }

 private:
  struct Input {
    RelationPtr relation;
    int first_column;
    Expressions conditions;  // over all columns of the join
    double most_handled = 0;
  };

  int root() const { return static_cast<int>(steps_.size()) - 1; }

  JoinGraph::Inputs inputs_of(const Expression& expression) const {
    JoinGraph::Inputs inputs;
    for (const int column : expression.columns()) {
      if (inputs.empty() || inputs.back() != input_of_[column]) inputs.push_back(input_of_[column]);
    }
    return inputs;
  }

  void place(const Expression& condition) {
    const bool is_late = condition.can_fail() || condition.is_random() || condition.is_correlated();
    if (is_late) late_conditions_.push_back(condition);
    if (condition.is_random() || condition.is_correlated()) return;
    const JoinGraph::Inputs inputs = inputs_of(condition);
    if (inputs.size() <= 1) {
      Expressions& early = inputs_[inputs.empty() ? 0 : inputs[0]].conditions;
      early.push_back(condition.as_hint());
      if (is_late) late_conditions_.back() = condition.settled_by(early.back());
      return;
    }
    if (!add_equality(condition, inputs) && !is_late) pair_conditions_.push_back({condition, inputs});
    derive_from_branches(condition, inputs);
  }

  // Only the equalities that can't fail become keys. Everything else is tested in the end.
  void place_as_written(const Expression& condition) {
    const JoinGraph::Inputs inputs = inputs_of(condition);
    if (condition.can_fail() || condition.is_random() || inputs.size() < 2 || !add_equality(condition, inputs)) {
      late_conditions_.push_back(condition);
    }
  }

  bool add_equality(const Expression& condition, const JoinGraph::Inputs& inputs) {
    auto sides = condition.as_equality();
    if (!sides) return false;
    const std::optional<int> left = sides->first.as_column(), right = sides->second.as_column();
    if (left && right && rewrites_enabled()) {
      make_equal(*left, *right);
      return true;
    }
    JoinGraph::Inputs left_inputs = inputs_of(sides->first), right_inputs = inputs_of(sides->second);
    const bool are_apart =
        left_inputs.size() + right_inputs.size() == inputs.size() && !left_inputs.empty() && !right_inputs.empty();
    if (!are_apart) return false;
    pair_conditions_.push_back(
        {condition, inputs, std::move(sides), {left_inputs, right_inputs}, condition.can_fail()});
    return true;
  }

  void make_equal(int a, int b) {
    if (class_of_[a] < 0) std::swap(a, b);
    if (class_of_[a] < 0) {
      class_of_[a] = static_cast<int>(classes_.size());
      classes_.push_back({a});
    }
    const int kept = class_of_[a], other = class_of_[b];
    if (other == kept) return;
    const Columns joining = other < 0 ? Columns{b} : std::exchange(classes_[other], {});
    for (const int column : joining) {
      class_of_[column] = kept;
      classes_[kept].push_back(column);
    }
  }

  // `a.x = 1 AND b.y = 2 OR a.x = 3 AND b.y = 4` holds only where `a.x = 1 OR a.x = 3` does, and an equality that all
  // branches share is one of the whole.
  void derive_from_branches(const Expression& condition, const JoinGraph::Inputs& inputs) {
    const Expressions branches = condition.disjuncts();
    if (branches.size() < 2) return;
    std::vector<Expressions> terms;
    for (const Expression& branch : branches) {
      terms.push_back(branch.conjuncts());
      std::erase_if(terms.back(), [](const Expression& term) { return term.is_random() || term.is_correlated(); });
    }
    for (const int input : inputs) {
      Expressions implied;
      for (const Expressions& branch : terms) {
        Expressions own;
        std::ranges::copy_if(branch, std::back_inserter(own),
                             [&](const Expression& term) { return inputs_of(term) == JoinGraph::Inputs{input}; });
        if (own.empty()) break;
        implied.push_back(Expression::all_of(std::move(own)));
      }
      if (implied.size() == terms.size()) {
        inputs_[input].conditions.push_back(Expression::any_of(std::move(implied)).as_hint());
      }
    }
    for (const Expression& term : terms[0]) {
      const auto columns = equal_columns(term);
      const bool is_shared = columns && std::ranges::all_of(terms, [&](const Expressions& branch) {
                               return std::ranges::any_of(
                                   branch, [&](const Expression& other) { return equal_columns(other) == columns; });
                             });
      if (is_shared) make_equal(columns->first, columns->second);
    }
  }

  static std::optional<std::pair<int, int>> equal_columns(const Expression& condition) {
    const auto sides = condition.as_equality();
    if (!sides || !sides->first.as_column() || !sides->second.as_column()) return std::nullopt;
    return std::minmax(*sides->first.as_column(), *sides->second.as_column());
  }

  Expression column(int column) const {
    const Input& input = inputs_[input_of_[column]];
    return Expression::column(column, input.relation->type(column - input.first_column));
  }

  // What holds for one column of a class holds for all.
  void complete_classes() {
    for (Columns& columns : classes_) std::ranges::sort(columns);
    for (size_t input = 0; input < inputs_.size(); ++input) {
      const size_t written = inputs_[input].conditions.size();
      for (size_t i = 0; i < written; ++i) {
        const Expression condition = inputs_[input].conditions[i];
        const Columns read = condition.columns();
        if (read.size() != 1 || class_of_[read[0]] < 0 || condition.has_subquery()) continue;
        for (const int equal : classes_[class_of_[read[0]]]) {
          if (input_of_[equal] == static_cast<int>(input)) continue;
          Columns moved(width_, -1);
          moved[read[0]] = equal;
          copies_.emplace_back(input_of_[equal], condition.remapped(moved));
        }
      }
    }
    for (auto& [input, condition] : copies_) inputs_[input].conditions.push_back(std::move(condition));
    // Joins compare one column of a class on each side, so those of one input have to be equal before.
    for (const Columns& columns : classes_) {
      for (size_t i = 1; i < columns.size(); ++i) {
        const int input = input_of_[columns[i]];
        if (input != input_of_[columns[i - 1]]) continue;
        const Result<Expression> equal = Expression::equality(column(columns[i - 1]), column(columns[i]));
        if (equal) inputs_[input].conditions.push_back(*equal);
      }
    }
  }

  void choose_order() {
    for (Input& input : inputs_) {
      const int first = input.first_column;
      Columns own(width_, -1);
      for (int i = 0; i < input.relation->width(); ++i) own[first + i] = i;
      for (Expression& condition : input.conditions) condition = condition.remapped(own);
    }
    JoinGraph graph;
    graph.inputs.resize(inputs_.size());
    if (!rewrites_enabled()) {
      steps_ = written_join_order(graph);
      subqueries_.resize(steps_.size());
      return;
    }
    for (size_t i = 0; i < inputs_.size(); ++i) {
      Input& input = inputs_[i];
      const RowEstimate all = input.relation->estimate({});
      const RowEstimate passing = input.conditions.empty() ? all : input.relation->estimate(input.conditions);
      input.most_handled = passing.most_handled;
      graph.inputs[i] = {passing.rows, all.rows};
    }
    for (const Columns& columns : classes_) {
      JoinGraph::Key key{.distinct_values = INFINITY};
      for (const int column : columns) {
        const Input& input = inputs_[input_of_[column]];
        key.distinct_values =
            std::min(key.distinct_values, input.relation->distinct_values(column - input.first_column));
        if (key.inputs.empty() || key.inputs.back() != input_of_[column]) key.inputs.push_back(input_of_[column]);
      }
      if (key.inputs.size() > 1) graph.keys.push_back(std::move(key));
    }
    for (const PairCondition& pair : pair_conditions_) {
      double share = pair.condition.disjuncts().size() > 1 ? kShareOfOther : kShareOfComparison;
      if (pair.sides) {
        double values = INFINITY;
        for (const int input : pair.inputs) values = std::min(values, graph.inputs[input].table_rows);
        share = 1 / std::max(values, 1.0);
      }
      graph.conditions.push_back({pair.inputs, share, pair.sides.has_value()});
    }
    steps_ = choose_join_order(graph);
    place_subqueries();
  }

  // A correlated subquery is tested in the end, unless an earlier step leaves it far fewer rows.
  void place_subqueries() {
    constexpr double kFarFewer = 0.5;
    subqueries_.resize(steps_.size());
    for (Expression& condition : late_conditions_) {
      const JoinGraph::Inputs inputs = inputs_of(condition);
      if (!condition.is_correlated() || condition.is_random() || inputs.empty()) continue;
      int fewest = root();
      for (int step = fewest; step >= 0; step = step_with(inputs, steps_[step])) {
        if (steps_[step].rows < steps_[fewest].rows) fewest = step;
      }
      if (steps_[fewest].rows > kFarFewer * steps_[root()].rows) continue;
      subqueries_[fewest].push_back(condition.as_hint());
      condition = condition.settled_by(subqueries_[fewest].back());
    }
  }

  // The one of the two sides of `step` that has all of `inputs`; -1 if none has.
  int step_with(const JoinGraph::Inputs& inputs, const JoinStep& step) const {
    if (step.input >= 0) return -1;
    for (const int side : {step.build, step.probe}) {
      std::vector<bool> marked(inputs_.size());
      mark_inputs(side, marked);
      if (all_in(inputs, marked)) return side;
    }
    return -1;
  }

  static bool all_in(const JoinGraph::Inputs& inputs, const std::vector<bool>& marked) {
    return std::ranges::all_of(inputs, [&](int input) { return marked[input]; });
  }

  void mark_inputs(int step, std::vector<bool>& marked) const {
    if (steps_[step].input >= 0) {
      marked[steps_[step].input] = true;
    } else {
      mark_inputs(steps_[step].build, marked);
      mark_inputs(steps_[step].probe, marked);
    }
  }

  // The rows of a step with the columns `wanted`, in that order. `filters` may turn away rows of which the joins above
  // make nothing.
  Result<SourcePtr> open_step(int number, const Columns& wanted, const std::vector<ColumnFilter>& filters) const {
    const JoinStep& step = steps_[number];
    return open_and_filter(width_, {wanted, subqueries_[number]}, [&](const Columns& columns, RowBound) {
      return step.input >= 0 ? open_input(inputs_[step.input], columns, filters) : open_pairs(step, columns, filters);
    });
  }

  static Result<SourcePtr> open_input(const Input& input, const Columns& wanted,
                                      const std::vector<ColumnFilter>& filters) {
    RowRequest request{.conditions = input.conditions};
    for (const int column : wanted) request.columns.push_back(column - input.first_column);
    for (const ColumnFilter& filter : filters) {
      const int column = filter.column - input.first_column;
      if (column < 0 || column >= input.relation->width()) continue;
      Expression test = Expression::column(column, input.relation->type(column)).meets(filter.predicate);
      const double handled = input.relation->estimate(request.conditions).most_handled;
      if (handled < kLeastRowsToFilter) break;
      request.conditions.push_back(std::move(test));
      const double still_handled = input.relation->estimate(request.conditions).most_handled;
      if (still_handled > kMostRowsKept * handled) request.conditions.pop_back();
    }
    return input.relation->open(std::move(request));
  }

  Result<SourcePtr> open_pairs(const JoinStep& step, const Columns& wanted,
                               const std::vector<ColumnFilter>& filters) const {
    std::vector<bool> in_build(inputs_.size()), in_probe(inputs_.size());
    mark_inputs(step.build, in_build);
    mark_inputs(step.probe, in_probe);

    Join description;
    InputColumns build(width_), probe(width_);
    std::vector<int> key_columns;  // on the probe side, for each key; -1 for one that is computed
    const auto add_key = [&](const Expression& of_build, const Expression& of_probe) {
      description.build_keys.push_back(build.add(of_build));
      description.probe_keys.push_back(probe.add(of_probe));
      key_columns.push_back(of_probe.as_column().value_or(-1));
    };
    for (const Columns& columns : classes_) {
      // A wanted column saves reading another.
      const auto key_of = [&](const std::vector<bool>& side) {
        std::optional<int> key;
        for (const int column : columns) {
          if (side[input_of_[column]] && (!key || std::ranges::count(wanted, column) > 0)) key = column;
        }
        return key;
      };
      const std::optional<int> of_build = key_of(in_build), of_probe = key_of(in_probe);
      if (of_build && of_probe) add_key(column(*of_build), column(*of_probe));
    }
    Expressions residual;
    for (size_t i = 0; i < pair_conditions_.size(); ++i) {
      const PairCondition& pair = pair_conditions_[i];
      const bool are_here =
          std::ranges::all_of(pair.inputs, [&](int input) { return in_build[input] || in_probe[input]; });
      if (!are_here || all_in(pair.inputs, in_build) || all_in(pair.inputs, in_probe)) continue;
      const bool may_be_key =
          pair.sides && (!pair.can_fail ||
                         std::ranges::all_of(pair_conditions_ | std::views::take(i), [&](const PairCondition& earlier) {
                           return all_in(earlier.inputs, in_build) || all_in(earlier.inputs, in_probe);
                         }));
      if (may_be_key && all_in(pair.side_inputs[0], in_build) && all_in(pair.side_inputs[1], in_probe)) {
        add_key(pair.sides->first, pair.sides->second);
      } else if (may_be_key && all_in(pair.side_inputs[1], in_build) && all_in(pair.side_inputs[0], in_probe)) {
        add_key(pair.sides->second, pair.sides->first);
      } else if (!pair.can_fail) {
        residual.push_back(pair.condition);
      }
    }
    const auto need = [&](int column) { (in_build[input_of_[column]] ? build : probe).add(column); };
    for (const int column : wanted) need(column);
    if (!residual.empty()) {
      description.residual = Expression::all_of(std::move(residual));
      for (const int column : description.residual->columns()) need(column);
    }
    description.probe_width = static_cast<int>(probe.columns().size());
    Columns in_pair(width_, -1);
    for (size_t i = 0; i < probe.columns().size(); ++i) in_pair[probe.columns()[i]] = static_cast<int>(i);
    for (size_t i = 0; i < build.columns().size(); ++i) {
      in_pair[build.columns()[i]] = description.probe_width + static_cast<int>(i);
    }
    if (description.residual) description.residual = description.residual->remapped(in_pair);
    arrow::FieldVector fields;
    for (const int wanted_column : wanted) {
      description.output.push_back(in_pair[wanted_column]);
      fields.push_back(arrow::field("", column(wanted_column).type()));
    }
    description.output_schema = arrow::schema(std::move(fields));
    for (size_t input = 0; input < inputs_.size(); ++input) {
      description.filter_probe |= in_probe[input] && inputs_[input].most_handled >= kLeastRowsToFilter;
    }

    SourcePtr build_rows = TRY(open_step(step.build, build.columns(), filters));
    const auto open_probe = [&](const KeyFilters& by_key) {
      std::vector<ColumnFilter> all = filters;
      for (size_t key = 0; key < by_key.size(); ++key) {
        if (!by_key[key] || key_columns[key] < 0) continue;
        const int of_class = class_of_[key_columns[key]];
        if (of_class < 0) {
          all.push_back({key_columns[key], *by_key[key]});
          continue;
        }
        for (const int equal : classes_[of_class]) {
          if (in_probe[input_of_[equal]]) all.push_back({equal, *by_key[key]});
        }
      }
      return open_step(step.probe, probe.columns(), all);
    };
    return join(std::move(build_rows), open_probe, std::move(description), context_);
  }

  const int width_;
  QueryContext& context_;
  std::vector<Input> inputs_;
  std::vector<int> input_of_;  // by column
  std::vector<int> class_of_;  // by column; -1 for one that equals no other
  std::vector<Columns> classes_;
  std::vector<std::pair<int, Expression>> copies_;  // an input and a condition on it
  std::vector<PairCondition> pair_conditions_;
  Expressions late_conditions_;  // in the order in which they are written
  std::vector<JoinStep> steps_;
  std::vector<Expressions> subqueries_;  // that are tested early, by step
};

}  // namespace

void JoinInputs::add(const RelationPtr& relation, int first_column, const Expressions& conditions) {
  add_conditions(conditions, first_column);
  if (!relation->add_to(*this, first_column)) inputs_.push_back({relation, first_column});
}

void JoinInputs::add_conditions(const Expressions& conditions, int first_column) {
  Columns moved(width_ - first_column);
  std::iota(moved.begin(), moved.end(), first_column);
  Expressions all;
  for (const Expression& condition : conditions) {
    all.push_back(first_column == 0 ? condition : condition.remapped(moved));
  }
  conditions_.insert(conditions_.begin(), all.begin(), all.end());
}

bool JoinInputs::turn_away_padding(const Relation& relation, int first_column) const {
  const int end = first_column + relation.width();
  // The value of `expression` in a row of NULLs; null unless it reads columns of `relation`, and no others.
  const auto value_of_padding = [&](const Expression& expression) -> ArrayPtr {
    const Columns read = expression.columns();
    if (read.empty() || read.front() < first_column || read.back() >= end) return nullptr;
    if (expression.has_subquery() || expression.is_random()) return nullptr;
    InputColumns needed(width_);
    const Expression over_row = needed.add(expression);
    arrow::ArrayVector nulls;
    arrow::FieldVector fields;
    for (const int column : needed.columns()) {
      const TypePtr type = relation.type(column - first_column);
      const Result<ArrayPtr> null = single_row(type, {});
      if (!null) return nullptr;
      nulls.push_back(*null);
      fields.push_back(arrow::field("", type));
    }
    return over_row.evaluate(make_batch(arrow::schema(std::move(fields)), 1, std::move(nulls))).value_or(nullptr);
  };
  return std::ranges::any_of(conditions_, [&](const Expression& condition) {
    if (const ArrayPtr value = value_of_padding(condition)) {
      return value->IsNull(0) || !static_cast<const arrow::BooleanArray&>(*value).Value(0);
    }
    const auto sides = condition.as_equality();
    if (!sides) return false;
    const auto is_null = [&](const Expression& side) {
      const ArrayPtr value = value_of_padding(side);
      return value && value->IsNull(0);
    };
    return is_null(sides->first) || is_null(sides->second);
  });
}

Result<SourcePtr> open_inner_join(JoinInputs inputs, const Columns& columns, QueryContext& context) {
  return InnerJoin(std::move(inputs), context).open(columns);
}

}  // namespace corvane
