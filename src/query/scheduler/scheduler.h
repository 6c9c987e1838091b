// Runs SQL in the background: a fixed number of threads takes texts from a queue of limited length.
//
//   const std::unique_ptr<QueryScheduler> scheduler = TRY(QueryScheduler::start(4, 1024));
//   const auto job = scheduler->submit("DELETE FROM t WHERE old = true", state);  // null when the queue is full
//   TRY(job->wait());
#pragma once

#include <condition_variable>
#include <deque>
#include <thread>

#include "query/executor/session.h"

namespace corvane {

// A text that has been handed in. Any thread may wait for it, and any other may cancel it meanwhile.
class ScheduledJob {
 public:
  ScheduledJob(std::string sql, SessionState state) : sql_(std::move(sql)), state_(std::move(state)) {}

  // Blocks until the text has run, or never will: its scheduler has ended.
  Status wait();
  // The text stops with "query cancelled" where it looks, which is before each piece of work on rows.
  void cancel() { cancelled_ = true; }

 private:
  friend class QueryScheduler;

  Status run();
  void finish(Status outcome);

  const std::string sql_;
  SessionState state_;
  std::atomic<bool> cancelled_ = false;
  std::mutex mutex_;
  std::condition_variable finished_;
  std::optional<Status> outcome_;
  const uint32_t process_ = process_number();
};

class QueryScheduler {
 public:
  static Result<std::unique_ptr<QueryScheduler>> start(uint64_t threads, uint64_t longest_queue);
  // Waits for the jobs that run. Those still in the queue fail.
  ~QueryScheduler();

  std::shared_ptr<ScheduledJob> submit(std::string sql, SessionState state);
  // How many jobs are running.
  size_t active() const { return active_; }

 private:
  explicit QueryScheduler(uint64_t longest_queue) : longest_queue_(longest_queue) {}
  void work();

  const uint64_t longest_queue_;
  std::atomic<size_t> active_ = 0;
  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<std::shared_ptr<ScheduledJob>> queue_;
  bool ends_ = false;
  std::vector<std::thread> workers_;
};

}  // namespace corvane
