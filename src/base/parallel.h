// Parallel loops. Everything that the engine does on several cores goes through them.
#pragma once

#include "base/functional.h"
#include "base/result.h"

namespace corvane {

// How many threads a loop may use. 1 in a forked child, which has inherited none of the pool's threads.
size_t thread_count();

// How many of `wanted` new threads the system allows the process at this moment.
size_t startable_threads(size_t wanted);

// Calls `body(0)` to `body(count - 1)` on all cores. Calls begin in ascending order, none begins after one has failed,
// and the error is that of the lowest index, as in a serial loop. Loops may nest. A thread that waits for its loop
// takes up no work of another, so it may hold a table's lock meanwhile.
Status parallel_for(size_t count, FunctionRef<Status(size_t index)> body);

// Calls `body(begin, end)` in parallel for consecutive ranges of `grain` items that cover [0, count).
Status parallel_ranges(size_t count, size_t grain, FunctionRef<Status(size_t begin, size_t end)> body);

}  // namespace corvane
