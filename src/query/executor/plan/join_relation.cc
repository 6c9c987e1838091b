#include "query/executor/plan/join_relation.h"

#include "query/executor/expressions/comparison.h"
#include "query/executor/joins/join.h"
#include "query/executor/operators/materialized_rows.h"
#include "query/executor/plan/inner_join.h"
#include "query/executor/plan/null_safe_equality.h"
#include "query/planner/rewrites.h"

namespace corvane {
namespace {

bool is_inner(JoinType type) { return type == JoinType::Inner || type == JoinType::Cross; }

enum class Side : uint8_t { None, Left, Right, Both };

// Whose columns `expression` reads, when those of the right side begin at `left_width`.
Side side_of(const Expression& expression, int left_width) {
  const Columns read = expression.columns();
  if (read.empty()) return Side::None;
  return read.back() < left_width ? Side::Left : read.front() >= left_width ? Side::Right : Side::Both;
}

// Those by which a planner can estimate.
Expressions uncorrelated(Expressions conditions) {
  std::erase_if(conditions, [](const Expression& condition) { return condition.is_correlated(); });
  return conditions;
}

// The conditions of an outer, SEMI or ANTI join, and those from above, where they are tested.
struct PlacedConditions {
  Expressions left, right;  // before the rows meet
  Expressions left_keys, right_keys;
  Expressions pairs;       // further conditions of ON
  Expressions afterwards;  // on the finished rows
};

// Leaves a condition to the one side that it reads, where that side may be thinned out. Says whether it is done with by
// that: one that may fail is only a hint there.
bool leave_to_side(const Expression& condition, int left_width, bool thins_left, bool thins_right,
                   PlacedConditions& placed) {
  if (condition.is_random() || condition.is_correlated() || !rewrites_enabled()) return false;
  const Side side = side_of(condition, left_width);
  const bool goes_left = thins_left && (side == Side::Left || side == Side::None);
  const bool goes_right = thins_right && (side == Side::Right || side == Side::None);
  if (!goes_left && !goes_right) return false;
  (goes_left ? placed.left : placed.right).push_back(condition.as_hint());
  return !condition.can_fail();
}

// Whether `condition` is an equality of the two sides, by which their rows find each other.
bool add_key(const Expression& condition, int left_width, PlacedConditions& placed) {
  // A key is computed for all rows, so one that may fail must be the only condition so far.
  if (condition.can_fail() && !(placed.pairs.empty() && placed.left_keys.empty())) return false;
  auto sides = condition.as_equality();
  if (!sides) return false;
  auto& [left, right] = *sides;
  if (side_of(left, left_width) == Side::Right) std::swap(left, right);
  if (side_of(left, left_width) != Side::Left || side_of(right, left_width) != Side::Right) return false;
  placed.left_keys.push_back(std::move(left));
  placed.right_keys.push_back(std::move(right));
  return true;
}

// Without a key, each row would be paired with all of the other side. Then a condition on one side becomes one, which
// says whether a row can have partners at all:
//
//   a LEFT JOIN b ON a.x > 1 AND a.y < b.y     has the key `a.x > 1` on the left, and TRUE on the right
void make_keys_of_sides(int left_width, PlacedConditions& placed) {
  Expressions of_left, of_right;
  std::erase_if(placed.pairs, [&](const Expression& condition) {
    const Side side = side_of(condition, left_width);
    if (side == Side::None || side == Side::Both) return false;
    if (condition.can_fail() || condition.is_random() || condition.is_correlated()) return false;
    (side == Side::Left ? of_left : of_right).push_back(condition);
    return true;
  });
  const Expression is_true = Expression::constant(Value::boolean(true));
  if (!of_left.empty()) {
    placed.left_keys.push_back(Expression::all_of(std::move(of_left)));
    placed.right_keys.push_back(is_true);
  }
  if (!of_right.empty()) {
    placed.left_keys.push_back(is_true);
    placed.right_keys.push_back(Expression::all_of(std::move(of_right)));
  }
}

class Joined final : public Relation {
 public:
  Joined(RelationPtr left, RelationPtr right, JoinType type, Expressions conditions, QueryContext& context)
      : Relation(left->width() + (shows_right_side(type) ? right->width() : 0)),
        left_(std::move(left)),
        right_(std::move(right)),
        type_(type),
        conditions_(std::move(conditions)),
        context_(context) {}

