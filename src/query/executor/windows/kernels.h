// The window functions over rows that have been sorted.
#pragma once

#include "query/executor/operators/materialized_rows.h"
#include "query/executor/operators/sort_rows.h"
#include "query/executor/windows/window_call.h"

namespace corvane {

// The results of one call, in the order of the input.
struct WindowColumn {
  MaterializedColumn values;
  RawVector<uint32_t> sources;  // none, or for each row its place in `values` or `kNoRow`

  Result<ArrayPtr> slice(size_t first, size_t count) const;
};

// Whether the call needs `SortedRows::ties`.
bool looks_at_peers(const WindowCall& call);

// `values` has the call's value for each row, and then its fallback for each row; it is null when there is no value.
Result<WindowColumn> compute_window(const WindowCall& call, const SortedRows& sorted, const ArrayPtr& values);

}  // namespace corvane
