// Many arrays as one, copied by all cores. `concatenate` and `plain`, which arrays.h declares, are defined with it.
#pragma once

#include "data/arrays.h"

namespace corvane {

// All rows in one batch, as callers outside the engine get them (array_value.h). Text and binary of more than 2 GiB
// become LargeUtf8 and LargeBinary.
Result<BatchPtr> exported_as_one(const arrow::Schema& schema, const Batches& batches);

}  // namespace corvane