  TypePtr type(int column) const override {
    return column < left_->width() ? left_->type(column) : right_->type(column - left_->width());
  }

  // A planner that finds this join below another step plans it only when it is opened.
  RowEstimate make_estimate(const Expressions& conditions) const override {
    PlacedConditions placed;
    Expressions of_pairs = shows_right_side(type_) ? conditions_ : Expressions();
    for (const Expression& condition : conditions) {
      if (!leave_to_side(condition, left_->width(), true, shows_right_side(type_), placed)) {
        of_pairs.push_back(condition);
      }
    }
    in_own_side(placed.right);
    const RowEstimate left = left_->estimate(placed.left);
    if (!shows_right_side(type_)) return guess_rows(left, of_pairs.size() + 1);
    const RowEstimate right = right_->estimate(placed.right);
    RowEstimate joined = estimate_pairs(left.rows, right.rows, of_pairs);
    if (pads_right(type_)) joined.rows = std::max(joined.rows, left.rows);
    if (pads_left(type_)) joined.rows = std::max(joined.rows, right.rows);
    // Popular keys may make many more pairs than that, so a filter is soon worth its price.
    constexpr double kSkew = 8;
    joined.most_handled = std::max({kSkew * joined.rows, left.most_handled, right.most_handled});
    joined.most_read = std::max(left.most_read, right.most_read);
    return joined;
  }
  double distinct_values(const Columns& columns) const override {
    // Many joins in a row ask this again and again.
    if (std::ranges::all_of(columns, [&](int column) { return column < left_->width(); })) {
      return left_->distinct_values(columns);
    }
    const auto [of_left, of_right] = by_side(columns);
    return (of_left.empty() ? 1 : left_->distinct_values(of_left)) *
           (of_right.empty() ? 1 : right_->distinct_values(of_right));
  }

  bool has_one_content(const Columns& columns) const override {
    Columns read = columns;
    if (!add_read_columns(conditions_, read)) return false;
    const auto [of_left, of_right] = by_side(read);
    return left_->has_one_content(of_left) && right_->has_one_content(of_right);
  }

  bool add_to(JoinInputs& join, int first_column) const override {
    if (!is_inner(type_under(join, first_column))) return false;
    join.add_conditions(conditions_, first_column);
    join.add(right_, first_column + left_->width(), {});
    join.add(left_, first_column, {});
    return true;
  }

  std::optional<OuterJoin> as_outer_join(const Expressions& conditions) const override {
    JoinInputs join(width());
    join.add_conditions(conditions, 0);
    const JoinType type = type_under(join, 0);
    if (!pads_left(type) && !pads_right(type)) return std::nullopt;
    if (type == JoinType::Left && wants_unpaired(conditions)) return std::nullopt;
    if (std::ranges::any_of(conditions_, &Expression::can_fail)) return std::nullopt;
    PlacedConditions placed = place(type, conditions);
    Expressions on = std::move(placed.pairs);
    for (size_t key = 0; key < placed.left_keys.size(); ++key) {
      const Result<Expression> equal = Expression::equality(placed.left_keys[key], placed.right_keys[key]);
      if (!equal) return std::nullopt;
      on.push_back(*equal);
    }
    in_own_side(placed.right);
    RelationPtr left = filtered(left_, std::move(placed.left)), right = filtered(right_, std::move(placed.right));
    const double rows = estimate_pairs(left->estimate_rows({}), right->estimate_rows({}), on);
    return OuterJoin{type, std::move(left), std::move(right), std::move(on), std::move(placed.afterwards), rows};
  }

  Result<SourcePtr> open(RowRequest request) const override {
    JoinInputs join(width());
    join.add_conditions(request.conditions, 0);
    const JoinType type = type_under(join, 0);
    if (type == JoinType::Left && wants_unpaired(request.conditions)) return unpaired()->open(std::move(request));
    if (!is_inner(type)) return open_outer(type, std::move(request));
    add_to(join, 0);
    SchemaPtr schema = schema_of(request.columns, *this);
    return deferred(std::move(schema),
                    [join = std::move(join), request = std::move(request), &context = context_]() mutable {
                      return open_inner_join(std::move(join), request, context);
                    });
  }

