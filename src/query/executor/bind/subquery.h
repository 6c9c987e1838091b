// Subqueries in expressions. Each outer row gets the answer that the subquery has alone with that row's values put in.
#pragma once

#include "query/executor/bind/scope.h"
#include "query/executor/expressions/node.h"

namespace corvane {

// True or false, never NULL.
Result<NodePtr> exists_subquery(const SelectStatement& select, const Scope& scope, QueryContext& context);
// True or false, never NULL: NULLs in the subquery are passed over, and a NULL `operand` is no member.
Result<NodePtr> in_subquery(NodePtr operand, const SelectStatement& select, const Scope& scope, QueryContext& context);
// NULL where there is no row, an error where there are several.
Result<NodePtr> scalar_subquery(const SelectStatement& select, const Scope& scope, QueryContext& context);

}  // namespace corvane
