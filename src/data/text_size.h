// How much text rows have, which the size of a dictionary does not say: few long entries may be named by many rows.
#pragma once

#include "base/functional.h"
#include "data/arrays.h"

namespace corvane {

// The bytes of text or binary where each row has its own: an entry of a dictionary counts for each row that names it.
// 0 for other types.
uint64_t text_size(const arrow::Array& array);

// The same for the dictionary-encoded columns of a batch.
uint64_t coded_text_size(const arrow::RecordBatch& batch);

// Hands over the rows in batches whose dictionary-encoded columns have `most_bytes` of text at most. A row with more comes
// alone.
Status cut_by_text(const BatchPtr& batch, uint64_t most_bytes, FunctionRef<Status(const BatchPtr&)> sink);

}  // namespace corvane
