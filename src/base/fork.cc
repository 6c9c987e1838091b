#include "base/fork.h"

#include <pthread.h>

#include <atomic>
#include <chrono>
#include <thread>

namespace corvane {

// Nothing of it is ever destroyed: other threads may still be at work while the process exits.
class AllForkSafeMutexes {
 public:
  static void add(ForkSafeMutex& mutex) {
    const std::lock_guard lock(list_mutex);
    mutex.next_ = first;
    if (first) first->previous_ = &mutex;
    first = &mutex;
  }

  static void remove(ForkSafeMutex& mutex) {
    const std::lock_guard lock(list_mutex);
    (mutex.previous_ ? mutex.previous_->next_ : first) = mutex.next_;
    if (mutex.next_) mutex.next_->previous_ = mutex.previous_;
  }

  static void count_delay(int change) {
    const std::lock_guard lock(list_mutex);
    delays += change;
  }

  // Where many threads have short delays again and again, as while each row brings a regular expression to compile, a
  // fork would wait for seconds. But whoever comes here may have what the fork waits for, so it waits for a moment only.
  static void let_fork_begin() {
    for (int looks = 20; is_fork_waiting && looks > 0; --looks) std::this_thread::sleep_for(kPause);
  }

  // Waits for none while it has another: whoever has that one may need this first.
  static void lock() {
    for (;;) {
      list_mutex.lock();
      ForkSafeMutex* busy = first;
      while (busy && busy->try_lock()) busy = busy->next_;
      is_fork_waiting = busy || delays > 0;
      if (!is_fork_waiting) return;
      unlock_up_to(busy);
      std::this_thread::sleep_for(kPause);
    }
  }

  static void unlock() { unlock_up_to(nullptr); }

 private:
  static void unlock_up_to(const ForkSafeMutex* end) {
    for (ForkSafeMutex* held = first; held != end; held = held->next_) held->unlock();
    list_mutex.unlock();
  }

  static constinit inline std::mutex list_mutex;
  static constinit inline ForkSafeMutex* first = nullptr;
  static constinit inline int delays = 0;
  static constinit inline std::atomic<bool> is_fork_waiting = false;
  static constexpr std::chrono::microseconds kPause{20};
};

namespace {

std::atomic<uint32_t> number = 0;

// All handlers are registered when the module is loaded. Were a thread to do it at its first call, while another forks, the
// child would lack the handler, or wait for that call to end. This one comes first, so that the others find the mutexes
// free.
[[gnu::constructor(101)]] void register_handlers() {
  pthread_atfork(AllForkSafeMutexes::lock, AllForkSafeMutexes::unlock, [] {
    ++number;
    AllForkSafeMutexes::unlock();
  });
}

}  // namespace

uint32_t process_number() { return number.load(std::memory_order_relaxed); }

// The first thread that comes to a static of a function makes it, and the others wait. A child that was forked
// meanwhile would wait for ever, so a fork waits instead. For that the linker puts these functions in the place of the
// compiler's (`--wrap` in CMakeLists.txt).
extern "C" {
int __real___cxa_guard_acquire(void* guard);
void __real___cxa_guard_release(void* guard);
void __real___cxa_guard_abort(void* guard);

int __wrap___cxa_guard_acquire(void* guard) {
  AllForkSafeMutexes::count_delay(1);
  const int is_to_be_made = __real___cxa_guard_acquire(guard);
  if (!is_to_be_made) AllForkSafeMutexes::count_delay(-1);
  return is_to_be_made;
}

void __wrap___cxa_guard_release(void* guard) {
  __real___cxa_guard_release(guard);
  AllForkSafeMutexes::count_delay(-1);
}

void __wrap___cxa_guard_abort(void* guard) {
  __real___cxa_guard_abort(guard);
  AllForkSafeMutexes::count_delay(-1);
}
}

ForkSafeMutex::ForkSafeMutex() { AllForkSafeMutexes::add(*this); }
ForkSafeMutex::~ForkSafeMutex() { AllForkSafeMutexes::remove(*this); }

ForkDelay::ForkDelay() {
  AllForkSafeMutexes::let_fork_begin();
  AllForkSafeMutexes::count_delay(1);
}
ForkDelay::~ForkDelay() { AllForkSafeMutexes::count_delay(-1); }

}  // namespace corvane
