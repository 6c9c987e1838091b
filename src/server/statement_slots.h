// How many statements of all clients may run at once.
#pragma once

#include <chrono>
#include <condition_variable>
#include <list>
#include <mutex>

#include "base/result.h"
#include "base/work_slot.h"

namespace corvane {

// Whoever has waited longest gets the next free slot.
class StatementSlots {
 public:
  StatementSlots(uint64_t count, std::chrono::milliseconds longest_wait)
      : count_(count), free_(std::min<uint64_t>(count, INT64_MAX)), longest_wait_(longest_wait) {}

  // Runs `statement` in a slot. Fails when none has become free in time.
  auto run(auto statement) -> decltype(statement()) {
    TRY(take());
    const Slot slot(*this);
    return statement();
  }
  // Nobody gets a slot any more, and nobody waits for one.
  void close();

 private:
  struct Waiter {
    std::condition_variable called;
    bool has_slot = false;
  };

  // One that was taken. Who waits for a table lends it, so that writers of one table leave room for all others.
  class Slot final : public WorkSlot {
   public:
    explicit Slot(StatementSlots& slots) : slots_(slots) {}
    ~Slot() { slots_.release(); }

    void lend() override { slots_.release(); }
    void take_back() override { slots_.take_at_once(); }

   private:
    StatementSlots& slots_;
  };

  Status take();
  void take_at_once();
  void release();

  const uint64_t count_;
  std::mutex mutex_;
  // None while anybody waits. Fewer than 0 when slots were taken back that are lent still.
  int64_t free_;
  std::list<Waiter*> waiters_;
  bool closed_ = false;
  const std::chrono::milliseconds longest_wait_;
};

}  // namespace corvane
