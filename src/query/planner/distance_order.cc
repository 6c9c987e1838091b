#include "query/planner/distance_order.h"

#include "base/text.h"
#include "data/text_value.h"
#include "query/ast/tree_calls.h"
#include "query/ast/tree_walk.h"

namespace corvane {
namespace {

// Those whose smallest values are the nearest.
// clang-format off
constexpr std::string_view kDistances[] = {
    "L2_DISTANCE", "ARRAY_DISTANCE", "ARRAY_L2_DISTANCE", "EUCLIDEAN_DISTANCE", "SQUARED_L2", "L2_SQUARED_DISTANCE",
    "L1_DISTANCE", "ARRAY_L1_DISTANCE", "MANHATTAN_DISTANCE", "LINF_DISTANCE", "ARRAY_LINF_DISTANCE",
    "CHEBYSHEV_DISTANCE", "NEGATIVE_INNER_PRODUCT", "ARRAY_NEGATIVE_INNER_PRODUCT", "COSINE_DISTANCE",
    "ARRAY_COSINE_DISTANCE"};
// clang-format on

const SqlExpr* sort_expression(const SelectStatement& select) {
  const OrderByClause& key = select.order_by[0];
  if (key.expr) return &*key.expr;
  for (const SelectColumn& written : select.columns) {
    const auto* item = written.get_if<item::Expression>();
    if (item && item->alias && equals_ignoring_case(*item->alias, key.column)) return &item->expr;
  }
  return nullptr;
}

bool is_query_vector(const SqlExpr& tree) {
  if (const auto* list = tree.get_if<expr::ArrayLiteral>()) return !list->values.empty();
  const auto* literal = tree.get_if<expr::Literal>();
  return literal && literal->value.kind() == ValueKind::String &&
         parse_query_vector(literal->value.as_bytes()).has_value();
}

bool is_distance(const SqlExpr& tree) {
  const auto* call = tree.get_if<expr::Function>();
  return call && call->args.size() == 2 && call->args[0].is<expr::Column>() && is_query_vector(call->args[1]) &&
         std::ranges::any_of(kDistances, [&](std::string_view name) { return equals_ignoring_case(name, call->name); });
}

// Whether many rows go into one value.
bool combines_rows(const SqlExpr& tree) {
  const auto* call = tree.get_if<expr::Function>();
  bool combines = tree.is<expr::Window>() || (call && aggregate_function_named(call->name));
  for_each_child(tree, [&](const SqlExpr& child) { combines = combines || combines_rows(child); });
  return combines;
}

bool is_per_row(const SelectColumn& item) {
  if (const auto* computed = item.get_if<item::Expression>()) return !combines_rows(computed->expr);
  return !item.is<item::Aggregate>() && !item.is<item::WindowFunction>();
}

// The column that `condition` holds to a range of numbers; null if it does anything else.
const std::string* bounded_column(const SqlExpr& condition) {
  const auto is_number = [](const SqlExpr& tree) {
    const auto* literal = tree.get_if<expr::Literal>();
    return literal && literal->value.is_number();
  };
  if (const auto* range = condition.get_if<expr::Between>()) {
    return !range->negated && is_number(*range->low) && is_number(*range->high) ? &range->column : nullptr;
  }
  using enum BinaryOperator;
  const auto* comparison = condition.get_if<expr::BinaryOp>();
  if (!comparison || (comparison->op != Eq && (comparison->op < Lt || comparison->op > Ge))) return nullptr;
  const auto *left = comparison->left->get_if<expr::Column>(), *right = comparison->right->get_if<expr::Column>();
  if (left) return is_number(*comparison->right) ? &left->name : nullptr;
  return right && is_number(*comparison->left) && comparison->op != Eq ? &right->name : nullptr;
}

bool equals_text(const SqlExpr& condition) {
  const auto* equality = condition.get_if<expr::BinaryOp>();
  if (!equality || equality->op != BinaryOperator::Eq) return false;
  const bool column_first = equality->left->is<expr::Column>();
  const SqlExpr &column = column_first ? *equality->left : *equality->right,
                &other = column_first ? *equality->right : *equality->left;
  const auto* text = other.get_if<expr::Literal>();
  return column.is<expr::Column>() && text && text->value.kind() == ValueKind::String &&
         !text->value.as_bytes().empty();
}

bool is_simple(const SqlExpr& condition) {
  if (bounded_column(condition) || equals_text(condition)) return true;
  const auto* both = condition.get_if<expr::BinaryOp>();
  if (!both || both->op != BinaryOperator::And) return false;
  const std::string *first = bounded_column(*both->left), *second = bounded_column(*both->right);
  return first && second && *first == *second;
}

}  // namespace

std::string_view distance_order_route(const SelectStatement& select) {
  const bool reads_rows_of_table = select.from && select.from->is<from::Table>() && select.joins.empty() &&
                                   select.group_by.empty() && !select.having && !select.distinct &&
                                   !select.distinct_on && std::ranges::all_of(select.columns, is_per_row);
  if (!reads_rows_of_table || select.order_by.size() != 1 || select.order_by[0].descending) return "";
  if (select.limit.value_or(0) == 0 || select.offset.value_or(0) > 0) return "";
  const SqlExpr* key = sort_expression(select);
  if (!key || !is_distance(*key)) return "";
  if (!select.where_clause) return "order_by_distance_topk_direct";
  return is_simple(*select.where_clause) ? "filtered_distance_topk" : "";
}

}  // namespace corvane
