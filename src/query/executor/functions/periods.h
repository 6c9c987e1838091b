// Texts that all moments of a day, an hour, a minute or a second have in common.
#pragma once

#include "query/executor/expressions/kernel.h"

namespace corvane {

enum class Period : uint8_t { Second, Minute, Hour, Day };

// A kernel that runs `kernel` once for each period that the rows lie in, if these are few, and else for each row. The
// first argument of `kernel` are timestamps or dates, and it answers with text. Groups by day then look up the keys of
// a small dictionary, and not as many texts as there are rows.
Kernel once_per_period(Kernel kernel, Period period);

}  // namespace corvane
