// ORDER BY, OFFSET and LIMIT.
#pragma once

#include "query/executor/expressions/expression.h"
#include "storage/on_demand/mmap_scan/top_rows.h"

namespace corvane {

struct SortKey {
  Expression value;
  bool descending = false;
  std::optional<bool> nulls_first;  // unless it is given, NULL sorts as the largest value
};

struct Page {
  uint64_t offset = 0;
  RowBound limit;

  // OFFSET and LIMIT together: how many of the ordered rows are needed to fill the page.
  uint64_t end() const {
    uint64_t end;
    return !limit || __builtin_add_overflow(offset, *limit, &end) ? UINT64_MAX : end;
  }
};

// The rows of `input` that `page` takes from their order, whose keys are columns of it. Numbers come before NaN; ties
// stay in the order of `input`. Without keys nothing is sorted, and `input` is read no further than the page needs.
// `top` is what a scan below `input` was given; it is about the first key.
SourcePtr order(SourcePtr input, std::vector<SortKey> keys, Page page, QueryContext& context,
                std::shared_ptr<TopRows> top = nullptr);

// The rows, given their values in the column of `top`, that may still be wanted, ascending.
Result<Selection> rows_at_top(const ArrayPtr& values, const TopRows& top);

}  // namespace corvane
