#include "server/statement_slots.h"

#include "server/refusal.h"

namespace corvane {

Status StatementSlots::take() {
  std::unique_lock lock(mutex_);
  if (free_ > 0 && !closed_) {
    --free_;
    return {};
  }
  Waiter self;
  const auto place = waiters_.insert(waiters_.end(), &self);
  const auto is_done = [&] { return self.has_slot || closed_; };
  // A longer time could not be added to the clock's present one.
  constexpr std::chrono::hours kForever{24 * 365 * 30};
  self.called.wait_for(lock, std::min<std::chrono::milliseconds>(longest_wait_, kForever), is_done);
  if (self.has_slot) return {};
  waiters_.erase(place);
  if (closed_) return fail(ErrorKind::Interrupted, "query admission closed: semaphore closed");
  return refuse(SqlState::TooManyStatements, "too many concurrent statements: all ", count_, " query slots are busy");
}

void StatementSlots::take_at_once() {
  const std::lock_guard lock(mutex_);
  --free_;
}

void StatementSlots::release() {
  const std::lock_guard lock(mutex_);
  if (waiters_.empty() || free_ < 0) {
    ++free_;
    return;
  }
  waiters_.front()->has_slot = true;
  waiters_.front()->called.notify_one();
  waiters_.pop_front();
}

void StatementSlots::close() {
  const std::lock_guard lock(mutex_);
  closed_ = true;
  for (Waiter* waiter : waiters_) waiter->called.notify_one();
}

}  // namespace corvane
