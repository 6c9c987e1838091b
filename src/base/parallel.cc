#include "base/parallel.h"

#include <oneapi/tbb/global_control.h>
#include <oneapi/tbb/task_arena.h>
#include <oneapi/tbb/task_group.h>
#include <pthread.h>
#include <signal.h>
#include <sys/mman.h>
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <bitset>
#include <chrono>
#include <climits>
#include <latch>
#include <memory>
#include <mutex>
#include <span>
#include <system_error>
#include <thread>
#include <vector>

#include "base/cancellation.h"
#include "base/environment.h"
#include "base/exit.h"
#include "base/fork.h"
#include "base/numbers.h"
#include "base/signals.h"
#include "base/text.h"
#include "base/thread_limit.h"

namespace corvane {
namespace {

// As much as the threads have that call the engine, and work along. It counts against a limit even while untouched.
constexpr size_t kWorkerStackBytes = 8 << 20;
// A worker that cannot get its stack ends the process. So a process with a limit on its memory has fewer of them.
constexpr rlim_t kLimitPerThread = 128 << 20;
constexpr uint64_t kMostWorkers = 1024;

// Above the number of cores too, but never fewer than two workers: 0 and 1 mean the default.
std::optional<uint64_t> requested_workers() {
  const std::string setting = environment_variable("CORV_SCAN_THREADS").value_or("");
  const std::optional<uint64_t> workers = parse_unsigned(trim(setting));
  return workers && *workers > 1 ? workers : std::nullopt;
}

size_t affordable_threads() {
  const std::optional<uint64_t> workers = requested_workers();
  rlim_t threads = workers ? std::min(*workers, kMostWorkers) + 1 : tbb::this_task_arena::max_concurrency();
  for (const auto resource : {RLIMIT_DATA, RLIMIT_AS}) {
    if (rlimit limit; getrlimit(resource, &limit) == 0) threads = std::min(threads, limit.rlim_cur / kLimitPerThread);
  }
  return std::max<size_t>(threads, 1);
}

std::atomic<size_t> known_pool_size = 0;  // 0 before anybody has asked, 1 while that is worked out

// A child can only have workers if oneTBB had not begun in the parent.
[[maybe_unused]] const int kPoolInChild = pthread_atfork(nullptr, nullptr, [] {
  if (known_pool_size > 0) known_pool_size = 1;
});

size_t pool_size() {
  size_t known = known_pool_size.load(std::memory_order_relaxed);
  if (known == 0 && known_pool_size.compare_exchange_strong(known, 1)) known_pool_size = known = affordable_threads();
  return known;
}

// How many of `threads` the process has room for, now.
size_t threads_with_room(size_t threads) {
  for (; threads > 1; threads /= 2) {
    const size_t bytes = threads * kLimitPerThread;
    void* const room = mmap(nullptr, bytes, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
    if (room == MAP_FAILED) continue;
    munmap(room, bytes);
    break;
  }
  return threads;
}

// Has all workers start, and names them. oneTBB would start each when it first needs it.
void start_workers([[maybe_unused]] int threads) {
#ifndef __SANITIZE_THREAD__
  const auto latest = std::chrono::steady_clock::now() + std::chrono::seconds(1);
  const pthread_t caller = pthread_self();
  std::atomic<int> missing = threads, next_number = 0;
  const auto meet = [&] {
    if (pthread_self() != caller) pthread_setname_np(pthread_self(), concat("corv-scan-", next_number++).c_str());
    for (--missing; missing > 0 && std::chrono::steady_clock::now() < latest;) std::this_thread::yield();
  };
  tbb::task_arena(threads).execute([&] {
    tbb::task_group tasks;
    for (int i = 1; i < threads; ++i) tasks.run(meet);
    tasks.run_and_wait(meet);
  });
#endif
}

using Keys = std::bitset<PTHREAD_KEYS_MAX>;
Keys keys_of_onetbb;  // and of its allocator

Keys keys_with_data() {
  Keys keys;
  for (pthread_key_t key = 0; key < keys.size(); ++key) keys[key] = pthread_getspecific(key) != nullptr;
  return keys;
}

// Called before each loop that would run in parallel. The first one starts the workers, which then live as long as the
// process: oneTBB ends it if the system refuses one. While there is no room for any, a loop runs in its own thread.
bool set_up_workers() {
  static std::atomic<bool> is_set_up = false;
  if (is_set_up.load(std::memory_order_acquire)) return true;
  static std::mutex mutex;
  const std::lock_guard lock(mutex);
  if (is_set_up) return true;
  const BlockedSignals in_workers;
  const size_t workers = startable_threads(threads_with_room(pool_size()) - 1);
  if (workers == 0) return false;
  const Keys keys_before = keys_with_data();
  using Control = tbb::global_control;
  known_pool_size = 1 + workers;
  // Never destroyed: that would wait for the workers while the process exits. The pointers are for leak checkers.
  [[gnu::used]] static const Control* const controls[] = {new Control(Control::thread_stack_size, kWorkerStackBytes),
                                                          new Control(Control::max_allowed_parallelism, pool_size())};
  [[gnu::used]] static const auto* const keeps_workers = new tbb::task_scheduler_handle(tbb::attach());
  start_workers(pool_size());
  keys_of_onetbb = keys_with_data() & ~keys_before;
  is_set_up = true;
  return true;
}

// Where the loops of one calling thread run. The arena that oneTBB gives a thread by itself is no larger than the
// number of cores.
struct ArenaOfThread {
  // In a forked child it would wait for workers that only the parent has, and at the end of the process use what is being
  // destroyed.
  ~ArenaOfThread() {
    const std::optional<ExitDelay> delay = ExitDelay::begin();
    const bool is_inherited = process != process_number();
    if (is_inherited) forget_thread_data();
    if (!delay || is_inherited) std::ignore = arena.release();
    arena.reset();
  }

  // oneTBB cleans up after a thread when it ends, or the process does, but later than this. In a forked child it would
  // wait for ever for what other threads of the parent had. What other libraries keep for the thread stays.
  static void forget_thread_data() {
    for (pthread_key_t key = 0; key < keys_of_onetbb.size(); ++key) {
      if (keys_of_onetbb[key]) pthread_setspecific(key, nullptr);
    }
  }

  std::unique_ptr<tbb::task_arena> arena = std::make_unique<tbb::task_arena>(static_cast<int>(pool_size()));
  const uint32_t process = process_number();
};

thread_local size_t thread_limit = SIZE_MAX;
thread_local bool is_in_loop = false;
thread_local const std::atomic<bool>* cancelled_by = nullptr;

Status call(FunctionRef<Status(size_t)> body, size_t index) {
  try {
    return body(index);
  } catch (...) {
    return from_current_exception();
  }
}

}  // namespace

ThreadLimit::ThreadLimit(size_t threads) : before_(std::exchange(thread_limit, std::max<size_t>(threads, 1))) {}
ThreadLimit::~ThreadLimit() { thread_limit = before_; }

CancelledBy::CancelledBy(const std::atomic<bool>* cancelled) : before_(std::exchange(cancelled_by, cancelled)) {}
CancelledBy::~CancelledBy() { cancelled_by = before_; }

Status check_cancelled() {
  const bool is_cancelled = cancelled_by && cancelled_by->load(std::memory_order_relaxed);
  return is_cancelled || is_exiting() ? fail(ErrorKind::Interrupted, "query cancelled") : Status();
}

size_t thread_count() { return std::min(pool_size(), thread_limit); }

size_t startable_threads(size_t wanted) try {
  const BlockedSignals in_threads;
  std::latch counted(1);
  std::vector<pid_t> ids(wanted);
  std::vector<std::jthread> threads;
  threads.reserve(wanted);
  size_t started = 0;
  try {
    for (; started < wanted; ++started) {
      threads.emplace_back([&counted, &id = ids[started]] {
        id = gettid();
        counted.wait();
      });
    }
  } catch (const std::exception&) {  // also for want of memory: those that have started wait for `counted`
  }
  counted.count_down();
  threads.clear();
  // The system counts a thread until shortly after it has been joined. Another might get its number meanwhile.
  int looks = 1'000;
  for (const pid_t id : std::span(ids).first(started)) {
    while (looks-- > 0 && tgkill(getpid(), id, 0) == 0) std::this_thread::yield();
  }
  return started;
} catch (const std::bad_alloc&) {
  return 0;
}

Status parallel_for(size_t count, FunctionRef<Status(size_t)> body) {
  const bool has_workers = count > 1 && thread_count() > 1 && set_up_workers();
  const size_t threads = has_workers ? std::min(count, thread_count()) : 1;
  if (threads == 1) {
    for (size_t index = 0; index < count; ++index) TRY(call(body, index));
    return {};
  }

  std::atomic<size_t> next = 0;
  std::mutex mutex;
  size_t first_failed = count;
  Status status;
  const size_t limit_within = thread_limit == SIZE_MAX ? SIZE_MAX : thread_limit / threads;
  const auto work = [&, cancelled = cancelled_by] {
    const ThreadLimit limit(limit_within);
    const CancelledBy canceller(cancelled);
    const bool was_in_loop = std::exchange(is_in_loop, true);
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
    is_in_loop = was_in_loop;
  };
#ifdef __SANITIZE_THREAD__
  // The sanitizer can't see how oneTBB hands over work, and would report every loop.
  std::vector<std::jthread> helpers;
  while (helpers.size() + 1 < threads) helpers.emplace_back(work);
  work();
  helpers.clear();
  return status;
#endif
  const auto run = [&] {
    tbb::this_task_arena::isolate([&] {
      tbb::task_group tasks;
      for (size_t i = 1; i < threads; ++i) tasks.run(work);
      tasks.run_and_wait(work);
    });
  };
  if (is_in_loop) {
    run();
  } else {
    thread_local ArenaOfThread own;
    own.arena->execute(run);
  }
  return status;
}

Status parallel_ranges(size_t count, size_t grain, FunctionRef<Status(size_t, size_t)> body) {
  if (count == 0) return {};  // then callers that share out evenly have no grain either
  return parallel_for((count + grain - 1) / grain,
                      [&](size_t range) { return body(range * grain, std::min(count, (range + 1) * grain)); });
}

}  // namespace corvane
