// The border to code that throws.
#pragma once

#include "base/result.h"

namespace corvane {

// The answer of `work`, or what a library or an allocator has thrown in it.
template <class Work>
std::invoke_result_t<Work> caught(Work work) try {
  return work();
} catch (...) {
  return from_current_exception();
}

}  // namespace corvane
