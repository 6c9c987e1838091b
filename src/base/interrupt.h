// Ctrl-C for code that blocks outside the Python interpreter, such as a server.
#pragma once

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
  void wait() const;

  struct Slot;

 private:
  explicit InterruptWatch(Slot* slot) : slot_(slot) {}

  Slot* slot_;
};

}  // namespace corvane
