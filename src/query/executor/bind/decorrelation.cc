#include "query/executor/bind/decorrelation.h"

#include "query/ast/tree_calls.h"
#include "query/ast/tree_walk.h"
#include "query/executor/bind/nearest_rows.h"
#include "query/executor/expressions/expression.h"
#include "query/executor/functions/functions.h"

namespace corvane {
namespace {

// What the select list and HAVING hold.
struct Contents {
  bool aggregate = false;
  bool window = false;  // or anything else that looks at other rows
  bool star = false;

  void add(const SqlExpr& tree) {
    const auto* call = tree.get_if<expr::Function>();
    const CallKind kind = call ? kind_of_call(call->name) : CallKind::Scalar;
    aggregate |= kind == CallKind::Aggregate;
    window |= kind == CallKind::Concatenation || tree.is<expr::Window, expr::TopkDistance>();
    for_each_child(tree, [this](const SqlExpr& child) { add(child); });
  }

  void add(const SelectColumn& column) {
    column.visit(Overloaded{
        [this](const item::Expression& item) { add(item.expr); }, [this](const item::Aggregate&) { aggregate = true; },
        [this](const item::WindowFunction&) { window = true; }, [this](const item::AllReplace&) { window = true; },
        [](const item::Column&) {}, [](const item::ColumnAlias&) {}, [this](const auto&) { star = true; }});
  }
};

// Takes the equalities with an outer reference out of a condition.
struct KeySplitter {
  const Names& references;
  std::vector<SqlExpr> inner_keys;
  std::vector<size_t> outer_keys;

  // What remains of it.
  std::optional<SqlExpr> split(const SqlExpr& condition) {
    const auto* binary = without_parentheses(condition).get_if<expr::BinaryOp>();
    if (binary && binary->op == BinaryOperator::And) {
      std::optional<SqlExpr> left = split(*binary->left), right = split(*binary->right);
      if (!left || !right) return left ? std::move(left) : std::move(right);
      return expr::BinaryOp{std::move(*left), BinaryOperator::And, std::move(*right)};
    }
    const bool is_key = binary && binary->op == BinaryOperator::Eq &&
                        (take_key(*binary->left, *binary->right) || take_key(*binary->right, *binary->left));
    return is_key ? std::nullopt : std::optional(condition);
  }

  bool take_key(const SqlExpr& inner, const SqlExpr& outer) {
    const auto* column = without_parentheses(outer).get_if<expr::Column>();
    const auto found = column ? std::ranges::find(references, column->name) : references.end();
    if (found == references.end()) return false;
    inner_keys.push_back(inner);
    outer_keys.push_back(found - references.begin());
    return true;
  }
};

// The name of a bare column, else null.
const std::string* column_in(const SelectColumn& item) {
  if (const auto* column = item.get_if<item::Column>()) return &column->name;
  if (const auto* column = item.get_if<item::ColumnAlias>()) return &column->column;
  const auto* computed = item.get_if<item::Expression>();
  const auto* column = computed ? without_parentheses(computed->expr).get_if<expr::Column>() : nullptr;
  return column ? &column->name : nullptr;
}

}  // namespace

bool has_groups(const SelectStatement& select) {
  Contents contents;
  for (const SelectColumn& column : select.columns) contents.add(column);
  if (select.having) contents.add(*select.having);
  for (const OrderByClause& key : select.order_by) {
    contents.add(key.expr ? *key.expr : aggregate_call_named(key.column).value_or(expr::Column{key.column}));
  }
  return contents.aggregate || !select.group_by.empty() || select.grouping_sets;
}

SelectStatement for_existence(SelectStatement select) {
  if (exploded_search(select)) return select;  // it passes over rows without a vector
  select.order_by.clear();
  if (select.offset && (select.distinct || select.distinct_on)) return select;  // it may pass over all distinct rows
  if (select.having) return select;                                             // it may name the items
  select.columns.clear();
  select.columns.push_back(item::Expression{expr::Literal{Value::int64(1)}, "found"});
  select.distinct = false;
  select.distinct_on.reset();
  if (!select.offset && select.limit && *select.limit > 0) select.limit.reset();
  return select;
}

std::optional<SelectStatement> with_member(SelectStatement select, const std::string& outer) {
  const std::string* column = select.columns.size() == 1 ? column_in(select.columns[0]) : nullptr;
  const bool counts_rows = select.limit || select.offset || select.distinct_on || select.window_row_number_limit;
  const auto is_table = [](const FromItem& source) { return source.is<from::Table>(); };
  const bool reads_tables =
      select.from && is_table(*select.from) && std::ranges::all_of(select.joins, is_table, &JoinClause::right);
  if (!column || !reads_tables || counts_rows || select.having || has_groups(select)) return std::nullopt;
  SqlExpr condition = expr::BinaryOp{SqlExpr(expr::Column{*column}), BinaryOperator::Eq, SqlExpr(expr::Column{outer})};
  if (select.where_clause) {
    condition = expr::BinaryOp{std::move(*select.where_clause), BinaryOperator::And, std::move(condition)};
  }
  select.where_clause = std::move(condition);
  return select;
}

std::optional<Decorrelated> decorrelate(const SelectStatement& select, const Names& references, bool for_existence) {
  Contents contents;
  for (const SelectColumn& column : select.columns) contents.add(column);
  if (select.having) contents.add(*select.having);
  const bool groups = contents.aggregate || !select.group_by.empty();
  const bool keys_alone = for_existence && !groups;
  const bool counts_rows = (select.limit && (!for_existence || *select.limit == 0)) || select.offset ||
                           select.distinct_on || select.window_row_number_limit || contents.window;
  if (counts_rows || !select.from || !select.where_clause || !select.order_by.empty() || select.grouping_sets ||
      (select.having && !groups) || (contents.star && !keys_alone)) {
    return {};
  }

  KeySplitter keys{references};
  std::optional<SqlExpr> rest = keys.split(*select.where_clause);
  if (keys.inner_keys.empty()) return {};

  Decorrelated result{select, std::move(keys.outer_keys), groups && select.group_by.empty()};
  SelectStatement& all = result.select;
  all.where_clause = std::move(rest);
  all.limit.reset();
  all.group_by_exprs.resize(all.group_by.size());
  if (keys_alone) {
    all.columns.clear();
    all.distinct = false;
  }
  for (const SqlExpr& key : keys.inner_keys) {
    // In parentheses it is an expression, which no alias of the select list hides.
    const SqlExpr enclosed = expr::Paren{key};
    const std::string name = concat("__corv_key_", all.columns.size());
    all.columns.push_back(item::Expression{enclosed, name});
    if (groups) {
      all.group_by.push_back(name);
      all.group_by_exprs.emplace_back(enclosed);
    }
  }
  return result;
}

SelectStatement over_no_rows(SelectStatement select) {
  const SqlExpr null = expr::Literal{};
  select.where_clause = expr::BinaryOp{null, BinaryOperator::Eq, null};
  return select;
}

}  // namespace corvane
