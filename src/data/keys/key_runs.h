// Runs of neighbouring rows with the same key. Rows that are sorted, or that come as visits do in a log, are mostly
// like the one before them, and then only the first row of each run need be hashed and looked up.
#pragma once

#include "data/keys/comparable_column.h"

namespace corvane {

struct KeyRuns {
  Selection first_rows;  // ascending; never empty

  // The number of its run for each of `rows` rows.
  Selection run_of_row(size_t rows) const;
};

KeyRuns all_runs(std::span<const ComparableColumn> columns);
// Nothing unless runs have two rows or more on average. Neighbours may be equal and yet in two runs.
std::optional<KeyRuns> find_runs(std::span<const ComparableColumn> columns);

}  // namespace corvane
