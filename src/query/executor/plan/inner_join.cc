#include "query/executor/plan/inner_join.h"

#include "data/array_value.h"
#include "query/executor/expressions/comparison.h"
#include "query/executor/joins/early_key.h"
#include "query/executor/joins/join.h"
#include "query/executor/plan/join_conditions.h"
#include "query/executor/plan/key_samples.h"
#include "query/planner/rewrites.h"

namespace corvane {
namespace {

// A filter that keeps a larger share of the rows costs more than it saves.
constexpr double kMostRowsKept = 0.7;
constexpr double kShareOfComparison = 0.3, kShareOfOther = 0.5;
// Fewer pairs are made sooner than samples are read that may tell how to avoid them.
constexpr double kManyPairs = crossover(1'000'000);

// Of the rows that each input leaves to the join.
std::vector<RowEstimate> estimate_inputs(const JoinConditions& conditions) {
  std::vector<RowEstimate> estimates;
  for (const JoinConditions::Input& input : conditions.inputs) {
    estimates.push_back(input.relation->estimate(input.conditions));
  }
  return estimates;
}

// Of a column, in the rows that meet the conditions on it alone.
double distinct_values_left(const JoinConditions::Input& input, int column) {
  const double values = input.relation->distinct_values({column});
  Expressions on_column;
  std::ranges::copy_if(input.conditions, std::back_inserter(on_column),
                       [&](const Expression& condition) { return condition.columns() == Columns{column}; });
  if (on_column.empty()) return values;
  const double share = input.relation->estimate_rows(on_column) / std::max(input.relation->estimate_rows({}), 1.0);
  return std::max(values * share, 1.0);
}

// Of one side of an equality: at most as many as what it is computed from has.
double distinct_values_of(const JoinConditions& conditions, const Expression& side) {
  double values = 1;
  for (const int column : side.columns()) {
    const JoinConditions::Input& input = conditions.inputs[conditions.input_of[column]];
    values *= std::max(distinct_values_left(input, column - input.first_column), 1.0);
  }
  return values;
}

// The share of rows with the value that one side of an equality makes of NULL, as COALESCE does.
double share_of_nulls(const JoinConditions& conditions, const Expression& side) {
  const JoinConditions::Input& input = conditions.inputs[conditions.input_of[side.columns()[0]]];
  const int width = static_cast<int>(conditions.input_of.size());
  const ArrayPtr of_nulls = value_in_padding(side, width, input.first_column, *input.relation);
  if (!of_nulls || of_nulls->IsNull(0)) return 0;
  const Value value = value_at(*of_nulls, 0).value_or(Value());
  const Result<Expression> has_it = Expression::equality(side, Expression::constant(value));
  if (!has_it) return 0;
  return input.relation->estimate_rows({input.over_own_columns(*has_it)}) /
         std::max(input.relation->estimate_rows({}), 1.0);
}

// Of all pairs of rows, those that meet the equality.
double share_of_equal(const JoinConditions& conditions, const Expression& left, const Expression& right) {
  const double values = std::max(distinct_values_of(conditions, left), distinct_values_of(conditions, right));
  return std::max(1 / values, share_of_nulls(conditions, left) * share_of_nulls(conditions, right));
}

JoinGraph graph_of(const JoinConditions& conditions, const std::vector<RowEstimate>& estimates, QueryContext* context) {
  JoinGraph graph;
  for (size_t i = 0; i < estimates.size(); ++i) {
    const JoinConditions::Input& input = conditions.inputs[i];
    const double rows = estimates[i].rows;
    graph.inputs.push_back({rows, input.conditions.empty() ? rows : input.relation->estimate_rows({})});
  }
  for (const Columns& columns : conditions.classes) {
    JoinGraph::Key key;
    Columns of_inputs;
    for (const int column : columns) {
      const int number = conditions.input_of[column];
      const JoinConditions::Input& input = conditions.inputs[number];
      key.distinct_values = std::max(key.distinct_values, distinct_values_left(input, column - input.first_column));
      if (!key.inputs.empty() && key.inputs.back() == number) continue;
      key.inputs.push_back(number);
      of_inputs.push_back(column);
    }
    if (key.inputs.size() < 2) continue;
    compare_keys(conditions, of_inputs, key, graph.inputs, context);
    graph.keys.push_back(std::move(key));
  }
  double all_pairs = 1;
  for (const JoinGraph::Input& input : graph.inputs) all_pairs *= input.rows;
  for (const PairCondition& pair : conditions.pairs) {
    double share = pair.condition.disjuncts().size() > 1 ? kShareOfOther : kShareOfComparison;
    if (pair.sides) {
      double values = pair.sides->first.type()->id() == arrow::Type::BOOL ? 2 : INFINITY, pairs = 1;
      for (const int input : pair.inputs) {
        values = std::min(values, graph.inputs[input].table_rows);
        pairs *= graph.inputs[input].rows;
      }
      share = 1 / std::max(values, 1.0);
      // Two inputs have one order. Whether to group first, for which there is no context, depends on the pairs of all
      // inputs: a few rows of several tables are many pairs.
      const bool matters = context ? graph.inputs.size() > 2 && pairs > kManyPairs : all_pairs > kManyPairs;
      if (matters && values > 2) {
        share = std::max(share, share_of_equal(conditions, pair.sides->first, pair.sides->second));
      }
    }
    graph.conditions.push_back({pair.inputs, share, pair.sides.has_value() || pair.is_bound});
  }
  return graph;
}

class InnerJoin {
 public:
  InnerJoin(JoinInputs join, bool any_order, QueryContext& context)
      : width_(join.width()), any_order_(any_order), context_(context), conditions_(std::move(join)) {
    if (rewrites_enabled()) {
      estimates_ = estimate_inputs(conditions_);
      const JoinGraph graph = graph_of(conditions_, estimates_, &context_);
      for (size_t i = 0; i < graph.inputs.size(); ++i) {
        is_empty_ |= graph.inputs[i].rows == 0 && conditions_.inputs[i].relation->table();
      }
      steps_ = choose_join_order(graph, any_order_);
      place_subqueries();
    } else {
      JoinGraph graph;
      graph.inputs.resize(conditions_.inputs.size());
      estimates_.resize(conditions_.inputs.size(), 0);
      steps_ = written_join_order(graph);
      subqueries_.resize(steps_.size());
    }
  }

