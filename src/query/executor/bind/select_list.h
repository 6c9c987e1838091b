// The select list with its stars expanded, and the names of the result's columns.
#pragma once

#include "query/executor/bind/from_clause.h"

namespace corvane {

// One column of the result: a column of the scope as it is, or an expression that is yet to be bound.
struct SelectItem {
  OutputColumn output;  // of an expression, only the name is known
  std::shared_ptr<const SqlExpr> tree;
  bool has_made_up_name = false;  // such as `expr` and `SUM(x)`, which gives way to a column or an alias
  TypePtr stored_as = nullptr;    // the type of the column into which an INSERT puts it, where that matters
};

// The item that a key of GROUP BY means which is no column: one with this alias, unless it is an aggregate. Else null.
const SelectColumn* find_named_key(const SelectStatement& select, const std::string& name);

// The items point into `select`.
Result<std::vector<SelectItem>> expand_select_list(const SelectStatement& select, const BoundFrom& from);

}  // namespace corvane
