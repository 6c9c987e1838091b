#include "query/executor/plan/join_conditions.h"

#include <numeric>
#include <set>

#include "query/executor/plan/null_safe_equality.h"
#include "query/planner/rewrites.h"

namespace corvane {
namespace {

class ConditionSorter {
 public:
  explicit ConditionSorter(JoinConditions& all) : all_(all) {}

  void sort(const Expressions& conditions) {
    if (rewrites_enabled()) {
      for (const Expression& condition : conditions) place(condition);
      take_null_safe_keys();
      complete_classes();
      number_by_input();
      take_keys_of_subqueries();
    } else {
      for (const Expression& condition : conditions) place_as_written(condition);
    }
  }

 private:
  void place(const Expression& condition) {
    if (condition.is_random() || condition.is_correlated()) return all_.late.push_back(condition);
    const JoinGraph::Inputs inputs = all_.inputs_of(condition);
    if (inputs.size() <= 1) {
      Expressions& early = all_.inputs[inputs.empty() ? 0 : inputs[0]].conditions;
      early.push_back(condition.as_hint());
      if (condition.can_fail()) all_.late.push_back(condition.retested_after(early.back()));
      return;
    }
    const bool bounds = is_bound(condition, inputs);
    if (!add_equality(condition, inputs)) {
      if (condition.can_fail() && !bounds) {
        all_.late.push_back(condition);
      } else {
        all_.pairs.push_back(
            {.condition = condition, .inputs = inputs, .is_behind_other = is_behind_other(), .is_bound = bounds});
      }
    }
    derive_from_branches(condition, inputs);
  }

  // Only the equalities that can't fail become keys. Everything else is tested in the end.
  void place_as_written(const Expression& condition) {
    const JoinGraph::Inputs inputs = all_.inputs_of(condition);
    if (condition.can_fail() || condition.is_random() || inputs.size() < 2 || !add_equality(condition, inputs)) {
      all_.late.push_back(condition);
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
    JoinGraph::Inputs left_inputs = all_.inputs_of(sides->first), right_inputs = all_.inputs_of(sides->second);
    const bool are_apart =
        left_inputs.size() + right_inputs.size() == inputs.size() && !left_inputs.empty() && !right_inputs.empty();
    if (!are_apart) return false;
    all_.pairs.push_back({condition, inputs, std::move(sides), {left_inputs, right_inputs}, is_behind_other()});
    return true;
  }

  // A comparison that takes NULL for a value becomes two keys, unless another one leaves few pairs to be tested.
  void take_null_safe_keys() {
    for (PairCondition& pair : std::exchange(all_.pairs, {})) {
      const Expressions equalities = null_safe_equality(pair.condition);
      if (equalities.empty() || have_unique_key(pair.inputs)) {
        all_.pairs.push_back(std::move(pair));
      } else {
        for (const Expression& equality : equalities) place(equality);
      }
    }
  }

  // Whether a row of one of `inputs` has hardly more than one partner in the other, by columns that are equal.
  bool have_unique_key(const JoinGraph::Inputs& inputs) const {
    return std::ranges::any_of(all_.classes, [&](const Columns& columns) {
      std::set<int> met;
      for (const int column : columns) met.insert(all_.input_of[column]);
      return std::ranges::includes(met, inputs) && std::ranges::any_of(columns, [&](int column) {
               const int number = all_.input_of[column];
               const JoinConditions::Input& input = all_.inputs[number];
               return std::ranges::binary_search(inputs, number) &&
                      input.relation->is_nearly_unique(column - input.first_column);
             });
    });
  }

  // A correlated subquery is best tested in the end, on few rows. But where no other condition keeps down the pairs of
  // `o.id = (SELECT MAX(z.id) FROM o z WHERE z.cid = c.id)`, those would be all of `c` and `o`. As a key it is computed
  // for each row of `c` instead.
  void take_keys_of_subqueries() {
    for (const Expression& condition : std::exchange(all_.late, {})) {
      const JoinGraph::Inputs inputs = all_.inputs_of(condition);
      const bool may_be_key = condition.is_correlated() && !condition.is_random() && !are_connected(inputs) &&
                              !others_leave_few_pairs(condition, inputs);
      if (!may_be_key || !add_equality(condition, inputs)) all_.late.push_back(condition);
    }
  }

  // Whether other conditions on `inputs` seem to leave a row so few partners that to make these pairs takes less time than
  // to run the subquery for the row.
  bool others_leave_few_pairs(const Expression& equality, const JoinGraph::Inputs& inputs) const {
    constexpr double kPairsPerSubquery = 4;
    const auto sides = equality.as_equality();
    const size_t others =
        std::ranges::count_if(all_.pairs, [&](const PairCondition& pair) { return pair.inputs == inputs; });
    if (!sides || others == 0) return false;
    double partners = 1;
    for (const int input : all_.inputs_of(sides->first.is_correlated() ? sides->second : sides->first)) {
      partners *= all_.inputs[input].relation->estimate_rows(all_.inputs[input].conditions);
    }
    return guess_rows(partners, others).rows <= kPairsPerSubquery;
  }

  // Whether equalities lead from each of `inputs` to all others, perhaps by way of further ones.
  bool are_connected(const JoinGraph::Inputs& inputs) const {
    if (inputs.empty()) return true;
    std::vector<JoinGraph::Inputs> links;
    for (const Columns& columns : all_.classes) {
      JoinGraph::Inputs& link = links.emplace_back();
      for (const int column : columns) link.push_back(all_.input_of[column]);
    }
    for (const PairCondition& pair : all_.pairs) {
      if (pair.sides) links.push_back(pair.inputs);
    }
    std::set<int> reached = {inputs[0]};
    for (size_t known = 0; known < reached.size();) {
      known = reached.size();
      for (const JoinGraph::Inputs& link : links) {
        const bool is_reached = std::ranges::any_of(link, [&](int input) { return reached.contains(input); });
        if (is_reached) reached.insert(link.begin(), link.end());
      }
    }
    return std::ranges::includes(reached, inputs);
  }

  bool is_behind_other() const { return !all_.late.empty() || !all_.classes.empty(); }

  bool is_bound(const Expression& condition, const JoinGraph::Inputs& inputs) const {
    const std::optional<ComparedValues> compared = condition.as_comparison();
    if (!compared || compared->comparison == Comparison::NotEq) return false;
    const size_t left = all_.inputs_of(compared->left).size(), right = all_.inputs_of(compared->right).size();
    return left > 0 && right > 0 && left + right == inputs.size();
  }

  void make_equal(int a, int b) {
    if (all_.class_of[a] < 0) std::swap(a, b);
    if (all_.class_of[a] < 0) {
      all_.class_of[a] = static_cast<int>(all_.classes.size());
      all_.classes.push_back({a});
    }
    const int kept = all_.class_of[a], other = all_.class_of[b];
    if (other == kept) return;
    const Columns joining = other < 0 ? Columns{b} : std::exchange(all_.classes[other], {});
    for (const int column : joining) {
      all_.class_of[column] = kept;
      all_.classes[kept].push_back(column);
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
                             [&](const Expression& term) { return all_.inputs_of(term) == JoinGraph::Inputs{input}; });
        if (own.empty()) break;
        implied.push_back(Expression::all_of(std::move(own)));
      }
      if (implied.size() == terms.size()) {
        all_.inputs[input].conditions.push_back(Expression::any_of(std::move(implied)).as_hint());
      }
    }
    for (const Expression& term : terms[0]) {
      const auto columns = equal_columns(term);
      const bool is_shared = columns && std::ranges::all_of(terms, [&](const Expressions& branch) {
                               return std::ranges::any_of(
                                   branch, [&](const Expression& other) { return equal_columns(other) == columns; });
                             });
      if (is_shared) add_equality(term, all_.inputs_of(term));
    }
  }

