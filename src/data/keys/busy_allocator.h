// Memory for tables of keys and groups.
#pragma once

#include "base/memory.h"

namespace corvane {

// For vectors that grow and go again and again while a query runs. Arrow's pool gives freed blocks back to the system
// after 10 ms, and then grouping ten million keys would spend two thirds of its time waiting for new pages.
template <class T>
RawAllocator<T> busy_allocator() {
  return {arrow::stl::allocator<T>(arrow::system_memory_pool())};
}

}  // namespace corvane
