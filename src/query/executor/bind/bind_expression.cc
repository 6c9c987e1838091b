#include "query/executor/bind/bind_expression.h"

#include "base/bytes.h"
#include "query/ast/tree_text.h"
#include "query/executor/bind/subquery.h"
#include "query/executor/context/text_search.h"
#include "query/executor/expressions/arithmetic.h"
#include "query/executor/expressions/cast.h"
#include "query/executor/expressions/choice.h"
#include "query/executor/expressions/comparison.h"
#include "query/executor/expressions/expression.h"
#include "query/executor/expressions/logic.h"
#include "query/executor/expressions/text_score.h"
#include "query/executor/functions/functions.h"

namespace corvane {
namespace {

NodePtr column_node(const ScopeColumn& column) { return std::make_shared<ColumnNode>(column.index, column.type); }

NodePtr negated_if(bool negated, NodePtr predicate) { return negated ? negation(std::move(predicate)) : predicate; }

// Each kind of node has a function of its own, so that the frames of a deep tree stay small.
class Binder {
 public:
  Binder(const Scope& scope, QueryContext& context) : scope_(scope), context_(context) {}

  Result<NodePtr> value(const SqlExpr& tree) const {
    if (const ScopeColumn* offered = find_offered(tree)) return column_node(*offered);
    return tree.visit([&](const auto& node) {
      if constexpr (requires { bind(node); }) {
        return bind(node);
      } else {
        return refuse(tree);
      }
    });
  }

  Result<NodePtr> condition(const SqlExpr& tree) const {
    if (const auto* paren = tree.get_if<expr::Paren>()) return condition(*paren->inner);
    TRY(check_is_predicate(tree));
    NodePtr node = TRY(value(tree));
    if (node->type_id() == arrow::Type::BOOL) return node;
    if (tree.is<expr::ScalarSubquery>()) return tested(std::move(node), ColumnPredicate::is_null().negated());
    return invalid_data("Predicate function must return BOOLEAN");
  }

 private:
  const ScopeColumn* find_offered(const SqlExpr& tree) const {
    return scope_.has_offers() && !tree.is<expr::Literal>() ? scope_.find_offered(tree) : nullptr;
  }

  [[gnu::noinline]] static Result<NodePtr> refuse(const SqlExpr& tree) {
    return unsupported("Unsupported expression type: ", debug_text(tree));
  }

  [[gnu::noinline]] static Status check_is_predicate(const SqlExpr& tree) {
    using namespace expr;
    if (const auto* binary = tree.get_if<BinaryOp>()) {
      if (binary->op <= BinaryOperator::Or) return {};
      return invalid_input("Unsupported comparison operator: ",
                           kEnumNames<BinaryOperator>[static_cast<size_t>(binary->op)]);
    }
    if (const auto* unary = tree.get_if<UnaryOp>()) {
      if (unary->op == UnaryOperator::Not) return {};
      return unsupported("Unsupported unary operator in predicate");
    }
    if (tree.is<FtsScore, FtsScoreResolved>()) {
      return invalid_data("FTS_SCORE() is numeric and cannot be used as a predicate directly");
    }
    if (tree.is<FtsMatch, Like, Regexp, In, Between, IsNull, expr::Function, InSubquery, ExistsSubquery,
                ScalarSubquery>())
      return {};
    return unsupported("Unsupported expression type in predicate: ", debug_text(tree));
  }

  // The column on the left of LIKE, IN and their kin.
  Result<NodePtr> subject(const std::string& reference) const {
    NodePtr column = TRY(resolve_reference(reference, scope_));
    if (!column) column = scope_.find_alias(reference);
    if (!column) return not_found("Column: ", reference);
    return column;
  }

  // `operand` beside `other`, which is the column `reference` unless that is empty.
  [[gnu::noinline]] static Result<NodePtr> coerced(NodePtr operand, const Node& other, std::string_view reference) {
    const Value* text = text_literal(operand);
    if (!text || text->is_null() || is_text(other)) return operand;
    return constant(TRY(coerce_literal(*text, *other.type(), unqualified(reference))));
  }

  // The column that `tree` names, if its vectors are there as packed floats too.
  const ScopeColumn* find_packed(const SqlExpr& tree) const {
    const auto* reference = tree.get_if<expr::Column>();
    const ScopeColumn* column = reference && !find_offered(tree) ? scope_.find(reference->name) : nullptr;
    return column && column->packed >= 0 ? column : nullptr;
  }

