// A bound on the threads of parallel loops.
#pragma once

#include <cstddef>

namespace corvane {

// While this lives, the loops of the thread that made it, and the loops within them, use at most `threads` threads.
class ThreadLimit {
 public:
  explicit ThreadLimit(size_t threads);
  ThreadLimit(const ThreadLimit&) = delete;
  ~ThreadLimit();

 private:
  const size_t before_;
};

}  // namespace corvane
