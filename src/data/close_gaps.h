// Leaving out few of many rows.
#pragma once

#include "data/bitmap.h"

namespace corvane {

// The rows whose bit is set, in their order. As long as most are, this is faster than `take`.
Result<ArrayPtr> keep(const ArrayPtr& array, const Bitmap& rows);

}  // namespace corvane
