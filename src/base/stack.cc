#include "base/stack.h"

#include <pthread.h>

#include <algorithm>
#include <cstdint>

namespace corvane {
namespace {

// What may be in use when a thread first calls the engine, and what the deepest level still needs.
constexpr size_t kOutside = 1 << 20, kLastLevel = 256 << 10;

// Where `ulimit -s` is "unlimited", threads would get 2 MiB.
[[maybe_unused]] const bool kIsDefaultRaised = [] {
  pthread_attr_t attributes;
  if (pthread_getattr_default_np(&attributes) != 0) return false;
  size_t size = 0;
  pthread_attr_getstacksize(&attributes, &size);
  const bool is_raised = size < kStackOfQuery && pthread_attr_setstacksize(&attributes, kStackOfQuery) == 0 &&
                         pthread_setattr_default_np(&attributes) == 0;
  pthread_attr_destroy(&attributes);
  return is_raised;
}();

// The lowest address of the calling thread's stack; 0 where nobody knows it.
uintptr_t end_of_stack() {
  pthread_attr_t attributes;
  if (pthread_getattr_np(pthread_self(), &attributes) != 0) return 0;
  void* end = nullptr;
  size_t size = 0;
  pthread_attr_getstack(&attributes, &end, &size);
  pthread_attr_destroy(&attributes);
  return reinterpret_cast<uintptr_t>(end);
}

}  // namespace

size_t affordable_levels(size_t levels, size_t stack) {
  // Of the module's other thread-local data a thread gets its share at first use, and the process ends if it can't.
  [[gnu::tls_model("initial-exec")]] static thread_local uintptr_t end = 0;
  if (end == 0) end = end_of_stack();
  const size_t left = reinterpret_cast<uintptr_t>(__builtin_frame_address(0)) - end;
  if (left >= stack - kOutside) return levels;
  return levels * (std::max(left, kLastLevel) - kLastLevel) / (stack - kOutside);
}

}  // namespace corvane
