// From the syntax tree to expressions: names and types are resolved.
#pragma once

#include "query/executor/bind/scope.h"
#include "query/executor/expressions/expression.h"
#include "query/executor/expressions/node.h"

namespace corvane {

// Wrong names, types and numbers of arguments fail here. The expression must not outlive `context`; it keeps nothing
// of `tree` and `scope` but a copy of `Scope::open_subquery`.
Result<Expression> bind_expression(const SqlExpr& tree, const Scope& scope, QueryContext& context);
Result<Expression> bind_predicate(const SqlExpr& tree, const Scope& scope, QueryContext& context);
// As `bind_expression` of the column `reference`, which may be an outer one.
Result<Expression> bind_column(std::string_view reference, const Scope& scope);

// As `bind_expression`, but to the nodes of which expressions are made. `bind_value` takes any expression.
// `bind_condition` takes one that stands as a condition, in WHERE or beside AND: a comparison, a test, a call or a
// subquery. Its value must be a Boolean; only a scalar subquery may have another type, and holds where it is not NULL.
Result<NodePtr> bind_value(const SqlExpr& tree, const Scope& scope, QueryContext& context);
Result<NodePtr> bind_condition(const SqlExpr& tree, const Scope& scope, QueryContext& context);

// A column of `scope`, or the value of an outer reference. Null when it is neither.
Result<NodePtr> resolve_reference(std::string_view reference, const Scope& scope);

}  // namespace corvane
