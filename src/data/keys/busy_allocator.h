// Memory for tables of keys and groups.
#pragma once

#include "base/memory.h"

namespace corvane {

// `malloc` gives free memory back to the system once it is more than twice the largest block that was ever mapped by
// itself and then freed. Showing it one of the largest size that counts makes it keep up to 64 MB in each arena, so
// that the next wave or query need not wait for new pages.
inline bool make_malloc_keep_memory() {
  constexpr int64_t kSize = (32 << 20) - (64 << 10);
  arrow::MemoryPool* const pool = arrow::system_memory_pool();
  uint8_t* block;
  if (pool->Allocate(kSize, &block).ok()) pool->Free(block, kSize);
  return true;
}

// For vectors that grow and go again and again while a query runs. Arrow's pool gives freed blocks back to the system
// after 10 ms, and then grouping ten million keys would spend two thirds of its time waiting for new pages.
template <class T>
RawAllocator<T> busy_allocator() {
  [[maybe_unused]] static const bool keeps_memory = make_malloc_keep_memory();
  return {arrow::stl::allocator<T>(arrow::system_memory_pool())};
}

}  // namespace corvane
