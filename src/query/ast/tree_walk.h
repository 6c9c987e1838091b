// Searching, measuring and rewriting syntax trees.
//
// A walk stops at four types of node, and each of them is one level of a tree's depth: `SqlStatement`,
// `SelectStatement`, `FromItem` and `SqlExpr`. It looks through what lies between them (items, joins, keys).
#pragma once

#include <set>

#include "base/functional.h"
#include "base/result.h"
#include "query/ast/syntax_tree.h"

namespace corvane {

template <class T>
concept TreeLevel = std::same_as<T, SqlStatement> || std::same_as<T, SelectStatement> || std::same_as<T, FromItem> ||
    std::same_as<T, SqlExpr>;

using NodePointer = std::variant<const SqlStatement*, const SelectStatement*, const FromItem*, const SqlExpr*>;

void for_each_child_pointer(NodePointer node, FunctionRef<void(NodePointer)> visit);

// Calls `visit` with each child of `node` that it can take, in the order of the fields; the children of a node that
// isn't const may be changed. A visitor of `const SqlExpr&` thus sees the operands of an expression, and no subquery.
template <class Node>
requires TreeLevel<std::remove_const_t<Node>>
void for_each_child(Node& node, auto&& visit) {
  const auto offer = [&]<class Child>(const Child* child) {
    using Reference = std::conditional_t<std::is_const_v<Node>, const Child&, Child&>;
    if constexpr (std::invocable<decltype(visit), Reference>) visit(const_cast<Reference>(*child));
  };
  for_each_child_pointer(&node, [&](NodePointer child) { std::visit(offer, child); });
}

// Calls `visit` with each literal value of a query, in the order of the fields.
void for_each_value(auto& node, auto&& visit) {
  if constexpr (std::same_as<std::remove_cvref_t<decltype(node)>, SqlExpr>) {
    if (auto* literal = node.template get_if<expr::Literal>()) visit(literal->value);
    if (auto* list = node.template get_if<expr::In>()) {
      for (auto& value : list->values) visit(value);
    }
  }
  for_each_child(node, [&](auto& child) { for_each_value(child, visit); });
}

// A text counts as one node for this many bytes, so that a limit on nodes is one on memory.
inline constexpr size_t kBytesPerNode = 256;

struct TreeSize {
  size_t nodes = 0;  // each element of a list is one
  size_t depth = 0;
};

TreeSize measure(NodePointer node);

const SqlExpr& without_parentheses(const SqlExpr& expression);

// The operands of a chain of AND. One in parentheses counts as a single operand, unless they are to be opened.
std::vector<const SqlExpr*> conjuncts_of(const SqlExpr& condition, bool open_parentheses = false);

// The column that the node itself names: a reference, or what IS NULL, LIKE and their kin test. Null for all others.
const std::string* column_named_by(const SqlExpr& node);

// Every text in the tree that may name a column, with and without its qualifier. Nothing where a `*` names them all.
std::optional<std::set<std::string>> column_names_in(NodePointer node);

// What takes the place of a named table.
struct TableReplacement {
  std::variant<std::string, const SqlStatement*> source;  // another name, or a query, which is copied as it is
  std::string alias;                                      // unless the table has one of its own
};

using TableResolver = FunctionRef<Result<std::optional<TableReplacement>>(const std::string& table)>;

// Asks `resolve` about every table that the statement reads, but for those that a WITH entry inside it hides. Fails
// when the tree would grow beyond `kMaxTreeDepth` or by more than `kMaxCopiedNodes`.
Status rewrite_table_sources(SqlStatement& statement, TableResolver resolve);

// How often the statement reads the table `name`, ASCII case ignored.
size_t count_table_references(const SqlStatement& statement, std::string_view name);

// Replaces the references that `count_table_references` counts, under the alias `name` where they have none, and
// returns their number.
Result<size_t> substitute_table_references(SqlStatement& statement, const std::string& name,
                                           const std::variant<std::string, const SqlStatement*>& source);

}  // namespace corvane
