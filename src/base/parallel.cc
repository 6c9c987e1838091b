#include "base/parallel.h"

#include <oneapi/tbb/global_control.h>
#include <oneapi/tbb/task_arena.h>
#include <oneapi/tbb/task_group.h>
#include <pthread.h>
#include <sys/resource.h>

#include <algorithm>
#include <atomic>
#include <mutex>

namespace corvane {
namespace {

// As much as the threads have that call the engine, and work along. It counts against a limit even while untouched.
constexpr size_t kWorkerStackBytes = 8 << 20;
// A worker that cannot get its stack ends the process. So a process with a limit on its memory has fewer of them.
constexpr rlim_t kLimitPerThread = 128 << 20;

size_t affordable_threads() {
  rlim_t threads = tbb::this_task_arena::max_concurrency();
  for (const auto resource : {RLIMIT_DATA, RLIMIT_AS}) {
    if (rlimit limit; getrlimit(resource, &limit) == 0) threads = std::min(threads, limit.rlim_cur / kLimitPerThread);
  }
  return std::max<size_t>(threads, 1);
}

size_t& pool_size() {
  static size_t size = [] {
    using Control = tbb::global_control;
    const size_t threads = affordable_threads();
    // Never destroyed: that would wait for the workers while the process exits. The pointers are for leak checkers.
    [[gnu::used]] static const Control* const controls[] = {new Control(Control::thread_stack_size, kWorkerStackBytes),
                                                            new Control(Control::max_allowed_parallelism, threads)};
    pthread_atfork(nullptr, nullptr, [] { pool_size() = 1; });
    return threads;
  }();
  return size;
}

Status call(FunctionRef<Status(size_t)> body, size_t index) {
  try {
    return body(index);
  } catch (...) {
    return from_current_exception();
  }
}

}  // namespace

size_t thread_count() { return pool_size(); }

Status parallel_for(size_t count, FunctionRef<Status(size_t)> body) {
  const size_t threads = count <= 1 ? 1 : std::min(count, thread_count());
  if (threads == 1) {
    for (size_t index = 0; index < count; ++index) TRY(call(body, index));
    return {};
  }

  std::atomic<size_t> next = 0;
  std::mutex mutex;
  size_t first_failed = count;
  Status status;
  const auto work = [&] {
    for (size_t index; (index = next.fetch_add(1, std::memory_order_relaxed)) < count;) {
      Status outcome = call(body, index);
      if (outcome) continue;
      next = count;
      const std::lock_guard lock(mutex);
      if (index < first_failed) {
        first_failed = index;
        status = std::move(outcome);
      }
    }
  };
  tbb::this_task_arena::isolate([&] {
    tbb::task_group tasks;
    for (size_t i = 1; i < threads; ++i) tasks.run(work);
    tasks.run_and_wait(work);
  });
  return status;
}

Status parallel_ranges(size_t count, size_t grain, FunctionRef<Status(size_t, size_t)> body) {
  return parallel_for((count + grain - 1) / grain,
                      [&](size_t range) { return body(range * grain, std::min(count, (range + 1) * grain)); });
}

}  // namespace corvane
