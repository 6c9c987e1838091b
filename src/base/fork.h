// What a forked child inherits: the memory as it was at one moment, and of the threads only the one that forked.
//
// Whatever another thread was at then stays unfinished in the child. So what guards shared state for moments is a
// `ForkSafeMutex`; steps that a child must find all done or none, a `ForkDelay`; files and sockets have a `Descriptor`;
// and what belongs to threads is made anew in the child, without a destructor, since that might wait for them. No fork
// begins while a static of a function is made.
#pragma once

#include <cstdint>
#include <mutex>

namespace corvane {

// Differs between a process and the children that it forks.
uint32_t process_number();

// A fork waits until nobody has it, so that a child finds it free, and what it guards whole. Not to be held during a
// wait or a parallel loop.
class ForkSafeMutex : public std::mutex {
 public:
  ForkSafeMutex();
  ~ForkSafeMutex();

 private:
  friend class AllForkSafeMutexes;

  ForkSafeMutex* previous_ = nullptr;
  ForkSafeMutex* next_;
};

// While one lives, no fork begins. Any number may live at once, also in one thread. Whoever has one may take mutexes and
// make system calls, but waits for nothing that the thread which forks may hold, such as Python's lock.
class ForkDelay {
 public:
  ForkDelay();
  ForkDelay(const ForkDelay&) = delete;
  ~ForkDelay();
};

}  // namespace corvane
