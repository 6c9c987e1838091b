// A column's DEFAULT is written as an expression and stored as a constant.
#pragma once

#include "base/result.h"
#include "query/ast/syntax_tree.h"

namespace corvane {

// The value of literals, arithmetic, CAST, ABS, LOWER, UPPER, CONCAT and UNIX_TIMESTAMP. They are evaluated as those of
// a query, so this is a part of the binder.
Result<Value> fold_default_expr(const SqlExpr& expression);

}  // namespace corvane
