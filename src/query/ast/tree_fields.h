// What the templates over the syntax tree ask about the type of a field.
#pragma once

#include "query/ast/syntax_tree.h"

namespace corvane {

template <class T, template <class...> class Template>
inline constexpr bool kIsInstance = false;
template <template <class...> class Template, class... Arguments>
inline constexpr bool kIsInstance<Template<Arguments...>, Template> = true;

template <class T>
concept OptionalField = kIsInstance<T, std::optional>;
template <class T>
concept ListField = kIsInstance<T, std::vector>;
template <class T>
concept PairField = kIsInstance<T, std::pair>;
template <class T>
concept BoxField = kIsInstance<T, Box>;
// What text search has found. It stands in a tree only while a statement runs.
template <class T>
concept ResolvedField = kIsInstance<T, std::shared_ptr>;

// Calls `visit(name, field)` for each field of a node.
template <class Node>
void for_each_field(Node& node, auto&& visit) {
  size_t index = 0;
  std::apply([&](auto&... fields) { (visit(Node::kFieldNames[index++], fields), ...); }, node.tied());
}

// A plain `*` is written as a node without fields.
template <TreeNode Node>
bool is_written_as_unit(const Node& node) {
  if constexpr (std::same_as<Node, item::All>) return !node.table;
  return Node::kShape == NodeShape::Unit;
}

// The one field of a wrapper that isn't written as a unit.
template <TreeNode Node>
const auto& wrapped(const Node& node) {
  return std::get<0>(node.tied());
}
inline const std::string& wrapped(const item::All& all) { return *all.table; }

// Grouping sets, and the places of untyped texts, are written only where there are some, and have no place when a record
// is written as an array.
template <class T>
concept ExtraField =
    std::same_as<T, decltype(SelectStatement::grouping_sets)> || std::same_as<T, std::optional<std::vector<uint64_t>>>;

}  // namespace corvane
