// How deep a thread may recurse.
#pragma once

#include <cstddef>

namespace corvane {

// What the deepest tree takes: to be parsed, copied and walked, as worker threads do too, and to be bound and run.
constexpr size_t kStackOfWalk = 4 << 20, kStackOfQuery = 8 << 20;

// `levels` where the calling thread still has nearly all of `stack`, which has room for them; else the share of them that
// fits into what is left.
size_t affordable_levels(size_t levels, size_t stack);

}  // namespace corvane
