// How many statements of all clients may run at once.
#pragma once

#include <chrono>
#include <condition_variable>
#include <list>
#include <mutex>

#include "base/result.h"

namespace corvane {

// Whoever has waited longest gets the next free slot.
class StatementSlots {
 public:
  StatementSlots(uint64_t count, std::chrono::milliseconds longest_wait)
      : count_(count), free_(count), longest_wait_(longest_wait) {}

  // The right to run one statement.
  class Slot {
   public:
    explicit Slot(StatementSlots& slots) : slots_(&slots) {}
    Slot(Slot&& other) noexcept : slots_(std::exchange(other.slots_, nullptr)) {}
    ~Slot() {
      if (slots_) slots_->release();
    }

   private:
    StatementSlots* slots_;
  };

  // Fails when none has become free in time.
  Result<Slot> take();
  // Nobody gets a slot any more, and nobody waits for one.
  void close();

 private:
  struct Waiter {
    std::condition_variable called;
    bool has_slot = false;
  };

  void release();

  const uint64_t count_;
  std::mutex mutex_;
  uint64_t free_;  // 0 while anybody waits
  std::list<Waiter*> waiters_;
  bool closed_ = false;
  const std::chrono::milliseconds longest_wait_;
};

}  // namespace corvane
