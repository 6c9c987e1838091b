#pragma once

#include "query/executor/windows/window.h"

namespace corvane {

// Passes over some rows of `input` that `most_rows` leaves out. It looks at one batch at a time, so it saves memory
// where many rows of a partition come together.
SourcePtr near_first_rows(SourcePtr input, const Window& window);

// About how many rows with these `values` of `keys` are among the first `most_rows` of their partitions, by some
// `sample_rows` of them.
Result<double> estimate_first_rows(std::span<const Expression> keys, std::span<const arrow::ArrayVector> values,
                                   int64_t sample_rows, uint64_t most_rows);

}  // namespace corvane
