// Comparisons. Numbers compare by true value, booleans as 0 and 1, text beside a date as a date, a date beside an
// integer as its number. NULL and NaN give NULL. Vectors, lists and other pairs of types are refused when the
// comparison is bound.
#pragma once

#include "data/predicates/column_predicate.h"
#include "query/executor/expressions/node.h"

namespace corvane {

// One operand against constants, by the same test that a scan would run.
class TestNode final : public Node {
 public:
  static constexpr Kind kKind = Kind::Test;

  TestNode(NodePtr operand, ColumnPredicate test, NodePtr equal_to);

  const NodePtr& operand() const { return children()[0]; }
  ColumnPredicate test(bool wanted) const { return wanted ? test_ : test_.negated(); }
  // The constant, when the test is an equality.
  const Value* equal_to() const { return equal_to_ ? constant_of(equal_to_) : nullptr; }

  Result<Operand> evaluate(const Rows& rows) const override;
  Result<Bitmap> rows_that_are(bool wanted, const Rows& rows) const override;

 private:
  ColumnPredicate test_;
  NodePtr equal_to_;
};

// `column IS NULL`, or IS NOT NULL.
struct NullTest {
  int column;
  bool wants_null;
};
// `nullopt` for any other expression.
std::optional<NullTest> as_null_test(const Node& node);

// Two operands of one type, or an integer and a float, of which neither is a constant when it is bound.
class ComparisonNode final : public Node {
 public:
  static constexpr Kind kKind = Kind::Comparison;

  ComparisonNode(NodePtr left, Comparison comparison, NodePtr right);

  Comparison comparison() const { return comparison_; }
  Result<Operand> evaluate(const Rows& rows) const override;

 private:
  Comparison comparison_;
};

using NodePair = std::pair<NodePtr, NodePtr>;

// `value` as what it means beside a column of `type`: text is read as the number, date or timestamp that it has to be.
// `column` names the column in the error; it is empty for any other operand.
Result<Value> coerce_literal(const Value& value, const arrow::DataType& type, std::string_view column);

Result<NodePtr> compare(NodePtr left, Comparison comparison, NodePtr right);
Result<NodePtr> between(NodePtr operand, NodePtr low, NodePtr high);
Result<NodePtr> in_list(NodePtr operand, std::span<const Value> values);
NodePtr tested(NodePtr operand, ColumnPredicate test);

// The terms of an OR, with `x = 1`, `x = 2` and so on joined in one list: a generated filter has thousands.
Result<Nodes> with_equalities_joined(Nodes terms);

// Both as one type, in which they are equal and not NULL exactly where `left = right` is true.
Result<NodePair> as_keys(NodePtr left, NodePtr right);

// Of operands such as those of a `ComparisonNode`.
Result<Operand> compare_operands(const Operand& left, Comparison comparison, const Operand& right);

}  // namespace corvane
