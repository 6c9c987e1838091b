// Reads the morsels of a wave in parallel.
#pragma once

#include "data/stream/batch_source.h"

namespace corvane {

// What a wave may hold without being charged to the budget.
constexpr uint64_t kWaveBytes = crossover(128 << 20);

// Calls `read` for each of `morsels`, on all cores. After an error they end before the one that brought it: a reader to
// whom these rows are enough passes over the error, as one thread alone would never have met it.
Status read_morsels(std::vector<Batches>& morsels, FunctionRef<Status(size_t morsel)> read);

// Calls `read` for the first of `count` morsels, on all cores, and returns how many it were: none begins once they have
// taken half of what the budget had left. The other half is for what is made of them. There is always one.
Result<size_t> read_what_fits(size_t count, const QueryMemoryBudget& budget, FunctionRef<Status(size_t morsel)> read);

}  // namespace corvane
