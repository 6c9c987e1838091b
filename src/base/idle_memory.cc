#include "base/idle_memory.h"

#include <arrow/memory_pool.h>
#include <malloc.h>
#include <pthread.h>

#include <atomic>
#include <chrono>
#include <thread>

#include "base/exit.h"
#include "base/fork.h"
#include "base/signals.h"

namespace corvane {
namespace {

using Clock = std::chrono::steady_clock;
constexpr Clock::duration kIdleTime = std::chrono::seconds(1);

std::atomic<Clock::time_point> last_use;
std::atomic<bool> is_much = false, is_waiting = false;

// A forked child has no thread that waits.
[[maybe_unused]] const int kIdleMemoryInChild = pthread_atfork(nullptr, nullptr, [] { is_waiting = false; });

void* wait_and_release(void*) {
  for (Clock::time_point due; (due = last_use.load() + kIdleTime) > Clock::now();) std::this_thread::sleep_until(due);
  const std::optional<ExitDelay> delay = ExitDelay::begin();
  if (!delay) return nullptr;
  is_much = is_waiting = false;
  // What threads that have ended left behind is only given back by one that has a heap of its own. The allocator has
  // locks meanwhile, which a child would find taken.
  const ForkDelay whole;
  uint8_t* bytes;
  if (arrow::default_memory_pool()->Allocate(1, &bytes).ok()) arrow::default_memory_pool()->Free(bytes, 1);
  release_own_memory();
  malloc_trim(0);
  return nullptr;
}

}  // namespace

void share_heaps() {
  constexpr int kHeaps = 4;
  mallopt(M_ARENA_MAX, kHeaps);
}

void release_own_memory() { arrow::default_memory_pool()->ReleaseUnused(); }

void note_much_memory() {
  if (!is_much) is_much = true;
}

void release_memory_when_idle() {
  if (!is_much) return;
  last_use = Clock::now();
  if (is_waiting.exchange(true)) return;
  const BlockedSignals in_thread;
  pthread_t thread;
  if (pthread_create(&thread, nullptr, wait_and_release, nullptr) == 0) {
    pthread_detach(thread);
  } else {
    is_waiting = false;  // the next query may have more luck
  }
}

}  // namespace corvane
