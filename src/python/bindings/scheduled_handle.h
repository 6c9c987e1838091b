// The Python class of a text that has been handed to the scheduler.
#pragma once

#include "python/arguments.h"
#include "query/scheduler/scheduler.h"

namespace corvane {

// Touched only under the interpreter lock.
class ScheduledHandle {
 public:
  explicit ScheduledHandle(std::shared_ptr<ScheduledJob> job) : job_(std::move(job)) {}

  // Whether the text has run without an error, and the error.
  std::pair<bool, std::string> wait();
  void cancel();

 private:
  std::shared_ptr<ScheduledJob> job_;  // null once somebody has waited for it
  bool has_waiter_ = false;
};

nb::object make_scheduled_handle_type();

}  // namespace corvane
