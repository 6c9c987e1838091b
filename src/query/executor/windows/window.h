// Window functions over the rows of a query.
#pragma once

#include "query/executor/operators/order.h"
#include "query/executor/windows/window_call.h"

namespace corvane {

// The calls that share one PARTITION BY and ORDER BY, and so one sort.
struct Window {
  std::vector<Expression> partition_by;
  std::vector<SortKey> order_by;
  std::vector<WindowCall> calls;
  RowBound most_rows;  // a promise to use only so many rows of a partition, the first ones
};

// The rows of `input` in their order, followed by one column without a name for each call.
SourcePtr append_window(SourcePtr input, Window window, QueryContext& context);

}  // namespace corvane
