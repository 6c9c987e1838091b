// GROUP BY, and aggregates without it.
#pragma once

#include <atomic>

#include "query/executor/aggregation/aggregate_call.h"
#include "storage/on_demand/mmap_scan/top_rows.h"

namespace corvane {

// A promise to use only the groups that are first by the result of one of the calls.
struct TopGroups {
  std::shared_ptr<const TopRows> rows;
  size_t call;
};

struct Aggregation {
  std::vector<Expression> keys;  // without any, all rows are one group, also when there are no rows
  std::vector<AggregateCall> calls;
  // Positions in `keys`. Each set gives its groups in turn, with NULL in the keys that it leaves out. Without sets
  // there is one of all keys.
  std::vector<std::vector<size_t>> sets;
  RowBound group_bound;                          // a promise to use no more groups than these
  std::atomic<uint64_t>* batch_count = nullptr;  // if given, goes up with each batch that is read
  std::optional<TopGroups> top;
};

// One row for each group, in order of first appearance: the keys, then the calls. The columns have no names. Groups
// that `top` does not want may be missing.
SourcePtr aggregate(SourcePtr input, Aggregation aggregation, QueryContext& context);

// Every row of `input`, followed by the results of `calls` over all of them: GROUP_CONCAT in a query without groups.
SourcePtr append_totals(SourcePtr input, std::vector<AggregateCall> calls, QueryContext& context);

}  // namespace corvane