  static std::string_view reference_in(const SqlExpr& tree) {
    const auto* column = tree.get_if<expr::Column>();
    return column ? std::string_view(column->name) : "";
  }

  Status collect_terms(const SqlExpr& tree, BinaryOperator connective, Nodes& terms) const {
    if (const auto* paren = tree.get_if<expr::Paren>()) return collect_terms(*paren->inner, connective, terms);
    const auto* binary = tree.get_if<expr::BinaryOp>();
    if (binary && binary->op == connective && !find_offered(tree)) {
      TRY(collect_terms(*binary->left, connective, terms));
      return collect_terms(*binary->right, connective, terms);
    }
    terms.push_back(TRY(condition(tree)));
    return {};
  }

  [[gnu::noinline]] Result<NodePtr> bind_connective(const expr::BinaryOp& binary) const {
    Nodes terms;
    TRY(collect_terms(*binary.left, binary.op, terms));
    TRY(collect_terms(*binary.right, binary.op, terms));
    if (binary.op == BinaryOperator::And) return conjunction(std::move(terms));
    return disjunction(TRY(with_equalities_joined(std::move(terms))));
  }

  [[gnu::noinline]] static Result<NodePtr> combine(const expr::BinaryOp& binary, NodePtr left, NodePtr right) {
    const std::string_view left_column = reference_in(*binary.left), right_column = reference_in(*binary.right);
    if (binary.op <= BinaryOperator::Ge) {
      right = TRY(coerced(std::move(right), *left, left_column));
      left = TRY(coerced(std::move(left), *right, right_column));
      return compare(std::move(left), static_cast<Comparison>(binary.op), std::move(right));
    }
    // `price + '1'`. Text that is no number is left for the operator to refuse.
    if (!left_column.empty()) right = coerced(right, *left, left_column).value_or(right);
    if (!right_column.empty()) left = coerced(left, *right, right_column).value_or(left);
    return arithmetic(std::move(left), binary.op, std::move(right));
  }

  Result<NodePtr> bind(const expr::BinaryOp& binary) const {
    if (binary.op == BinaryOperator::And || binary.op == BinaryOperator::Or) return bind_connective(binary);
    NodePtr left = TRY(value(*binary.left));
    NodePtr right = TRY(value(*binary.right));
    return combine(binary, std::move(left), std::move(right));
  }

  Result<NodePtr> bind(const expr::Column& column) const {
    NodePtr node = TRY(resolve_reference(column.name, scope_));
    if (node) return node;
    if (is_call_without_parentheses(column.name)) return bind(expr::Function{column.name});
    if ((node = scope_.find_alias(column.name))) return node;
    return not_found("Column '", column.name, "' not found");
  }

  Result<NodePtr> bind(const expr::Literal& node) const { return literal(node.value); }
  Result<NodePtr> bind(const expr::Variable& node) const { return variable(node.name, context_); }
  Result<NodePtr> bind(const expr::Paren& paren) const { return value(*paren.inner); }
  Result<NodePtr> bind(const expr::Cast& node) const { return cast(TRY(value(*node.expr)), node.data_type); }

  Result<NodePtr> bind(const expr::UnaryOp& unary) const {
    if (unary.op == UnaryOperator::Not) return negation(TRY(condition(*unary.expr)));
    return minus(TRY(value(*unary.expr)));
  }

  Result<NodePtr> bind(const expr::ArrayLiteral& array) const {
    ByteWriter floats;
    for (const double number : array.values) floats.write<float>(static_cast<float>(number));
    return constant(Value::binary(std::string(as_text(floats.view()))));
  }

  Result<NodePtr> bind(const expr::ArrayIndex& node) const {
    NodePtr array = TRY(value(*node.array));
    return array_element(std::move(array), TRY(value(*node.index)));
  }

  Result<NodePtr> bind(const expr::Function& call) const {
    if (const auto search = search_with_variable(call, context_)) return value(*search);
    return bind_call(call, context_, [&](const SqlExpr& argument) {
      const ScopeColumn* vectors = find_packed(argument);
      if (!vectors || !is_distance(call.name)) return value(argument);
      return Result<NodePtr>(std::make_shared<ColumnNode>(vectors->packed, arrow::binary()));
    });
  }

  Result<NodePtr> bind(const expr::Case& node) const {
    std::vector<Branch> branches;
    for (const auto& [when, then] : node.when_then) {
      Branch& branch = branches.emplace_back();
      branch.condition = TRY(condition(when));
      branch.value = TRY(value(then));
    }
    if (node.else_expr) branches.emplace_back().value = TRY(value(**node.else_expr));
    return choice("CASE", std::move(branches));
  }

