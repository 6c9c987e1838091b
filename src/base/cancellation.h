// The end of a thread's work from outside, for loops that are far below whoever knows the statement.
#pragma once

#include <atomic>

#include "base/result.h"

namespace corvane {

// While this lives, the thread that made it and its parallel loops work for whoever may set `cancelled`, if there is one.
class CancelledBy {
 public:
  explicit CancelledBy(const std::atomic<bool>* cancelled);
  CancelledBy(const CancelledBy&) = delete;
  ~CancelledBy();

 private:
  const std::atomic<bool>* const before_;
};

// Fails once the thread's work is cancelled, or the process ends.
Status check_cancelled();

}  // namespace corvane
