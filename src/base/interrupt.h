// Ctrl-C for code that blocks outside the Python interpreter, such as a server.
#pragma once

#include "base/functional.h"
#include "base/result.h"

namespace corvane {

// Notices every SIGINT that comes while it lives. The handler that was there before is called as well, unless one of
// the watches belongs to the main thread: that thread will answer the signal by returning from its server.
class InterruptWatch {
 public:
  static Result<InterruptWatch> begin();

  InterruptWatch(InterruptWatch&& other) noexcept : slot_(std::exchange(other.slot_, nullptr)) {}
  ~InterruptWatch();

  // Becomes readable when a signal has come, so that `poll` can wait for it.
  int descriptor() const;
  // Also ends when `is_stopped` returns true, which is asked after each signal to the thread, and twice a second.
  void wait(FunctionRef<bool()> is_stopped) const;
  static constexpr int kLongestPoll = 500;  // ms

  // Ends the wait of all that live.
  static void interrupt_all();

  struct Slot;

 private:
  explicit InterruptWatch(Slot* slot) : slot_(slot) {}

  Slot* slot_;
};

}  // namespace corvane