  // Lets the last join look for no more partners of a row than `first` wants. Its pairs are the finished rows, so it
  // tests them whole.
  void look_for(const FirstRows& first) {
    const JoinStep& last = steps_.back();
    if (!rewrites_enabled() || last.input >= 0) return;
    if (std::ranges::any_of(conditions_.late, [](const Expression& condition) {
          return condition.is_random() || condition.is_correlated();
        })) {
      return;
    }
    std::vector<bool> in_build(conditions_.inputs.size());
    mark_inputs(last.build, in_build);
    FirstPartners wanted{.most = first.most.value_or(0),
                         .has_to_turn = in_build[conditions_.input_of[first.column]],
                         .can_be_found = first.most.has_value(),
                         .keeps_order = first.keeps_order};
    if (wanted.has_to_turn) in_build.flip();
    for (const SortKey& key : first.order) {
      const JoinGraph::Inputs read = conditions_.inputs_of(key.value);
      const size_t of_build = std::ranges::count_if(read, [&](int input) { return in_build[input]; });
      if (of_build == 0) continue;  // one row of the probe side has one value
      wanted.can_be_found &= of_build == read.size() && !key.value.can_fail();
      wanted.order.push_back(key);
    }
    if (wanted.keeps_order &&
        (wanted.has_to_turn || !wanted.can_be_found || wanted.order.empty() || has_few_pairs(last))) {
      return;
    }
    if (wanted.can_be_found) wanted.late = std::exchange(conditions_.late, {});
    first_partners_ = std::move(wanted);
  }

  Result<SourcePtr> open(const Columns& columns) {
    if (is_empty_) return source_of(schema_of_columns(columns), {});
    return open_and_filter(width_, {columns, conditions_.late},
                           [&](const Columns& read, RowBound) { return open_step(root(), read, {}); });
  }

 private:
  using Input = JoinConditions::Input;

  struct FirstPartners {
    std::vector<SortKey> order = {};
    uint64_t most;
    bool has_to_turn;          // the last join, which is planned to build on the rows whose partners are wanted
    bool can_be_found = true;  // if not, the join only gives the partners of a row one after another
    bool keeps_order = false;
    Expressions late = {};  // the conditions on finished rows
  };

  SchemaPtr schema_of_columns(const Columns& columns) const {
    arrow::FieldVector fields;
    for (const int column : columns) fields.push_back(arrow::field("", conditions_.column(column).type()));
    return arrow::schema(std::move(fields));
  }