  // Of any type that can be compared, the lower number first.
  static std::optional<std::pair<int, int>> equal_columns(const Expression& condition) {
    const std::optional<ComparedValues> compared = condition.as_comparison();
    if (!compared || compared->comparison != Comparison::Eq) return std::nullopt;
    const std::optional<int> left = compared->left.as_column(), right = compared->right.as_column();
    if (!left || !right) return std::nullopt;
    return std::pair(std::min(*left, *right), std::max(*left, *right));
  }

  // What holds for one column of a class holds for all.
  void complete_classes() {
    for (Columns& columns : all_.classes) std::ranges::sort(columns);
    std::vector<std::pair<int, Expression>> copies;  // an input and a condition on it
    for (size_t input = 0; input < all_.inputs.size(); ++input) {
      const size_t written = all_.inputs[input].conditions.size();
      for (size_t i = 0; i < written; ++i) {
        const Expression condition = all_.inputs[input].conditions[i];
        const Columns read = condition.columns();
        if (read.size() != 1 || all_.class_of[read[0]] < 0 || condition.has_subquery()) continue;
        for (const int equal : all_.classes[all_.class_of[read[0]]]) {
          if (all_.input_of[equal] == static_cast<int>(input)) continue;
          Columns moved(all_.input_of.size(), -1);
          moved[read[0]] = equal;
          copies.emplace_back(all_.input_of[equal], condition.remapped(moved));
        }
      }
    }
    for (auto& [input, condition] : copies) all_.inputs[input].conditions.push_back(std::move(condition));
    // Joins compare one column of a class on each side, so those of one input have to be equal before.
    for (const Columns& columns : all_.classes) {
      for (size_t i = 1; i < columns.size(); ++i) {
        const int input = all_.input_of[columns[i]];
        if (input != all_.input_of[columns[i - 1]]) continue;
        const Result<Expression> equal = Expression::equality(all_.column(columns[i - 1]), all_.column(columns[i]));
        if (equal) all_.inputs[input].conditions.push_back(*equal);
      }
    }
  }

  // From then on, conditions on one input are over its own columns.
  void number_by_input() {
    for (JoinConditions::Input& input : all_.inputs) {
      for (Expression& condition : input.conditions) condition = input.over_own_columns(condition);
    }
  }

  JoinConditions& all_;
};

}  // namespace

JoinConditions::JoinConditions(JoinInputs join) {
  std::ranges::reverse(join.inputs());  // the last one was added first
  for (JoinInputs::Input& input : join.inputs()) {
    inputs.push_back({std::move(input.relation), input.first_column});
    input_of.insert(input_of.end(), inputs.back().relation->width(), static_cast<int>(inputs.size()) - 1);
  }
  class_of.assign(input_of.size(), -1);
  ConditionSorter(*this).sort(join.conditions());
}

Expression JoinConditions::Input::over_own_columns(const Expression& expression) const {
  Columns own(first_column + relation->width());
  std::iota(own.begin() + first_column, own.end(), 0);
  return expression.remapped(own);
}

Expression JoinConditions::column(int column) const {
  const Input& input = inputs[input_of[column]];
  return Expression::column(column, input.relation->type(column - input.first_column));
}

JoinGraph::Inputs JoinConditions::inputs_of(const Expression& expression) const {
  JoinGraph::Inputs read;
  for (const int column : expression.columns()) {
    if (read.empty() || read.back() != input_of[column]) read.push_back(input_of[column]);
  }
  return read;
}

}  // namespace corvane
