// Adjacent inner joins as one join of many inputs, whose order is chosen when it is opened.
//
//   SELECT … FROM a JOIN b ON a.k = b.k, c WHERE b.k = c.k AND c.x = 1 AND (a.y = 1 AND b.y = 2 OR a.y = 2 AND b.y = 1)
//
//   inputs        a with y IN (1, 2)    b with y IN (1, 2)    c with x = 1
//   equal columns a.k, b.k, c.k: any two of them can be the keys of a join
//   for pairs     the OR, as soon as a and b have met
//
// What may fail on some row keeps its place: it is tested on the finished rows, in the order in which it is written.
// Before that it serves as a hint, which lets a row pass on which it fails.
#pragma once

#include "query/executor/plan/join_inputs.h"
#include "query/planner/join_order.h"

namespace corvane {

// Fewer rows are tested sooner than a filter for them is made.
inline constexpr double kLeastRowsToFilter = 4 * kBatchRows;

struct JoinConditions;

// The order in which the inputs had best be joined, with the estimates behind it.
std::vector<JoinStep> plan_inner_join(const JoinConditions& conditions);

// Plans the join, reads all build sides and returns the rows. The conditions of `request` are among those of `inputs`.
Result<SourcePtr> open_inner_join(JoinInputs inputs, const RowRequest& request, QueryContext& context);

}  // namespace corvane
