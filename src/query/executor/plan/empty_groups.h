// A subquery that aggregates without GROUP BY has an answer for each outer row, also for one without partners:
//
//   SELECT o.k, (SELECT COUNT(*) + o.x FROM p WHERE p.k = o.k) FROM o
//
// Run for many outer rows at once, it groups by their number, which gives groups only to those that have partners.
#pragma once

#include "query/executor/aggregation/aggregate_call.h"
#include "query/executor/plan/relation.h"

namespace corvane {

// `groups`, and a group of no rows for each row of `outer` that has none. The columns stay where they are: `groups`
// begins with those of `outer`, of which the last one is the number, and ends with the results of `calls`.
Result<RelationPtr> with_empty_groups(RelationPtr groups, RelationPtr outer, std::vector<AggregateCall> calls,
                                      QueryContext& context);

}  // namespace corvane
