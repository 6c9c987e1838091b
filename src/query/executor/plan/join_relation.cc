#include "query/executor/plan/join_relation.h"

#include <numeric>

#include "query/executor/joins/join.h"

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

// An equality of the two sides becomes a key, so that `FROM a, b WHERE a.k = b.k` is no product either.
void add_condition(JoinTerms& terms, Expression condition, int left_width) {
  if (auto sides = condition.as_equality()) {
    auto& [left, right] = *sides;
    if (side_of(left, left_width) == Side::Right) std::swap(left, right);
    if (side_of(left, left_width) == Side::Left && side_of(right, left_width) == Side::Right) {
      terms.left_keys.push_back(std::move(left));
      return terms.right_keys.push_back(std::move(right));
    }
  }
  terms.conditions.push_back(std::move(condition));
}

struct PlacedConditions {
  Expressions left, right, pairs;
};

// Each condition goes to the one side that it reads, where that is allowed.
void place(Expressions conditions, int left_width, bool left_allowed, bool right_allowed, PlacedConditions& placed,
           Expressions& others) {
  for (Expression& condition : conditions) {
    const Side side = condition.is_random() ? Side::Both : side_of(condition, left_width);
    const bool goes_left = left_allowed && (side == Side::Left || side == Side::None);
    const bool goes_right = right_allowed && (side == Side::Right || side == Side::None);
    (goes_left ? placed.left : goes_right ? placed.right : others).push_back(std::move(condition));
  }
}

class Joined final : public Relation {
 public:
  Joined(RelationPtr left, RelationPtr right, JoinTerms terms, QueryContext& context)
      : Relation(left->width() + (shows_right_side(terms.type) ? right->width() : 0)),
        left_(std::move(left)),
        right_(std::move(right)),
        terms_(std::move(terms)),
        context_(context) {}

  Result<SourcePtr> open(RowRequest request) const override {
    const JoinType type = terms_.type;
    PlacedConditions placed;
    // ON cannot thin out a side whose rows come also without a partner; WHERE not one that is padded with NULLs.
    const bool keeps_left = type == JoinType::Left || type == JoinType::Full || type == JoinType::Anti;
    place(terms_.conditions, left_->width(), !keeps_left, !pads_left(type), placed, placed.pairs);
    Expressions afterwards;
    place(std::move(request.conditions), left_->width(), !pads_left(type), is_inner(type) || type == JoinType::Right,
          placed, is_inner(type) ? placed.pairs : afterwards);
    return open_and_filter(width(), {std::move(request.columns), std::move(afterwards)},
                           [&](const Columns& columns, RowBound) { return open_pairs(columns, std::move(placed)); });
  }

 private:
  Result<SourcePtr> open_pairs(const Columns& columns, PlacedConditions placed) const {
    const int left_width = left_->width();
    Columns in_own_side(left_width + right_->width());
    std::iota(in_own_side.begin(), in_own_side.end(), -left_width);

    JoinTerms terms{terms_.type, terms_.left_keys, terms_.right_keys};
    for (Expression& condition : placed.pairs) add_condition(terms, std::move(condition), left_width);

    InputColumns left(left_width), right(right_->width());
    Join description{.type = terms_.type};
    if (is_inner(terms_.type)) description.type = terms.left_keys.empty() ? JoinType::Cross : JoinType::Inner;
    for (const Expression& key : terms.left_keys) description.left_keys.push_back(left.add(key));
    for (const Expression& key : terms.right_keys)
      description.right_keys.push_back(right.add(key.remapped(in_own_side)));
    for (Expression& condition : placed.right) condition = condition.remapped(in_own_side);

    Columns paired = columns;
    if (!terms.conditions.empty()) {
      description.residual = Expression::all_of(std::move(terms.conditions));
      std::ranges::copy(description.residual->columns(), std::back_inserter(paired));
    }
    // The left side first: the right one's columns stand behind all of its.
    Columns in_pair(in_own_side.size(), -1);
    for (const int column : paired) {
      if (column < left_width) in_pair[column] = left.add(column);
    }
    for (const int column : paired) {
      if (column >= left_width) in_pair[column] = std::ssize(left.columns()) + right.add(in_own_side[column]);
    }
    if (description.residual) description.residual = description.residual->remapped(in_pair);
    for (const int column : columns) description.output.push_back(in_pair[column]);

    SourcePtr left_rows = TRY(left_->open({left.columns(), std::move(placed.left)}));
    SourcePtr right_rows = TRY(right_->open({right.columns(), std::move(placed.right)}));
    return join(std::move(left_rows), std::move(right_rows), std::move(description), context_);
  }

  RelationPtr left_, right_;
  JoinTerms terms_;
  QueryContext& context_;
};

}  // namespace

RelationPtr joined(RelationPtr left, RelationPtr right, JoinTerms terms, QueryContext& context) {
  return std::make_shared<Joined>(std::move(left), std::move(right), std::move(terms), context);
}

}  // namespace corvane
