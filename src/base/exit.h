// The end of the process. It destroys what other threads may be using at that moment, such as the statics of libraries.
#pragma once

#include <optional>
#include <utility>

namespace corvane {

// Holds up the end of the process, for a moment. Threads that need not end before the process does have one while they
// work.
class ExitDelay {
 public:
  // Nothing once the process ends: then the thread touches nothing any more.
  static std::optional<ExitDelay> begin();

  ExitDelay(ExitDelay&& other) noexcept : counts_(std::exchange(other.counts_, false)) {}
  ~ExitDelay();

 private:
  ExitDelay() = default;

  bool counts_ = true;
};

// Whether the process ends. Statements stop then, as if they were cancelled.
bool is_exiting();

// To be called before anything is destroyed. Waits for the threads that are at work; if one does not stop in time, the
// process ends without destroying anything.
void begin_exit();

}  // namespace corvane
