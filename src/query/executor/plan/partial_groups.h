// Grouping inputs of a join before they are joined, so that the join makes a pair for each group and not for each row:
//
//   SELECT SUM(a.x), SUM(b.y) FROM a JOIN b ON a.k = b.k     is
//   SELECT SUM(a.x * b.rows), SUM(b.y * a.rows)
//   FROM (SELECT k, SUM(x) AS x, COUNT(*) AS rows FROM a GROUP BY k) a
//   JOIN (SELECT k, SUM(y) AS y, COUNT(*) AS rows FROM b GROUP BY k) b ON a.k = b.k
//
// An input is grouped where that costs less than the pairs that it saves. Several may be joined first and grouped then:
// their groups are made in the same way.
#pragma once

#include "query/executor/aggregation/aggregation.h"
#include "query/executor/plan/relation.h"

namespace corvane {

// As `aggregate` over the rows of `input` that meet `conditions`; the aggregation reads the columns of `input` by its
// numbers. Null where that can't be done, or where the estimates promise no clear gain. An argument is computed also for
// rows without a partner, so one that may fail can bring an error of its own. Without calls the groups are DISTINCT rows.
SourcePtr aggregate_below_join(const RelationPtr& input, const Expressions& conditions, const Aggregation& aggregation,
                               QueryContext& context);

}  // namespace corvane
