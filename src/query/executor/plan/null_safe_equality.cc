#include "query/executor/plan/null_safe_equality.h"

#include "query/executor/expressions/choice.h"
#include "query/executor/expressions/comparison.h"

namespace corvane {
namespace {

// Any value of the type will do.
std::optional<Value> value_in_place_of_null(const arrow::DataType& type) {
  switch (type.id()) {
    case arrow::Type::BOOL:
      return Value::boolean(false);
    case arrow::Type::INT64:
      return Value::int64(0);
    case arrow::Type::DOUBLE:
      return Value::float64(0);
    case arrow::Type::STRING:
      return Value::string("");
    case arrow::Type::DATE32:
      return Value::date(0);
    case arrow::Type::TIMESTAMP:
      return Value::timestamp(0);
    default:
      return std::nullopt;
  }
}

Result<Expression> without_null(const Expression& column) {
  std::optional<Value> value = value_in_place_of_null(*column.type());
  if (!value) return unsupported("No value stands for NULL in a column of this type");
  std::vector<Branch> branches(2);
  branches[0].value = column.root();
  branches[1].value = constant(*std::move(value));
  return Expression(TRY(choice("COALESCE", std::move(branches))));
}

// Of a branch that only says that two columns are NULL, the test of `column`.
std::optional<Expression> null_test_of(int column, const Expressions& tests) {
  const auto found = std::ranges::find_if(tests, [&](const Expression& test) {
    const std::optional<NullTest> about = as_null_test(*test.root());
    return about && about->wants_null && about->column == column;
  });
  return found == tests.end() ? std::nullopt : std::optional(*found);
}

Result<Expressions> equalities(const Expression& equality, const Expressions& tests) {
  const std::optional<ComparedValues> compared = equality.as_comparison();
  if (!compared || compared->comparison != Comparison::Eq || tests.size() != 2) return Expressions();
  const std::optional<int> left = compared->left.as_column(), right = compared->right.as_column();
  if (!left || !right || left == right) return Expressions();
  const std::optional<Expression> left_test = null_test_of(*left, tests), right_test = null_test_of(*right, tests);
  if (!left_test || !right_test) return Expressions();
  return Expressions{
      TRY(Expression::equality(TRY(without_null(compared->left)), TRY(without_null(compared->right)))),
      TRY(Expression::equality(*left_test, *right_test)),
  };
}

}  // namespace

Expressions null_safe_equality(const Expression& condition) {
  const Expressions branches = condition.disjuncts();
  if (branches.size() != 2) return {};
  for (const size_t first : {0, 1}) {
    const Result<Expressions> found = equalities(branches[first], branches[1 - first].conjuncts());
    if (found && !found->empty()) return *found;
  }
  return {};
}

}  // namespace corvane