 private:
  // Each column by its number in its own side.
  std::pair<Columns, Columns> by_side(const Columns& columns) const {
    std::pair<Columns, Columns> sides;
    for (const int column : columns) {
      column < left_->width() ? sides.first.push_back(column) : sides.second.push_back(column - left_->width());
    }
    return sides;
  }

  // What the join comes to, given what the conditions above it turn away.
  JoinType type_under(const JoinInputs& join, int first_column) const {
    if (!rewrites_enabled() || !shows_right_side(type_) || is_inner(type_)) return type_;
    const bool left_may_be_padded = pads_left(type_) && !join.turn_away_nulls(first_column, types_of(*left_));
    const bool right_may_be_padded =
        pads_right(type_) && !join.turn_away_nulls(first_column + left_->width(), types_of(*right_));
    if (left_may_be_padded) return right_may_be_padded ? JoinType::Full : JoinType::Right;
    return right_may_be_padded ? JoinType::Left : JoinType::Inner;
  }

  // Whether one of the conditions on a LEFT JOIN keeps only rows without a partner: it asks for a NULL on the right side
  // where ON can't hold for one.
  //
  //   a LEFT JOIN b ON a.id = b.id … WHERE b.id IS NULL
  bool wants_unpaired(const Expressions& conditions) const {
    return rewrites_enabled() && std::ranges::any_of(conditions, [&](const Expression& condition) {
             const std::optional<NullTest> test = as_null_test(*condition.root());
             if (!test || !test->wants_null || test->column < left_->width()) return false;
             JoinInputs on(width());
             on.add_conditions(conditions_, 0);
             return on.turn_away_nulls(test->column, {type(test->column)});
           });
  }

  // The rows of the left side without a partner, with NULLs for the right one.
  RelationPtr unpaired() const {
    Expressions padding;
    for (const TypePtr& type : types_of(*right_)) padding.emplace_back(null_of(type));
    return extended(joined(left_, right_, JoinType::Anti, conditions_, context_), std::move(padding));
  }

  // How many of the pairs of so many rows meet `conditions`.
  double estimate_pairs(double left, double right, const Expressions& conditions) const {
    double values = 1;
    size_t others = 0;
    for (const Expression& condition : conditions) {
      const std::optional<ComparedValues> sides = condition.as_comparison();
      if (!sides || sides->comparison != Comparison::Eq) {
        ++others;
        continue;
      }
      const auto values_of = [&](const Expression& side) {
        const std::optional<int> column = side.as_column();
        return column ? distinct_values({*column}) : 1;
      };
      values *= std::max({values_of(sides->left), values_of(sides->right), 1.0});
    }
    // A composite key has at most as many values as one side has rows.
    return guess_rows(left * right / std::clamp(values, 1.0, std::max({left, right, 1.0})), others).rows;
  }

  void in_own_side(Expressions& of_right) const {
    Columns own(left_->width() + right_->width());
    std::iota(own.begin(), own.end(), -left_->width());
    for (Expression& condition : of_right) condition = condition.remapped(own);
  }

  // Whether a row of one side has hardly more than one partner, by columns that are equal.
  bool has_unique_key() const {
    const auto is_unique = [&](int column) {
      const int of_right = column - left_->width();
      return of_right < 0 ? left_->is_nearly_unique(column) : right_->is_nearly_unique(of_right);
    };
    return std::ranges::any_of(conditions_, [&](const Expression& condition) {
      const auto sides = condition.as_equality();
      const std::optional<int> a = sides ? sides->first.as_column() : std::nullopt;
      const std::optional<int> b = sides ? sides->second.as_column() : std::nullopt;
      return a && b && (*a < left_->width()) != (*b < left_->width()) && (is_unique(*a) || is_unique(*b));
    });
  }

