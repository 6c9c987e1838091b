// Changes to arrays that nobody else holds, in their own buffers.
#pragma once

#include "data/bitmap.h"

namespace corvane {

// The values of a fixed-width array, for writing. They are copied only if somebody else can see them.
Result<BufferPtr> writable_values(ArrayPtr array);

// The rows whose bit is set, in their order. As long as most are, this is faster than `take`.
Result<ArrayPtr> keep(ArrayPtr array, const Bitmap& rows);

}  // namespace corvane
