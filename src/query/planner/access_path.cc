#include "query/planner/access_path.h"

#include <cmath>

#include "query/parser/classify.h"

namespace corvane {
namespace {

bool compares_column_with_literal(const expr::BinaryOp& comparison) {
  const SqlExpr &left = *comparison.left, &right = *comparison.right;
  return (left.is<expr::Column>() && right.is<expr::Literal>()) ||
         (left.is<expr::Literal>() && right.is<expr::Column>());
}

// `share` after `condition`, by rules of thumb.
double selectivity(const SqlExpr& condition, double share) {
  if (const auto* in = condition.get_if<expr::In>()) return share * std::min(0.01 * in->values.size(), 0.5);
  if (condition.is<expr::Between>()) return share * 0.2;
  const auto* binary = condition.get_if<expr::BinaryOp>();
  if (!binary) return share;
  using enum BinaryOperator;
  if (binary->op == And || binary->op == Or) {
    share = selectivity(*binary->right, selectivity(*binary->left, share));
    return binary->op == And ? share : std::min(2 * share, 1.0);
  }
  if (!compares_column_with_literal(*binary)) return share;
  return share * (binary->op == Eq ? 0.01 : binary->op >= Lt && binary->op <= Ge ? 0.3 : 1.0);
}

std::optional<int64_t> sought_id(const SqlExpr& condition) {
  const auto* equality = condition.get_if<expr::BinaryOp>();
  if (!equality || equality->op != BinaryOperator::Eq) return std::nullopt;
  const auto* column = equality->left->get_if<expr::Column>();
  const auto* literal = equality->right->get_if<expr::Literal>();
  if (!column || column->name != kIdColumn || !literal || !literal->value.is_signed()) return std::nullopt;
  return literal->value.as_int64();
}

}  // namespace

AccessPlan choose_access_path(const SelectStatement& select, uint64_t row_count) {
  using enum QueryRouteKind;
  if (!select.group_by.empty() || std::ranges::any_of(select.columns, &SelectColumn::is<item::Aggregate>)) {
    return {{OlapAggregation}};
  }
  if (!select.joins.empty()) return {{OlapFullScan}};
  const std::optional<SqlExpr>& where = select.where_clause;
  if (const auto id = where ? sought_id(*where) : std::nullopt) return {{.kind = OltpPrimaryKey, .id_value = *id}};

  const double table_rows = std::max<double>(row_count, 1);
  const double share = where ? selectivity(*where, 1.0) : 1.0;
  const size_t width =
      std::ranges::any_of(select.columns, is_star) ? 8 : std::clamp<size_t>(select.columns.size(), 1, 8);
  PlanCandidate scan{where ? "sequential-filtered-scan" : "sequential-scan", table_rows * (0.3 + 0.0875 * width),
                     table_rows * share};
  if (!select.order_by.empty() && scan.rows > 1) scan.cost += 0.1 * scan.rows * std::log(scan.rows);
  if (select.limit) scan.rows = std::min(scan.rows, static_cast<double>(*select.limit) + select.offset.value_or(0));
  return {{where && (share < 0.1 || select.limit) ? OlapFilteredScan : OlapFullScan}, scan};
}

std::string route_text(const ChosenPlan& route) {
  constexpr std::string_view kNames[] = {"OltpIndexLookup", "OltpPrimaryKey", "OlapFullScan", "OlapFilteredScan",
                                         "OlapAggregation", "DirectWrite",    "Ddl"};
  const std::string_view name = kNames[std::to_underlying(route.kind)];
  return route.kind == QueryRouteKind::OltpPrimaryKey ? concat(name, " { id_value: ", route.id_value, " }")
                                                      : std::string(name);
}

}  // namespace corvane
