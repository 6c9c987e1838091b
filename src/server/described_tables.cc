#include "server/described_tables.h"

#include "base/text.h"
#include "query/ast/tree_walk.h"
#include "query/executor/bind/scope.h"

namespace corvane {
namespace {

using Keys = std::optional<std::set<std::string>>;

// A catalog, and the columns that say which table a row belongs to.
struct KeyedCatalog {
  std::string_view name, keys;
  bool has_columns;
};

constexpr KeyedCatalog kCatalogs[] = {
    {"pg_class", "relname oid", false},
    {"pg_attribute", "attrelid", true},
    {"information_schema.columns", "table_name", true},
};

struct Source {
  const KeyedCatalog* catalog;  // null for any other
  std::string alias;
  std::vector<const SqlExpr*> conditions;  // that each of its rows in the result meets
};

// The sources of one SELECT.
class Sources {
 public:
  explicit Sources(const SelectStatement& select) {
    if (select.from) add(*select.from);
    for (const JoinClause& join : select.joins) {
      add(join.right);
      const bool is_filter = join.join_type == JoinType::Inner || join.join_type == JoinType::Left;
      if (is_filter) all_.back().conditions = conjuncts_of(join.on, /*open_parentheses=*/true);
    }
    if (!select.where_clause) return;
    const std::vector<const SqlExpr*> shared = conjuncts_of(*select.where_clause, /*open_parentheses=*/true);
    for (Source& source : all_) source.conditions.insert(source.conditions.end(), shared.begin(), shared.end());
  }

  // Of the tables that this SELECT describes.
  Keys keys() const {
    std::set<std::string> all;
    for (const Source& source : all_) {
      if (!source.catalog || !source.catalog->has_columns) continue;
      Keys own = keys_of(source);
      if (!own) return std::nullopt;
      all.merge(*own);
    }
    return all;
  }

 private:
  void add(const FromItem& item) {
    Source& source = all_.emplace_back();
    const auto* table = item.get_if<from::Table>();
    if (!table) return;
    const auto* const known = std::ranges::find_if(
        kCatalogs, [&](const KeyedCatalog& catalog) { return equals_ignoring_case(catalog.name, table->table); });
    source.catalog = known == std::end(kCatalogs) ? nullptr : known;
    source.alias = table->alias.value_or(std::string(unqualified(table->table)));
  }

  bool is_key(const SqlExpr& node, const Source& source) const {
    const auto* column = node.get_if<expr::Column>();
    return column && is_key(column->name, source);
  }
  bool is_key(std::string_view column, const Source& source) const {
    const std::string_view name = unqualified(column);
    const bool is_own = name.size() < column.size()
                            ? equals_ignoring_case(column.substr(0, column.size() - name.size() - 1), source.alias)
                            : all_.size() == 1 || name != "oid";
    return is_own && source.catalog &&
           std::ranges::any_of(std::views::split(source.catalog->keys, ' '), [&](const auto key) {
             return equals_ignoring_case({key.begin(), key.end()}, name);
           });
  }

  Keys keys_of(const Source& source) const {
    for (const SqlExpr* condition : source.conditions) {
      if (const auto* list = condition->get_if<expr::In>(); list && !list->negated && is_key(list->column, source)) {
        std::set<std::string> keys;
        for (const Value& value : list->values) keys.insert(render_sql_expr(value));
        return keys;
      }
      const auto* equality = condition->get_if<expr::BinaryOp>();
      if (!equality || equality->op != BinaryOperator::Eq) continue;
      const bool is_left = is_key(*equality->left, source);
      if (!is_left && !is_key(*equality->right, source)) continue;
      if (Keys keys = keys_in(without_parentheses(is_left ? *equality->right : *equality->left), source)) return keys;
    }
    return std::nullopt;
  }

  // What a key of `source` equals: a constant, the number of a table that is looked for, or a key in `pg_class`.
  Keys keys_in(const SqlExpr& node, const Source& source) const {
    if (const auto* literal = node.get_if<expr::Literal>()) return {{render_sql_expr(literal->value)}};
    if (const auto* search = node.get_if<expr::ScalarSubquery>()) {
      const Sources inside(*search->stmt);
      return inside.all_.size() == 1 ? inside.keys_of(inside.all_[0]) : std::nullopt;
    }
    for (const Source& other : all_) {
      const bool leads_on = source.catalog->has_columns && other.catalog && !other.catalog->has_columns;
      if (leads_on && is_key(node, other)) return keys_of(other);
    }
    return std::nullopt;
  }

  std::vector<Source> all_;
};

bool add_keys(NodePointer node, std::set<std::string>& keys) {
  if (const auto* const* select = std::get_if<const SelectStatement*>(&node)) {
    Keys own = Sources(**select).keys();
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
