#include "server/described_tables.h"

#include "base/text.h"
#include "query/ast/tree_walk.h"
#include "query/executor/bind/scope.h"

namespace corvane {
namespace {

using Keys = std::optional<std::set<std::string>>;

// One SELECT from `pg_class`, from a catalog of columns, or from both.
class DescribingSelect {
 public:
  explicit DescribingSelect(const SelectStatement& select) {
    if (select.from) add(*select.from);
    if (select.where_clause) add_conditions(*select.where_clause);
    for (const JoinClause& join : select.joins) {
      const bool is_described = add(join.right);
      if (join.join_type == JoinType::Inner || (join.join_type == JoinType::Left && is_described)) {
        add_conditions(join.on);
      } else if (join.join_type == JoinType::Right || join.join_type == JoinType::Full) {
        is_clear_ = false;  // which rows there are then depends on the order of joins
      }
    }
  }

  bool shows_columns() const { return !columns_.empty(); }

  // What the rows of the columns' catalog, or else those of `pg_class`, have as the name or the number of their table.
  Keys keys() const {
    Keys tables;
    bool is_linked = !shows_columns();
    for (const SqlExpr* condition : conditions_) {
      const auto [column, values] = named_by(*condition);
      if (values && is_of(columns_, column)) return is_clear_ ? values : std::nullopt;
      if (values && is_of(tables_, column)) tables = values;
      is_linked |= is_link(*condition);
    }
    return is_linked && is_clear_ ? tables : std::nullopt;
  }

 private:
  // Whether the source is a catalog of columns.
  bool add(const FromItem& item) {
    const auto* table = item.get_if<from::Table>();
    const auto is_it = [&](std::string_view name) { return table && equals_ignoring_case(table->table, name); };
    const bool is_described = is_it("pg_attribute") || is_it("information_schema.columns");
    if (!is_described && !is_it("pg_class")) return false;
    std::string& alias = is_described ? columns_ : tables_;
    is_clear_ &= alias.empty();
    alias = table->alias.value_or(std::string(unqualified(table->table)));
    return is_described;
  }
  void add_conditions(const SqlExpr& condition) {
    const std::vector<const SqlExpr*> own = conjuncts_of(condition, /*open_parentheses=*/true);
    conditions_.insert(conditions_.end(), own.begin(), own.end());
  }

  // Whether `column` is the name or the number of a table in the source that goes by `alias`.
  bool is_of(const std::string& alias, std::string_view column) const {
    constexpr std::string_view kOfColumns[] = {"attrelid", "table_name"}, kOfTables[] = {"oid", "relname"};
    const std::string_view name = unqualified(column);
    const bool is_own = name == column ? name != "oid" : column.substr(0, column.size() - name.size() - 1) == alias;
    return is_own && !alias.empty() && std::ranges::count(&alias == &columns_ ? kOfColumns : kOfTables, name) > 0;
  }

  // `a.attrelid = c.oid`
  bool is_link(const SqlExpr& condition) const {
    const auto* equality = condition.get_if<expr::BinaryOp>();
    const auto* left = equality ? equality->left->get_if<expr::Column>() : nullptr;
    const auto* right = equality ? equality->right->get_if<expr::Column>() : nullptr;
    return left && right && equality->op == BinaryOperator::Eq &&
           ((is_of(columns_, left->name) && is_of(tables_, right->name)) ||
            (is_of(tables_, left->name) && is_of(columns_, right->name)));
  }

  // A column, and the only values that the condition lets it have.
  static std::pair<std::string_view, Keys> named_by(const SqlExpr& condition) {
    if (const auto* list = condition.get_if<expr::In>(); list && !list->negated) {
      std::set<std::string> values;
      for (const Value& value : list->values) values.insert(render_sql_expr(value));
      return {list->column, std::move(values)};
    }
    if (const auto* like = condition.get_if<expr::Like>(); like && !like->negated) {
      std::string text = like->pattern;  // in which JDBC escapes each `_` of a name
      for (size_t at = text.find('\\'); at != text.npos; at = text.find('\\', at + 1)) text.erase(at, 1);
      const bool is_text =
          !like->pattern.contains('%') && std::ranges::count(text, '_') == std::ranges::count(like->pattern, '\\');
      return {like->column, is_text ? Keys({std::move(text)}) : std::nullopt};
    }
    const auto* equality = condition.get_if<expr::BinaryOp>();
    const auto* column = equality ? equality->left->get_if<expr::Column>() : nullptr;
    if (!column || equality->op != BinaryOperator::Eq) return {};
    const SqlExpr& value = without_parentheses(*equality->right);
    if (const auto* literal = value.get_if<expr::Literal>()) return {column->name, {{render_sql_expr(literal->value)}}};
    const auto* search = value.get_if<expr::ScalarSubquery>();  // `(SELECT oid FROM pg_class WHERE relname = 't')`
    return {column->name, search ? DescribingSelect(*search->stmt).keys() : std::nullopt};
  }

  std::string columns_, tables_;  // the aliases
  bool is_clear_ = true;
  std::vector<const SqlExpr*> conditions_;  // that each row meets
};

bool add_keys(NodePointer node, std::set<std::string>& keys) {
  if (const auto* const* written = std::get_if<const SelectStatement*>(&node)) {
    const DescribingSelect select(**written);
    Keys own = select.shows_columns() ? select.keys() : std::set<std::string>();
    if (!own) return false;
    keys.merge(*own);
  }
  bool is_known = true;
  for_each_child_pointer(node, [&](NodePointer child) { is_known = is_known && add_keys(child, keys); });
  return is_known;
}

}  // namespace

std::optional<std::set<std::string>> described_tables(const SqlStatement& query) {
  std::set<std::string> keys;
  return add_keys(&query, keys) ? std::optional(std::move(keys)) : std::nullopt;
}

}  // namespace corvane
