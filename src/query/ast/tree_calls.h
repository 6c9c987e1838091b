// The tree keeps simple aggregate and window calls as text. These functions lead from that text to expressions and
// back, so that nobody else reads it. The names of calls are to be compared without regard to case.
#pragma once

#include "query/ast/syntax_tree.h"

namespace corvane {

// What COUNT(DISTINCT ...) is called, as a function and as a window.
inline constexpr std::string_view kCountDistinct = "COUNT_DISTINCT";

// Text searches, as `Function` calls when their words stand in a session variable: `MATCH($words)`.
inline constexpr std::string_view kMatch = "MATCH", kFuzzyMatch = "FUZZY_MATCH", kFtsScore = "FTS_SCORE";

// The number of the other sign; nothing for the least integer, and where `value` is no number.
std::optional<Value> negated(const Value& value);

// Letter case does not count.
std::optional<AggregateFunction> aggregate_function_named(std::string_view name);

// `SUM(t.a)`, `COUNT(*)`, `COUNT(1)`, `COUNT(DISTINCT x)`: the name of the item when it has no alias.
std::string aggregate_name(const item::Aggregate& aggregate);

// The `Function` that the same call is inside an expression: `sum` of a column, `count` of nothing or of a literal.
SqlExpr call_tree(const item::Aggregate& aggregate);

// The inverse of `call_tree`, for a call whose argument can stand as text.
std::optional<item::Aggregate> aggregate_item(const SqlExpr& expression);

bool is_number(const SqlExpr& tree);  // a literal

// Whether it is `SUM(CASE WHEN condition THEN 1 ELSE 0 END)`.
bool is_conditional_count(const SqlExpr& expression);

// `AVG(a / b)` or `AVG(a / (b + 1))`, each of columns.
bool is_average_ratio(const SqlExpr& expression);

// An ORDER BY key without `expr` may be the name of an aggregate over a column or `*`. This is then its call.
std::optional<SqlExpr> aggregate_call_named(std::string_view name);

// The whole item as an expression, with every argument: a `Window`, or a tree that has some.
SqlExpr window_expression(const item::WindowFunction& item);

// The first `Window` in `expression`, outside of subqueries; null when there is none.
const expr::Window* find_first_window(const SqlExpr& expression);

// The item for an expression that has a window: the inverse of `window_expression`.
item::WindowFunction window_item(SqlExpr expression, OptionalName alias);

}  // namespace corvane
