#include "query/executor/explain/join_text.h"

#include "query/ast/tree_walk.h"

namespace corvane {
namespace {

using enum BinaryOperator;

std::string_view qualifier_of(std::string_view name) {
  const size_t dot = name.rfind('.');
  return dot == std::string_view::npos ? std::string_view() : name.substr(0, dot);
}

// The column that a test of one column names.
const std::string* tested_column(const SqlExpr& tree) {
  return tree.visit(Overloaded{
      [](const expr::Column& column) { return &column.name; },
      [](const expr::Like& test) { return &test.column; },
      [](const expr::Regexp& test) { return &test.column; },
      [](const expr::In& test) { return &test.column; },
      [](const expr::InSubquery& test) { return &test.column; },
      [](const expr::Between& test) { return &test.column; },
      [](const expr::IsNull& test) { return &test.column; },
      [](const auto&) -> const std::string* { return nullptr; },
  });
}

bool has_columns_of(const JoinedTable& table, const SqlExpr& tree) {
  if (tree.is<expr::InSubquery>() || tree.is<expr::ExistsSubquery>() || tree.is<expr::ScalarSubquery>()) return false;
  const std::string* column = tested_column(tree);
  const std::string_view qualifier = column ? qualifier_of(*column) : std::string_view();
  bool has_all = !column || ((qualifier.empty() || table.is_named(qualifier)) &&
                             table.schema.column_index(std::string(bare(*column))));
  for_each_child(tree, [&](const SqlExpr& child) { has_all = has_all && has_columns_of(table, child); });
  return has_all;
}

void add_bare_names(const SqlExpr& tree, Names& names) {
  if (tree.is<expr::Like>() || tree.is<expr::Regexp>() || tree.is<expr::IsNull>() || tree.is<expr::Cast>()) return;
  if (const std::string* column = tested_column(tree)) names.emplace_back(bare(*column));
  for_each_child(tree, [&](const SqlExpr& child) { add_bare_names(child, names); });
}

void add_conjuncts(const SqlExpr& condition, std::vector<const SqlExpr*>& conjuncts) {
  const auto* both = condition.get_if<expr::BinaryOp>();
  if (!both || both->op != And) return conjuncts.push_back(&condition);
  add_conjuncts(*both->left, conjuncts);
  add_conjuncts(*both->right, conjuncts);
}

}  // namespace

std::string_view bare(std::string_view name) {
  name = name.substr(name.rfind('.') + 1);
  while (name.starts_with('"')) name.remove_prefix(1);
  while (name.ends_with('"')) name.remove_suffix(1);
  return name;
}

std::vector<const SqlExpr*> conjuncts_of(const SqlExpr& condition) {
  std::vector<const SqlExpr*> conjuncts;
  add_conjuncts(condition, conjuncts);
  return conjuncts;
}

bool rejects_nulls(const SqlExpr& condition) {
  return condition.visit(Overloaded{
      [](const expr::BinaryOp& both) {
        if (both.op == And) return rejects_nulls(*both.left) || rejects_nulls(*both.right);
        if (both.op == Or) return rejects_nulls(*both.left) && rejects_nulls(*both.right);
        return both.op < And;
      },
      [](const expr::IsNull& test) { return test.negated; },
      [](const expr::Cast& cast) { return rejects_nulls(*cast.expr); },
      [](const expr::Paren& paren) { return rejects_nulls(*paren.inner); },
      [&](const auto&) {
        return condition.is<expr::Like>() || condition.is<expr::Regexp>() || condition.is<expr::In>() ||
               condition.is<expr::Between>();
      },
  });
}

std::optional<JoinKeys> JoinText::keys(const SqlExpr& on) const {
  std::vector<const SqlExpr*> others = conjuncts_of(on);
  const auto key = std::ranges::find_if(others, [](const SqlExpr* condition) {
    const auto* equality = condition->get_if<expr::BinaryOp>();
    return equality && equality->op == Eq && equality->left->is<expr::Column>() && equality->right->is<expr::Column>();
  });
  if (key == others.end()) return std::nullopt;
  const auto* equality = (*key)->get_if<expr::BinaryOp>();
  const std::string *a = &equality->left->get_if<expr::Column>()->name,
                    *b = &equality->right->get_if<expr::Column>()->name;
  if (left.is_named(qualifier_of(*b)) && right.is_named(qualifier_of(*a))) std::swap(a, b);
  others.erase(key);
  return JoinKeys{bare(*a), bare(*b), std::move(others)};
}

const JoinedTable* JoinText::table_of(const SqlExpr& condition) const {
  return only_one(has_columns_of(left, condition), has_columns_of(right, condition));
}

const JoinedTable* JoinText::table_by_bare_names(std::span<const SqlExpr* const> conditions) const {
  Names names;
  for (const SqlExpr* condition : conditions) add_bare_names(*condition, names);
  const auto is_in = [&](const JoinedTable& table) {
    return std::ranges::all_of(names,
                               [&](const std::string& name) { return table.schema.column_index(name).has_value(); });
  };
  return only_one(is_in(left), is_in(right));
}

}  // namespace corvane
