// Aggregates over whole partitions: every row gets the result of its partition, so no row is sorted.
#pragma once

#include "query/executor/aggregation/aggregate_call.h"
#include "query/executor/windows/window_call.h"

namespace corvane {

// The aggregate that `call` is over each whole partition, if it is one.
std::optional<AggregateCall> as_total(const WindowCall& call);

// For each call a column with one value for each partition. `partitions` has the number of each row's partition, from 0
// on without a gap; without any, all rows are one.
Result<arrow::ArrayVector> compute_totals(const std::vector<AggregateCall>& calls, const Batches& batches,
                                          RowSpan partitions, QueryContext& context);

}  // namespace corvane
