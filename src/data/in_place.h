// Changing arrays in their own buffers where nobody else holds them.
#pragma once

#include "data/bitmap.h"

namespace corvane {

// Whether the values of a fixed-width array, or the codes of dictionary text, may be written to: they begin with its
// buffer, and nobody else would see it.
bool is_only_holder(const ArrayPtr& array);

// The rows whose bit is set, in their order. As long as most are, this is faster than `take`.
Result<ArrayPtr> keep(ArrayPtr array, const Bitmap& rows);

}  // namespace corvane