  PlacedConditions place(JoinType type, const Expressions& from_above) const {
    PlacedConditions placed;
    const int left_width = left_->width();
    // ON can't thin out a side whose rows come also without a partner; WHERE not one that is padded with NULLs.
    const bool keeps_left = pads_right(type) || type == JoinType::Anti;
    for (const Expression& condition : conditions_) {
      if (leave_to_side(condition, left_width, !keeps_left, !pads_left(type), placed)) continue;
      Expressions equalities = rewrites_enabled() ? null_safe_equality(condition) : Expressions();
      if (equalities.empty() || has_unique_key()) equalities = {condition};
      for (const Expression& equality : equalities) {
        if (!add_key(equality, left_width, placed)) placed.pairs.push_back(equality);
      }
    }
    if (placed.left_keys.empty() && rewrites_enabled()) make_keys_of_sides(left_width, placed);
    for (const Expression& condition : from_above) {
      // No row of the left side has less than one in a LEFT JOIN, so a subquery is tested least often before it.
      if (type == JoinType::Left && condition.is_correlated() && !condition.is_random() && rewrites_enabled() &&
          side_of(condition, left_width) == Side::Left) {
        placed.left.push_back(condition.as_hint());
        placed.afterwards.push_back(condition.retested_after(placed.left.back()));
        continue;
      }
      if (!leave_to_side(condition, left_width, !pads_left(type), type == JoinType::Right, placed)) {
        placed.afterwards.push_back(condition);
      }
    }
    return placed;
  }

  Result<SourcePtr> open_outer(JoinType type, RowRequest request) const {
    PlacedConditions placed = place(type, request.conditions);
    RowRequest finished{std::move(request.columns), std::move(placed.afterwards)};
    const bool any_order = request.any_order, shows_order = request.shows_order;
    return open_and_filter(width(), std::move(finished), [&](const Columns& columns, RowBound) -> Result<SourcePtr> {
      auto self = std::static_pointer_cast<const Joined>(shared_from_this());
      return deferred(schema_of(columns, *this),
                      [self, type, columns, placed = std::move(placed), any_order, shows_order]() mutable {
                        return self->open_pairs(type, columns, std::move(placed), any_order, shows_order);
                      });
    });
  }

  // One side of a join that is no inner join.
  struct Role {
    RelationPtr relation;
    Columns columns;
    Expressions conditions, keys;
    bool any_order;

    Result<SourcePtr> open(const Expressions& further = {}) const {
      RowRequest request{.columns = columns, .conditions = conditions, .any_order = any_order};
      std::ranges::copy(further, std::back_inserter(request.conditions));
      return relation->open(std::move(request));
    }
    RowEstimate estimate() const { return relation->estimate(uncorrelated(conditions)); }
  };

  // How many of the rows that an outer join keeps are worth building on; nothing if they seem to be more.
  //
  // As the probe side they come in their order. Where that doesn't matter, building on them is less work if they are
  // fewer. Where it only shows, to hold a side that is far larger is too high a price for it.
  RowBound most_kept_rows(JoinType type, const PlacedConditions& placed, bool any_order) const {
    constexpr double kFewer = 2, kFarFewer = 16;
    if ((type != JoinType::Left && type != JoinType::Right) || placed.left_keys.empty() || !rewrites_enabled()) {
      return std::nullopt;
    }
    double kept = left_->estimate_rows(uncorrelated(placed.left)), others = right_->estimate_rows(placed.right);
    if (type == JoinType::Right) std::swap(kept, others);
    const double most = others / (any_order ? kFewer : kFarFewer);
    return others >= kLeastRowsToFilter && kept < most ? RowBound(static_cast<uint64_t>(most)) : std::nullopt;
  }

  Result<SourcePtr> open_pairs(JoinType type, const Columns& columns, PlacedConditions placed, bool any_order,
                               bool shows_order) const {
    in_own_side(placed.right);
    in_own_side(placed.right_keys);
    if (const RowBound most = any_order || shows_order ? most_kept_rows(type, placed, any_order) : std::nullopt) {
      if (SourcePtr pairs = TRY(build_and_probe(type, columns, placed, any_order, most))) return pairs;
    }
    return build_and_probe(type, columns, std::move(placed), any_order, {});
  }

