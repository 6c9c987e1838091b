// How deep a thread may recurse.
#pragma once

#include <cstddef>

namespace corvane {

// `levels` where the calling thread still has the stack of an ordinary thread, else the share of them that fits into
// what is left. Recursion over trees costs at most some kilobytes a level, so an ordinary stack has room for all.
size_t affordable_levels(size_t levels);

}  // namespace corvane
