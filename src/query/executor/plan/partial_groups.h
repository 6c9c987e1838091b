// Grouping one input of an inner join before it is joined, so that the join makes a pair for each group and not for
// each row:
//
//   SELECT COUNT(*) FROM a JOIN b ON a.k = b.k     is
//   SELECT SUM(rows) FROM (SELECT k, COUNT(*) AS rows FROM a GROUP BY k) a JOIN b ON a.k = b.k
#pragma once

#include "query/executor/aggregation/aggregation.h"
#include "query/executor/plan/relation.h"

namespace corvane {

// As `aggregate` over the rows of `input` that meet `conditions`; the aggregation reads the columns of `input` by its
// numbers. Null where that can't be done, or where the estimates promise no clear gain. An argument is computed also for
// rows without a partner, so one that may fail can bring an error of its own.
SourcePtr aggregate_below_join(const RelationPtr& input, const Expressions& conditions, const Aggregation& aggregation,
                               QueryContext& context);

}  // namespace corvane
