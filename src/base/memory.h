// Working memory. It comes from Arrow's pool, which keeps large blocks between queries; `malloc` gives them back to
// the system each time, and touching 160 MB anew then costs 48 ms instead of 2.
#pragma once

#include <arrow/buffer.h>
#include <arrow/stl_allocator.h>

#include <vector>

#include "base/result.h"

namespace corvane {

// For everything that grows with the number of rows.
template <class T>
using Vector = std::vector<T, arrow::stl::allocator<T>>;

template <class T>
struct RawAllocator : arrow::stl::allocator<T> {
  template <class U>
  struct rebind {
    using other = RawAllocator<U>;
  };
  using arrow::stl::allocator<T>::construct;
  template <class U>
  void construct(U* place) {
    ::new (static_cast<void*>(place)) U;
  }
};

// A `Vector` that leaves new plain values as they are: one thread zeroing them can take longer than all filling them.
template <class T>
using RawVector = std::vector<T, RawAllocator<T>>;

using BufferPtr = std::shared_ptr<arrow::Buffer>;

// Room for `count` values, not initialised.
template <class T>
Result<BufferPtr> allocate(size_t count) {
  if (count > INT64_MAX / sizeof(T)) return fail(ErrorKind::OutOfMemory, "out of memory");
  return BufferPtr(TRY(arrow::AllocateBuffer(static_cast<int64_t>(count * sizeof(T)))));
}

// Hands the values to Arrow without copying them.
template <class T>
BufferPtr to_buffer(Vector<T> values) {
  struct Owner : arrow::Buffer {
    explicit Owner(Vector<T> owned)
        : Buffer(reinterpret_cast<const uint8_t*>(owned.data()), owned.size() * sizeof(T)), values(std::move(owned)) {}
    Vector<T> values;
  };
  values.reserve(1);  // Arrow takes a buffer without an address for a missing one
  return std::make_shared<Owner>(std::move(values));
}

}  // namespace corvane
