// Whether queries are planned at all. Tests compare their answers with those of queries that run as they are written.
#pragma once

#include <atomic>

namespace corvane {

namespace detail {
inline std::atomic<bool> rewrites_enabled = true;
}

// Without rewrites, conditions are tested where they stand, joins run in their written order, correlated subqueries run
// for each outer row, and no index is read.
inline bool rewrites_enabled() { return detail::rewrites_enabled.load(std::memory_order_relaxed); }

}  // namespace corvane