  Result<NodePtr> bind(const expr::IsNull& node) const {
    return negated_if(node.negated, tested(TRY(subject(node.column)), ColumnPredicate::is_null()));
  }

  Result<NodePtr> bind(const expr::Like& node) const {
    NodePtr column = TRY(subject(node.column));
    if (is_temporal(*column)) column = as_text(std::move(column));
    if (!is_text(*column)) return invalid_data("LIKE requires string column");
    return negated_if(node.negated, tested(std::move(column), ColumnPredicate::like(node.pattern)));
  }

  Result<NodePtr> bind(const expr::Regexp& node) const {
    return negated_if(node.negated, TRY(regexp_predicate(TRY(subject(node.column)), node.pattern)));
  }

  Result<NodePtr> bind(const expr::In& node) const {
    NodePtr column = TRY(subject(node.column));
    std::vector<Value> values;
    values.reserve(node.values.size());
    for (const Value& listed : node.values) {
      values.push_back(TRY(coerce_literal(listed, *column->type(), unqualified(node.column))));
    }
    return negated_if(node.negated, TRY(in_list(std::move(column), values)));
  }

  Result<NodePtr> bind(const expr::Between& node) const {
    NodePtr column = TRY(subject(node.column));
    NodePtr low = TRY(coerced(TRY(value(*node.low)), *column, node.column));
    NodePtr high = TRY(coerced(TRY(value(*node.high)), *column, node.column));
    return negated_if(node.negated, TRY(between(std::move(column), std::move(low), std::move(high))));
  }

  Result<NodePtr> bind(const expr::InSubquery& node) const {
    return negated_if(node.negated, TRY(in_subquery(TRY(subject(node.column)), *node.stmt, scope_, context_)));
  }
  // The first column of the first source. In a subquery the outer rows may stand before it.
  NodePtr searched_id() const { return column_node(scope_.columns().front()); }

  Result<NodePtr> bind(const expr::FtsMatch& call) const {
    if (!scope_.text_search()) return unsupported("MATCH() needs a table to search");
    return tested(searched_id(), TRY(scope_.text_search()->match(call)));
  }
  Result<NodePtr> bind(const expr::FtsScore& call) const {
    if (!scope_.text_search()) {
      return invalid_data("FTS_SCORE() was not resolved; initialise FTS and provide MATCH() or an explicit query");
    }
    return text_score(searched_id(), TRY(scope_.text_search()->scores(call)));
  }

  Result<NodePtr> bind(const expr::ExistsSubquery& node) const { return exists_subquery(*node.stmt, scope_, context_); }
  Result<NodePtr> bind(const expr::ScalarSubquery& node) const { return scalar_subquery(*node.stmt, scope_, context_); }

  const Scope& scope_;
  QueryContext& context_;
};

}  // namespace

Result<NodePtr> bind_value(const SqlExpr& tree, const Scope& scope, QueryContext& context) {
  return Binder(scope, context).value(tree);
}

Result<NodePtr> bind_condition(const SqlExpr& tree, const Scope& scope, QueryContext& context) {
  return Binder(scope, context).condition(tree);
}

Result<NodePtr> resolve_reference(std::string_view reference, const Scope& scope) {
  const ScopeColumn* column = scope.has_offers() ? scope.find_offered(expr::Column{std::string(reference)}) : nullptr;
  if (!column) column = scope.find(reference);
  if (column) return column_node(*column);
  const OuterValue outer = scope.find_outer(reference);
  if (outer.column) return column_node(*outer.column);
  return outer.constant ? constant_from(outer.constant, false) : nullptr;
}

Result<Expression> bind_expression(const SqlExpr& tree, const Scope& scope, QueryContext& context) {
  return Expression(TRY(bind_value(tree, scope, context)));
}

Result<Expression> bind_predicate(const SqlExpr& tree, const Scope& scope, QueryContext& context) {
  Expression condition(TRY(bind_condition(tree, scope, context)));
  context.fallible_conditions += condition.can_fail();
  return condition;
}

Result<Expression> bind_column(std::string_view reference, const Scope& scope) {
  NodePtr node = TRY(resolve_reference(reference, scope));
  if (!node) return not_found("Column '", reference, "' not found");
  return Expression(std::move(node));
}

}  // namespace corvane
