#pragma once

#include "query/executor/windows/window.h"

namespace corvane {

// Passes over some rows of `input` that `most_rows` leaves out. It looks at one batch at a time, so it saves memory
// where many rows of a partition come together.
SourcePtr near_first_rows(SourcePtr input, const Window& window);

}  // namespace corvane
