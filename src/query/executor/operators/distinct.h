// DISTINCT and DISTINCT ON.
#pragma once

#include "data/stream/batch_source.h"

namespace corvane {

// Of the rows that agree in `key_columns` (at least one) the first, whole and in the order of `input`, which is read no
// further than the consumer asks.
SourcePtr distinct(SourcePtr input, std::vector<int> key_columns, QueryContext& context);

// For a consumer that repeated rows do no harm: they are left out only while they are many.
SourcePtr with_few_repeats(SourcePtr input, QueryContext& context);

}  // namespace corvane
