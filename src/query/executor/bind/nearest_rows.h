// `topk_distance`: the rows whose vectors lie nearest to a given one.
#pragma once

#include "query/executor/bind/from_clause.h"

namespace corvane {

// `FROM topk_distance(v, [1, 2], 10, 'l2')`: rows of the current table, the nearest first, with a further column
// `dist`.
Result<BoundQuery> bind_nearest_rows(const from::TopkDistance& search, const Binding& binding);

// `SELECT explode(topk_distance(v, [1, 2], 10, 'l2')) AS (id, d) FROM …`. Null for any other SELECT.
const expr::ExplodeRename* exploded_search(const SelectStatement& select);

// What such a SELECT has in place of the rows of FROM: a column `id` with the `_id`s of the nearest among the rows that
// pass WHERE, or with their positions if there is no `_id`, and a column `d` with their distances.
Result<BoundFrom> bind_exploded_search(const SelectStatement& select, const Binding& binding);

}  // namespace corvane
