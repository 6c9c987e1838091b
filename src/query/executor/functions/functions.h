// The function library, as the binder sees it.
#pragma once

#include "base/functional.h"
#include "data/stream/query_context.h"
#include "query/ast/syntax_tree.h"
#include "query/executor/expressions/node.h"

namespace corvane {

// What a call stands for. All but `Scalar` need many rows: the query computes them and offers them in the scope, as it
// does windows.
enum class CallKind : uint8_t {
  Scalar,
  Aggregate,
  Concatenation,  // GROUP_CONCAT, LISTAGG: an aggregate where the query groups, else one text for all its rows
};
CallKind kind_of_call(std::string_view name);
// CURRENT_DATE and CURRENT_TIMESTAMP, which are calls where no column has the name.
bool is_call_without_parentheses(std::string_view name);

// Whether a scalar function has this name, in any letter case.
bool has_function(std::string_view name);
// Whether it is a distance between two vectors.
bool is_distance(std::string_view name);

// Checks the name, then the number of arguments, then binds them and checks their types.
Result<NodePtr> bind_call(const expr::Function& call, QueryContext& context,
                          FunctionRef<Result<NodePtr>(const SqlExpr&)> bind_argument);

// `$name`; NULL when it is not set.
Result<NodePtr> variable(std::string_view name, const QueryContext& context);
// `column REGEXP 'pattern'`. Unlike REGEXP_LIKE it refuses a pattern that does not compile.
Result<NodePtr> regexp_predicate(NodePtr column, std::string_view pattern);
// `array[index]`, counted from 0.
Result<NodePtr> array_element(NodePtr array, NodePtr index);

}  // namespace corvane
