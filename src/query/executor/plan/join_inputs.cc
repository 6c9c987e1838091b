#include "query/executor/plan/join_inputs.h"

#include <numeric>

#include "query/executor/expressions/operand.h"

namespace corvane {
namespace {

// The value of `expression` in a row of NULLs; null unless it reads some of the columns from `first_column` on, of which
// `types` has one each, and no others.
ArrayPtr value_in_padding(const Expression& expression, int width, int first_column,
                          const std::vector<TypePtr>& types) {
  const Columns read = expression.columns();
  if (read.empty() || read.front() < first_column || read.back() >= first_column + std::ssize(types)) return nullptr;
  if (expression.has_subquery() || expression.is_random()) return nullptr;
  InputColumns needed(width);
  const Expression over_row = needed.add(expression);
  arrow::ArrayVector nulls;
  arrow::FieldVector fields;
  for (const int column : needed.columns()) {
    const TypePtr& type = types[column - first_column];
    const Result<ArrayPtr> null = single_row(type, {});
    if (!null) return nullptr;
    nulls.push_back(*null);
    fields.push_back(arrow::field("", type));
  }
  return over_row.evaluate(make_batch(arrow::schema(std::move(fields)), 1, std::move(nulls))).value_or(nullptr);
}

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

bool JoinInputs::turn_away_nulls(int first_column, const std::vector<TypePtr>& types) const {
  const auto value_of_padding = [&](const Expression& expression) {
    return value_in_padding(expression, width_, first_column, types);
  };
  return std::ranges::any_of(conditions_, [&](const Expression& condition) {
    if (const ArrayPtr value = value_of_padding(condition)) {
      return value->IsNull(0) || !static_cast<const arrow::BooleanArray&>(*value).Value(0);
    }
    const std::optional<ComparedValues> sides = condition.as_comparison();
    if (!sides) return false;
    const auto is_null = [&](const Expression& side) {
      const ArrayPtr value = value_of_padding(side);
      return value && value->IsNull(0);
    };
    return is_null(sides->left) || is_null(sides->right);
  });
}

ArrayPtr value_in_padding(const Expression& expression, int width, int first_column, const Relation& relation) {
  return value_in_padding(expression, width, first_column, types_of(relation));
}

bool is_null_in_padding(const Expression& expression, int width, int first_column, const Relation& relation) {
  const ArrayPtr value = value_in_padding(expression, width, first_column, relation);
  return value && value->IsNull(0);
}

}  // namespace corvane
