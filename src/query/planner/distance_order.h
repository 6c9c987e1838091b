// Whether a SELECT asks for the nearest rows of a table by an ORDER BY.
#pragma once

#include "query/ast/syntax_tree.h"

namespace corvane {

// `SELECT … FROM t ORDER BY l2_distance(v, [1, 2]) LIMIT 10` is "order_by_distance_topk_direct", and the same behind a
// simple WHERE "filtered_distance_topk". Any other SELECT gives nothing. Both run as every ORDER BY with a LIMIT does;
// EXPLAIN ANALYZE names them.
std::string_view distance_order_route(const SelectStatement& select);

}  // namespace corvane