  // Builds on the rows that an outer join keeps, unless these are more than `most_kept`: then it is null. Without a
  // number the other side is the build side.
  Result<SourcePtr> build_and_probe(JoinType type, const Columns& columns, PlacedConditions placed, bool any_order,
                                    RowBound most_kept) const {
    const int left_width = left_->width(), pair_width = left_width + right_->width();
    const bool builds_on_kept = most_kept.has_value();
    const bool swapped = (type == JoinType::Right) != builds_on_kept;

    Join description{.type = builds_on_kept ? JoinType::Right
                             : swapped      ? JoinType::Left
                                            : type,
                     .output_schema = schema_of(columns, *this),
                     .any_order = any_order,
                     .most_build_rows = most_kept};
    InputColumns left(left_width), right(right_->width());
    for (Expression& key : placed.left_keys) key = left.add(key);
    for (Expression& key : placed.right_keys) key = right.add(key);
    Columns paired = columns;
    if (!placed.pairs.empty()) {
      description.residual = Expression::all_of(std::move(placed.pairs));
      std::ranges::copy(description.residual->columns(), std::back_inserter(paired));
    }
    for (const int column : paired) column < left_width ? left.add(column) : right.add(column - left_width);

    Role probe{left_, left.columns(), std::move(placed.left), std::move(placed.left_keys), any_order};
    Role build{right_, right.columns(), std::move(placed.right), std::move(placed.right_keys), any_order};
    if (swapped) std::swap(probe, build);
    description.probe_width = static_cast<int>(probe.columns.size());
    Columns in_pair(pair_width, -1);
    const auto number = [&](const InputColumns& side, int first_column, int first_position) {
      for (size_t i = 0; i < side.columns().size(); ++i) {
        in_pair[first_column + side.columns()[i]] = first_position + static_cast<int>(i);
      }
    };
    number(left, 0, swapped ? description.probe_width : 0);
    number(right, left_width, swapped ? 0 : description.probe_width);
    if (description.residual) description.residual = description.residual->remapped(in_pair);
    for (const int column : columns) description.output.push_back(in_pair[column]);
    description.probe_keys = probe.keys;
    description.build_keys = build.keys;
    return join_roles(probe, build, std::move(description));
  }

  Result<SourcePtr> join_roles(const Role& probe, const Role& build, Join description) const {
    constexpr double kFarFewer = 8;
    const bool has_condition = !probe.keys.empty() || description.residual;
    const bool may_filter = rewrites_enabled() && has_condition && description.type != JoinType::Full;
    const bool keeps_build_rows = description.type == JoinType::Right;
    const RowEstimate of_build = may_filter ? build.estimate() : 0, of_probe = may_filter ? probe.estimate() : 0;
    const double few = of_build.most_handled / kFarFewer;
    if (!keeps_build_rows && of_build.most_handled >= kLeastRowsToFilter && of_probe.rows < few) {
      // The few rows that are kept come first, and what they say of partners thins out the build side.
      if (const RowsPtr rows = TRY(collect_few(TRY(probe.open()), few, context_))) {
        MemoryReservation reservation(context_.budget);
        const PartnerTests tests =
            TRY(tests_of_build_side(description, rows->schema, rows->batches, reservation, context_));
        SourcePtr matching = TRY(build.open(conditions_of(build, tests)));
        return join(
            std::move(matching), [&](const PartnerTests&) -> Result<SourcePtr> { return source_of(rows); },
            std::move(description), context_);
      }
    }
    const bool drops_unmatched = description.type == JoinType::Semi || keeps_build_rows;
    description.filter_probe = may_filter && drops_unmatched && of_probe.most_handled >= kLeastRowsToFilter;
    const auto open_probe = [&](const PartnerTests& tests) { return probe.open(conditions_of(probe, tests)); };
    return join(TRY(build.open()), open_probe, std::move(description), context_);
  }

  // `tests` over the columns of the relation of `role`.
  static Expressions conditions_of(const Role& role, const PartnerTests& tests) {
    Expressions conditions;
    for (const auto& [value, test] : tests) {
      conditions.push_back(value.remapped(role.columns).meets(test).as_hint());
    }
    return conditions;
  }

  RelationPtr left_, right_;
  JoinType type_;
  Expressions conditions_;
  QueryContext& context_;
};

}  // namespace

RelationPtr joined(RelationPtr left, RelationPtr right, JoinType type, Expressions conditions, QueryContext& context) {
  return std::make_shared<Joined>(std::move(left), std::move(right), type, std::move(conditions), context);
}

}  // namespace corvane
