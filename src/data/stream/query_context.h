// What belongs to one running statement and is shared by all its threads: memory budget, cancellation, variables.
#pragma once

#include <algorithm>
#include <atomic>
#include <map>
#include <memory>
#include <string>

#include "base/check.h"
#include "base/result.h"
#include "data/value.h"

namespace corvane {

using Variables = std::map<std::string, Value, std::less<>>;

// How many bytes of operator state a query may hold. Only a `MemoryReservation` charges it, and lets go of no more than
// it was charged for.
class QueryMemoryBudget {
 public:
  // A limit of 0 is none.
  explicit QueryMemoryBudget(uint64_t limit) : limit_(limit) {}

  uint64_t limit() const { return limit_; }
  uint64_t charged() const { return charged_.load(std::memory_order_relaxed); }
  // What will be charged once half of what is left is taken.
  uint64_t half_full() const {
    const uint64_t before = charged(), most = limit_ - 1;  // a limit of 0 is none
    return before + (most - std::min(most, before)) / 2;
  }

 private:
  friend class MemoryReservation;
  Status charge(uint64_t bytes);
  void release(uint64_t bytes) { charged_.fetch_sub(bytes, std::memory_order_relaxed); }

  const uint64_t limit_;
  std::atomic<uint64_t> charged_ = 0;
};

// `CORV_QUERY_MEMORY_MB` in bytes; 1 GiB when it is not set or no number.
uint64_t query_memory_limit_from_env();

// Bytes charged to a budget for as long as this lives. Several threads may let it grow.
class MemoryReservation {
 public:
  explicit MemoryReservation(QueryMemoryBudget& budget) : budget_(&budget) {}
  MemoryReservation(MemoryReservation&& other) noexcept : budget_(other.budget_), bytes_(other.bytes_.exchange(0)) {}
  ~MemoryReservation() { budget_->release(bytes_); }

  Status grow(uint64_t bytes) {
    TRY(budget_->charge(bytes));
    bytes_.fetch_add(bytes, std::memory_order_relaxed);
    return {};
  }

  void shrink(uint64_t bytes) { budget_->release(split_off(bytes)); }

  // What it is charged for now stays charged until the statement ends, and the budget with it.
  void leave_charged() { bytes_ = 0; }

  // Takes over `bytes` of what `other` is charged for, or all of it.
  void take(MemoryReservation& other, uint64_t bytes) { bytes_ += other.split_off(bytes); }
  void take(MemoryReservation& other) { bytes_ += other.bytes_.exchange(0); }

  // Grows or shrinks to `bytes` in all; for one thread at a time.
  Status resize(uint64_t bytes) {
    if (bytes > bytes_) return grow(bytes - bytes_);
    shrink(bytes_ - bytes);
    return {};
  }

 private:
  // Whoever asks for more than there is has let go of what another was charged for. That stays with the other.
  uint64_t split_off(uint64_t bytes) {
    uint64_t before = bytes_.load(std::memory_order_relaxed), taken;
    do {
      taken = std::min(bytes, before);
    } while (!bytes_.compare_exchange_weak(before, before - taken, std::memory_order_relaxed));
    DCHECK(taken == bytes);
    return taken;
  }

  QueryMemoryBudget* budget_;
  std::atomic<uint64_t> bytes_ = 0;
};

// Outlives every source, expression and reservation of its statement.
struct QueryContext {
  QueryContext();

  Status check_cancelled() const;
  // The session variable `name`; null when it is not set.
  const Value* find_variable(std::string_view name) const;

  mutable QueryMemoryBudget budget;
  // The texts that functions have made. An operator that keeps some charges them to `budget` as well.
  mutable QueryMemoryBudget texts;
  mutable std::atomic<uint64_t> scanned_bytes = 0;  // of tables and files; see `KeptRows`
  const std::atomic<bool>* cancelled = nullptr;
  std::shared_ptr<const Variables> variables;   // null when there are none
  int64_t now;                                  // microseconds since 1970, read once: NOW() is one value in a statement
  std::atomic<size_t> random_calls = 0;         // that have been bound
  std::atomic<size_t> fallible_conditions = 0;  // likewise
  std::string_view route;                       // the route that answered, for EXPLAIN ANALYZE; always a literal
};

}  // namespace corvane
