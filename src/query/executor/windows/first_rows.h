#pragma once

#include "query/executor/windows/window.h"

namespace corvane {

// Passes over some rows of `input` that `most_rows` leaves out. It looks at one batch at a time, so it saves memory
// where many rows of a partition come together.
SourcePtr near_first_rows(SourcePtr input, const Window& window);

// Where fewer rows than these share a wanted place of a partition, finding the first ones doesn't pay.
inline constexpr uint64_t kLeastRowsOfEach = 4;

// Whether rows with these `values` of `keys` have no more than `most` partitions, by about `sample_rows` of them.
Result<bool> seem_to_have_few(std::span<const Expression> keys, std::span<const arrow::ArrayVector> values,
                              int64_t sample_rows, double most);

}  // namespace corvane
