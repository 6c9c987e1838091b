// The names that are visible at one point of a query.
#pragma once

#include "base/result.h"
#include "data/column_type.h"
#include "query/syntax_tree.h"

namespace corvane {

struct ScopeColumn {
  std::string qualifier;  // the alias or table name of its source
  std::string name;
  TypePtr type;
  int index;  // in the batches that expressions of this scope are evaluated over
};

// A reference is resolved once, to an index. Below the binder nobody looks up a name.
class Scope {
 public:
  Scope() = default;
  // The fields of `schema` at their positions.
  Scope(std::string_view qualifier, const arrow::Schema& schema);

  void add(ScopeColumn column);
  const std::vector<ScopeColumn>& columns() const;

  // The column whose whole name is `reference`; else the part after the last dot, of the source that the part before
  // it names, ASCII case ignored. Without a qualifier, that of the first source which has it.
  const ScopeColumn* find(std::string_view reference) const;

  // `expression` has been computed (an aggregate, a group key, a window): wherever it stands again, compared as a
  // tree, it is the column at `index`.
  void offer(SqlExpr expression, TypePtr type, int index);
};

}  // namespace corvane
