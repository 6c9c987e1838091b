// From the syntax tree to nodes: names are resolved and types settled.
#pragma once

#include "query/executor/expressions/node.h"
#include "query/executor/scope.h"

namespace corvane {

Result<NodePtr> bind_value(const SqlExpr& tree, const Scope& scope, QueryContext& context);
Result<NodePtr> bind_condition(const SqlExpr& tree, const Scope& scope, QueryContext& context);

// A column of `scope`, or the value of an outer reference. Null when it is neither.
Result<NodePtr> resolve_reference(std::string_view reference, const Scope& scope);

}  // namespace corvane
