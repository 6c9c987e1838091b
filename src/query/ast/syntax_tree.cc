#include "query/ast/syntax_tree.h"

namespace corvane {

// Assignments go through a local, since the new content may be a child of the old: `node = std::move(*paren.inner)`.
#define DEFINE_TREE_CHOICE(Name)                                           \
  Name::Name(const Name&) = default;                                       \
  Name::Name(Name&&) noexcept = default;                                   \
  Name& Name::operator=(const Name& other) { return *this = Name(other); } \
  Name& Name::operator=(Name&& other) noexcept {                           \
    Name content(std::move(other));                                        \
    std::destroy_at(this);                                                 \
    return *std::construct_at(this, std::move(content));                   \
  }                                                                        \
  Name::~Name() = default;                                                 \
  bool Name::operator==(const Name& other) const { return kind == other.kind; }

DEFINE_TREE_CHOICE(FrameBound)
DEFINE_TREE_CHOICE(SqlExpr)
DEFINE_TREE_CHOICE(SelectColumn)
DEFINE_TREE_CHOICE(FromItem)
DEFINE_TREE_CHOICE(ColumnConstraintKind)
DEFINE_TREE_CHOICE(AlterTableOp)
DEFINE_TREE_CHOICE(InsertValue)
DEFINE_TREE_CHOICE(SqlStatement)

std::string_view name_of(AggregateFunction function) {
  constexpr std::string_view kNames[] = {"COUNT", "SUM", "AVG", "MIN", "MAX"};
  return kNames[static_cast<size_t>(function)];
}

}  // namespace corvane
