// Syntax trees as text for people.
#pragma once

#include <string>

#include "query/ast/syntax_tree.h"

namespace corvane {

// The whole structure: `BinaryOp { left: Column("a"), op: Add, right: Literal(Int64(1)) }`.
std::string debug_text(const SqlExpr& expression);
std::string debug_text(const SelectStatement& select);
std::string debug_text(const SqlStatement& statement);

// The name of a computed GROUP BY or ORDER BY key: `price * Int64(2)`, `UPPER(name)`.
std::string expr_display_name(const SqlExpr& expression);

}  // namespace corvane