  int root() const { return static_cast<int>(steps_.size()) - 1; }

  // To put a side in the order of its partners would take more time than to make all pairs.
  bool has_few_pairs(const JoinStep& step) const {
    constexpr double kFewPairs = 4;
    return step.rows <= kFewPairs * (steps_[step.build].rows + steps_[step.probe].rows);
  }

  // A correlated subquery is tested in the end, unless an earlier step leaves it far fewer rows.
  void place_subqueries() {
    constexpr double kFarFewer = 0.5;
    subqueries_.resize(steps_.size());
    for (Expression& condition : conditions_.late) {
      const JoinGraph::Inputs inputs = conditions_.inputs_of(condition);
      if (!condition.is_correlated() || condition.is_random() || inputs.empty()) continue;
      int fewest = root();
      for (int step = fewest; step >= 0; step = step_with(inputs, steps_[step])) {
        if (steps_[step].rows < steps_[fewest].rows) fewest = step;
      }
      if (steps_[fewest].rows > kFarFewer * steps_[root()].rows) continue;
      subqueries_[fewest].push_back(condition.as_hint());
      condition = condition.retested_after(subqueries_[fewest].back());
    }
  }

  // The one of the two sides of `step` that has all of `inputs`; -1 if none has.
  int step_with(const JoinGraph::Inputs& inputs, const JoinStep& step) const {
    if (step.input >= 0) return -1;
    for (const int side : {step.build, step.probe}) {
      std::vector<bool> marked(conditions_.inputs.size());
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
  Result<SourcePtr> open_step(int number, const Columns& wanted, const PartnerTests& filters) const {
    const JoinStep& step = steps_[number];
    return open_and_filter(width_, {wanted, subqueries_[number]}, [&](const Columns& columns, RowBound) {
      return step.input >= 0 ? open_input(conditions_.inputs[step.input], columns, filters)
                             : open_pairs(step, columns, filters);
    });
  }

  static Result<SourcePtr> open_input(const Input& input, const Columns& wanted, const PartnerTests& filters) {
    RowRequest request{.conditions = input.conditions, .any_order = true};
    for (const int column : wanted) request.columns.push_back(column - input.first_column);
    for (const auto& [value, test] : filters) {
      const Columns read = value.columns();
      if (read.front() < input.first_column || read.back() >= input.first_column + input.relation->width()) continue;
      const double handled = input.relation->estimate(request.conditions).most_handled;
      if (handled < kLeastRowsToFilter) break;
      request.conditions.push_back(input.over_own_columns(value).meets(test).as_hint());
      // Of several tables below, another one than the column's may be the largest.
      if (!input.relation->table()) continue;
      const double still_handled = input.relation->estimate(request.conditions).most_handled;
      if (still_handled > kMostRowsKept * handled) request.conditions.pop_back();
    }
    return input.relation->open(std::move(request));
  }

  // A join of two steps, while it is put together.
  struct Pairing {
    Join description;
    std::vector<bool> in_build, in_probe;  // by input
    InputColumns build, probe;

    void add_key(const Expression& of_build, const Expression& of_probe) {
      description.build_keys.push_back(build.add(of_build));
      description.probe_keys.push_back(probe.add(of_probe));
    }
  };

  Result<SourcePtr> open_pairs(const JoinStep& step, const Columns& wanted, const PartnerTests& filters) const {
    if (!first_partners_ || &step != &steps_.back()) return open_join(step, wanted, filters, Partners::All);
    const Partners partners = first_partners_->can_be_found ? Partners::First : Partners::All;
    if (!first_partners_->has_to_turn) return open_join(step, wanted, filters, partners);
    // The side that is planned to be the build side has to be the other one if its keys have many copies. Whether they
    // do is no matter of estimates.
    if (has_few_pairs(step)) {
      if (SourcePtr pairs = TRY(open_join(step, wanted, filters, Partners::AllOfFewCopies))) return pairs;
    }
    JoinStep turned = step;
    std::swap(turned.build, turned.probe);
    return open_join(turned, wanted, filters, partners);
  }

  enum class Partners : uint8_t {
    All,
    AllOfFewCopies,  // null where a key of the build side has many rows
    First,           // as `first_partners_` says
  };

  Result<SourcePtr> open_join(const JoinStep& step, const Columns& wanted, const PartnerTests& filters,
                              Partners partners) const {
    constexpr uint64_t kFewCopies = 16;
    const size_t count = conditions_.inputs.size();
    Pairing pairing{.in_build = std::vector<bool>(count),
                    .in_probe = std::vector<bool>(count),
                    .build = InputColumns(width_),
                    .probe = InputColumns(width_)};
    mark_inputs(step.build, pairing.in_build);
    mark_inputs(step.probe, pairing.in_probe);
    pairing.description.any_order = any_order_;
    pairing.description.may_fail_early = true;
    add_equal_columns(pairing, wanted);
    Expressions residual = add_pair_conditions(pairing);
    if (partners != Partners::All) std::ranges::copy(first_partners_->late, std::back_inserter(residual));
    if (partners == Partners::AllOfFewCopies) pairing.description.most_copies = kFewCopies;
    if (partners == Partners::First) add_first_partners(pairing, wanted);
    if (!residual.empty()) pairing.description.residual = Expression::all_of(std::move(residual));
    add_output(pairing, wanted);
    if (partners == Partners::First) {
      if (SourcePtr pairs = TRY(open_few(step, pairing, filters))) return pairs;
    }
    for (size_t input = 0; input < count; ++input) {
      pairing.description.filter_probe |=
          pairing.in_probe[input] && estimates_[input].most_handled >= kLeastRowsToFilter;
    }

    SourcePtr build_rows = TRY(open_step(step.build, pairing.build.columns(), filters));
    const auto open_probe = [&](const PartnerTests& tests) {
      PartnerTests all = filters;
      add_filters(pairing.probe, pairing.in_probe, tests, all);
      return open_step(step.probe, pairing.probe.columns(), all);
    };
    return join(std::move(build_rows), open_probe, std::move(pairing.description), context_);
  }

  // Reads the probe side first, where its few rows thin out the build side. Null where they are not far fewer.
  Result<SourcePtr> open_few(const JoinStep& step, Pairing& pairing, PartnerTests filters) const {
    constexpr double kFarFewer = 8;
    double handled = 0;
    for (size_t input = 0; input < pairing.in_build.size(); ++input) {
      if (pairing.in_build[input]) handled = std::max(handled, estimates_[input].most_handled);
    }
    const double most = handled / kFarFewer;
    if (handled < kLeastRowsToFilter || steps_[step.probe].rows >= most) return nullptr;
    const RowsPtr few = TRY(collect_few(TRY(open_step(step.probe, pairing.probe.columns(), filters)), most, context_));
    if (!few) return nullptr;
    MemoryReservation reservation(context_.budget);
    const PartnerTests tests =
        TRY(tests_of_build_side(pairing.description, few->schema, few->batches, reservation, context_));
    add_filters(pairing.build, pairing.in_build, tests, filters);
    SourcePtr build = TRY(open_step(step.build, pairing.build.columns(), filters));
    const auto open_probe = [&](const PartnerTests&) -> Result<SourcePtr> { return source_of(few); };
    return join(std::move(build), open_probe, std::move(pairing.description), context_);
  }

  void add_equal_columns(Pairing& pairing, const Columns& wanted) const {
    for (const Columns& columns : conditions_.classes) {
      // A wanted column saves reading another.
      const auto key_of = [&](const std::vector<bool>& side) {
        std::optional<int> key;
        for (const int column : columns) {
          if (side[conditions_.input_of[column]] && (!key || std::ranges::count(wanted, column) > 0)) key = column;
        }
        return key;
      };
      const std::optional<int> of_build = key_of(pairing.in_build), of_probe = key_of(pairing.in_probe);
      if (of_build && of_probe) pairing.add_key(conditions_.column(*of_build), conditions_.column(*of_probe));
    }
  }

  // Those that can be tested here for the first time. Returns the ones that are no keys.
  Expressions add_pair_conditions(Pairing& pairing) const {
    const auto &in_build = pairing.in_build, &in_probe = pairing.in_probe;
    const auto is_tested_before = [&](const PairCondition& pair) {
      return all_in(pair.inputs, in_build) || all_in(pair.inputs, in_probe);
    };
    Expressions residual;
    bool all_tested_before = true;
    for (const PairCondition& pair : conditions_.pairs) {
      if (is_tested_before(pair)) continue;
      // A condition that is written before it, and not tested yet, may keep it from failing.
      const bool is_early = pair.is_behind_other || !all_tested_before;
      all_tested_before = false;
      const bool are_here =
          std::ranges::all_of(pair.inputs, [&](int input) { return in_build[input] || in_probe[input]; });
      if (!are_here) continue;
      const auto add_key = [&](const Expression& of_build, const Expression& of_probe) {
        if (is_early) return pairing.add_key(early_key(of_build), early_key(of_probe));
        pairing.add_key(of_build, of_probe);
      };
      if (pair.sides && all_in(pair.side_inputs[0], in_build) && all_in(pair.side_inputs[1], in_probe)) {
        add_key(pair.sides->first, pair.sides->second);
      } else if (pair.sides && all_in(pair.side_inputs[1], in_build) && all_in(pair.side_inputs[0], in_probe)) {
        add_key(pair.sides->second, pair.sides->first);
      } else if (pair.condition.can_fail() && is_early) {
        const ComparedValues values = *pair.condition.as_comparison();
        const Result<NodePtr> early =
            compare(early_key(values.left).root(), values.comparison, early_key(values.right).root());
        residual.push_back(early ? Expression(*early) : pair.condition);
      } else {
        residual.push_back(pair.condition);
      }
    }
    return residual;
  }

  void add_first_partners(Pairing& pairing, const Columns& wanted) const {
    Join& description = pairing.description;
    description.most_partners = first_partners_->most;
    description.keeps_order = first_partners_->keeps_order;
    for (const SortKey& key : first_partners_->order) {
      description.partner_order.push_back({pairing.build.add(key.value), key.descending, key.nulls_first});
    }
    const bool shows_partners =
        std::ranges::any_of(wanted, [&](int column) { return pairing.in_build[conditions_.input_of[column]]; });
    if (first_partners_->most == 1 && !shows_partners) description.type = JoinType::Semi;
  }

  void add_output(Pairing& pairing, const Columns& wanted) const {
    auto& [description, in_build, in_probe, build, probe] = pairing;
    const auto need = [&](int column) { (in_build[conditions_.input_of[column]] ? build : probe).add(column); };
    std::ranges::for_each(wanted, need);
    if (description.residual) std::ranges::for_each(description.residual->columns(), need);

    description.probe_width = static_cast<int>(probe.columns().size());
    Columns in_pair(width_, -1);
    for (int position = 0; const int column : probe.columns()) in_pair[column] = position++;
    for (int position = description.probe_width; const int column : build.columns()) in_pair[column] = position++;
    if (description.residual) description.residual = description.residual->remapped(in_pair);
    for (const int column : wanted) description.output.push_back(in_pair[column]);
    description.output_schema = schema_of_columns(wanted);
  }

  // Adds `tests` of one side, which has these columns and inputs. What holds for a column holds for all that equal it.
  void add_filters(const InputColumns& columns, const std::vector<bool>& in_side, const PartnerTests& tests,
                   PartnerTests& filters) const {
    for (const auto& [value, test] : tests) {
      const Expression sought = value.remapped(columns.columns());
      const int of_class = sought.as_column() ? conditions_.class_of[*sought.as_column()] : -1;
      if (of_class < 0) {
        filters.push_back({sought, test});
        continue;
      }
      for (const int equal : conditions_.classes[of_class]) {
        if (in_side[conditions_.input_of[equal]]) filters.push_back({conditions_.column(equal), test});
      }
    }
  }

  const int width_;
  const bool any_order_;
  QueryContext& context_;
  JoinConditions conditions_;
  std::vector<RowEstimate> estimates_;  // by input
  bool is_empty_ = false;               // since one of the inputs is
  std::vector<JoinStep> steps_;
  std::vector<Expressions> subqueries_;          // that are tested early, by step
  std::optional<FirstPartners> first_partners_;  // that the last step looks for
};

}  // namespace

std::vector<JoinStep> plan_inner_join(const JoinConditions& conditions) {
  return choose_join_order(graph_of(conditions, estimate_inputs(conditions), nullptr), true);
}

Result<SourcePtr> open_inner_join(JoinInputs inputs, const RowRequest& request, QueryContext& context) {
  TRY(context.check_cancelled());
  InnerJoin join(std::move(inputs), request.any_order, context);
  if (request.first) join.look_for(*request.first);
  return join.open(request.columns);
}

}  // namespace corvane
