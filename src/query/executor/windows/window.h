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
  // A promise to use only the rows to which `ranked_by` (ROW_NUMBER, RANK or DENSE_RANK) gives no more than this.
  RowBound most_rows;
  WindowKind ranked_by = WindowKind::RowNumber;
};

// The rows of `input` in their order, followed by one column without a name for each call.
SourcePtr append_window(SourcePtr input, Window window, QueryContext& context);

}  // namespace corvane
