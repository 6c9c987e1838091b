#include "query/scheduler/scheduler.h"

#include "base/exit.h"
#include "base/signals.h"

namespace corvane {
namespace {

Failure never_run() { return fail(ErrorKind::Interrupted, "Scheduler channel closed"); }

}  // namespace

Status ScheduledJob::wait() {
  if (process_ != process_number()) return never_run();  // the threads that run it are those of the parent
  std::unique_lock lock(mutex_);
  finished_.wait(lock, [&] { return outcome_.has_value(); });
  return *outcome_;
}

Status ScheduledJob::run() try {
  const std::optional<ExitDelay> delay = ExitDelay::begin();
  if (!delay) return never_run();
  state_.cancelled = &cancelled_;
  TRY(execute_apart(std::move(state_), sql_));
  return {};
} catch (...) {
  return from_current_exception();
}

void ScheduledJob::finish(Status outcome) {
  const std::lock_guard lock(mutex_);
  outcome_ = std::move(outcome);
  finished_.notify_all();
}

Result<std::unique_ptr<QueryScheduler>> QueryScheduler::start(uint64_t threads, uint64_t longest_queue) try {
  std::unique_ptr<QueryScheduler> scheduler(new QueryScheduler(longest_queue));
  const BlockedSignals in_threads;
  while (scheduler->workers_.size() < threads) scheduler->workers_.emplace_back(&QueryScheduler::work, scheduler.get());
  return scheduler;
} catch (...) {
  return from_current_exception();
}

QueryScheduler::~QueryScheduler() {
  {
    const std::lock_guard lock(mutex_);
    ends_ = true;
  }
  changed_.notify_all();
  for (std::thread& worker : workers_) worker.join();
  for (const auto& job : queue_) job->finish(never_run());
}

std::shared_ptr<ScheduledJob> QueryScheduler::submit(std::string sql, SessionState state) {
  auto job = std::make_shared<ScheduledJob>(std::move(sql), std::move(state));
  const std::lock_guard lock(mutex_);
  if (queue_.size() >= longest_queue_) return nullptr;
  queue_.push_back(job);
  changed_.notify_one();
  return job;
}

void QueryScheduler::work() {
  for (;;) {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] { return ends_ || !queue_.empty(); });
    if (ends_) return;
    const std::shared_ptr<ScheduledJob> job = std::move(queue_.front());
    queue_.pop_front();
    ++active_;
    lock.unlock();
    Status outcome = job->run();
    --active_;
    job->finish(std::move(outcome));
  }
}

}  // namespace corvane
