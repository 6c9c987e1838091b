// Lets the n-th allocation of the calling thread fail.
#include <cstdlib>
#include <new>

#include "testing.h"

namespace corvane {
namespace {

constinit thread_local int64_t allocations_left = -1;

const TestingFunctions memory_faults_functions([](nb::module_& module) {
  module.def(
      "fail_allocation", [](int64_t n) { allocations_left = n; }, "Lets allocation n fail, counted from 0.");
  module.def(
      "end_allocation_fault", [] { return std::exchange(allocations_left, -1) < 0; }, "Says whether it was reached.");
});

}  // namespace
}  // namespace corvane

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)
void* operator new(size_t size) {
  if (corvane::allocations_left >= 0 && corvane::allocations_left-- == 0) throw std::bad_alloc();
  if (void* const place = std::malloc(size ? size : 1)) return place;
  throw std::bad_alloc();
}
#endif
