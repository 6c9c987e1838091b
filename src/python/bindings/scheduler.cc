// The functions that run SQL in the background. Each Python thread has a scheduler of its own, or none.
#include <unistd.h>

#include "python/bindings/scheduled_handle.h"
#include "storage/engine/database.h"

namespace corvane {
namespace {

constexpr std::string_view kNotSubmitted = "Scheduler not initialized or queue full";

// A scheduler ends with the thread that it belongs to.
class ThreadScheduler {
 public:
  // A forked child has none: its parent's worker threads don't exist there.
  ~ThreadScheduler() {
    if (!get()) std::ignore = scheduler_.release();
  }

  QueryScheduler* get() const { return process_ == getpid() ? scheduler_.get() : nullptr; }

  void replace(std::unique_ptr<QueryScheduler> next) {
    if (!get()) std::ignore = scheduler_.release();
    process_ = getpid();
    scheduler_ = std::move(next);
  }

 private:
  std::unique_ptr<QueryScheduler> scheduler_;
  pid_t process_ = 0;
};

thread_local ThreadScheduler own_scheduler;

using Outcome = std::pair<bool, std::string>;

Outcome outcome_of(const Status& status) { return status ? Outcome(true, "") : Outcome(false, status.error().message); }

Path absolute_directory(const std::string& path) { return root_of((Path(path) / "table").native()); }

std::shared_ptr<ScheduledJob> submit(std::string sql, const std::string& table_path,
                                     const std::optional<std::string>& root_dir,
                                     const std::optional<std::string>& temp_dir) {
  QueryScheduler* const scheduler = own_scheduler.get();
  if (!scheduler) return nullptr;
  const Path directory = root_of(table_path);
  SessionState state{.root = root_dir ? absolute_directory(*root_dir) : directory,
                     .directory = directory,
                     .table = table_name_of_path(table_path)};
  if (temp_dir) state.temp_dir = absolute_directory(*temp_dir);
  return scheduler->submit(std::move(sql), std::move(state));
}

void init_query_scheduler(std::optional<uint64_t> num_threads, std::optional<uint64_t> max_queue) {
  const uint64_t threads = num_threads.value_or(4);
  if (threads == 0) raise(PyExc_ValueError, "num_threads must be at least 1");
  unlocked(Work::Sql, [&] -> Status {
    own_scheduler.replace(TRY(QueryScheduler::start(threads, max_queue.value_or(1024))));
    return {};
  });
}

std::pair<bool, int64_t> get_scheduler_status() {
  const QueryScheduler* const scheduler = own_scheduler.get();
  return {scheduler != nullptr, scheduler ? static_cast<int64_t>(scheduler->active()) : -1};
}

Outcome execute_scheduled(std::string sql, const PathText& table_path, const std::optional<PathText>& root_dir,
                          const std::optional<PathText>& temp_dir) {
  const std::shared_ptr<ScheduledJob> job = submit(std::move(sql), table_path, root_dir, temp_dir);
  if (!job) return {false, std::string(kNotSubmitted)};
  return outcome_of(without_interpreter_lock([&] { return job->wait(); }));
}

nb::list execute_scheduled_batch(const std::vector<std::string>& sqls, const PathText& table_path,
                                 const std::optional<PathText>& root_dir, const std::optional<PathText>& temp_dir) {
  std::vector<std::shared_ptr<ScheduledJob>> jobs;
  for (const std::string& sql : sqls) {
    jobs.push_back(submit(sql, table_path, root_dir, temp_dir));
    if (!jobs.back()) raise(PyExc_RuntimeError, kNotSubmitted);
  }
  nb::list outcomes;
  for (const auto& job : jobs) {
    outcomes.append(nb::cast(outcome_of(without_interpreter_lock([&] { return job->wait(); }))));
  }
  return outcomes;
}

struct HandleObject {
  PyObject head;
  ScheduledHandle* handle;
};

PyTypeObject* handle_type;

nb::object submit_scheduled(std::string sql, const PathText& table_path, const std::optional<PathText>& root_dir,
                            const std::optional<PathText>& temp_dir) {
  std::shared_ptr<ScheduledJob> job = submit(std::move(sql), table_path, root_dir, temp_dir);
  if (!job) raise(PyExc_RuntimeError, kNotSubmitted);
  nb::object object = owned(handle_type->tp_alloc(handle_type, 0));
  reinterpret_cast<HandleObject*>(object.ptr())->handle = new ScheduledHandle(std::move(job));
  return object;
}

void delete_handle(PyObject* self) {
  PyTypeObject* type = Py_TYPE(self);
  delete reinterpret_cast<HandleObject*>(self)->handle;
  type->tp_free(self);
  Py_DECREF(type);
}

void cancel(ScheduledHandle& self) { self.cancel(); }
Outcome wait(ScheduledHandle& self) { return self.wait(); }

}  // namespace

void read_self(PyObject* self, ScheduledHandle*& out) { out = reinterpret_cast<HandleObject*>(self)->handle; }

std::pair<bool, std::string> ScheduledHandle::wait() {
  if (has_waiter_) raise(PyExc_RuntimeError, "Already borrowed");
  if (!job_) raise(PyExc_RuntimeError, "already waited");
  has_waiter_ = true;
  const Status status = without_interpreter_lock([&] { return job_->wait(); });
  has_waiter_ = false;
  job_.reset();
  return outcome_of(status);
}

void ScheduledHandle::cancel() {
  if (job_) job_->cancel();
}

nb::object make_scheduled_handle_type() {
  static PyMethodDef methods[] = {
      method<cancel>("cancel($self)", "Request cancellation; the query observes the token at its next batch boundary."),
      method<wait>("wait($self)", "Block until the query finishes. Returns (success, error_message)."),
      {},
  };
  PyType_Slot slots[] = {
      {Py_tp_doc, const_cast<char*>("Submit a query through the scheduler and return a cancellable handle.")},
      {Py_tp_dealloc, reinterpret_cast<void*>(delete_handle)},
      {Py_tp_methods, methods},
      {},
  };
  PyType_Spec spec{"corvane._core.ScheduledHandle", sizeof(HandleObject), 0,
                   Py_TPFLAGS_DEFAULT | Py_TPFLAGS_DISALLOW_INSTANTIATION, slots};
  nb::object type = owned(PyType_FromSpec(&spec));
  handle_type = reinterpret_cast<PyTypeObject*>(type.inc_ref().ptr());
  return type;
}

Methods scheduler_functions() {
  return {
      method<init_query_scheduler>("init_query_scheduler(num_threads=None, max_queue=None)",
                                   "Initialize the query scheduler with specified number of threads and\n"
                                   "an optional bound on queued queries (admission control)."),
      method<get_scheduler_status>("get_scheduler_status()",
                                   "Get scheduler status - returns (initialized: bool, active_count: int or -1)"),
      method<execute_scheduled>("execute_scheduled(sql, table_path, root_dir=None, temp_dir=None)",
                                "Execute a query through the scheduler (for parallel execution)\n"
                                "Returns a tuple of (success: bool, error_message: str)"),
      method<execute_scheduled_batch>("execute_scheduled_batch(sqls, table_path, root_dir=None, temp_dir=None)",
                                      "Execute multiple queries in parallel through the scheduler\n"
                                      "Returns list of (success: bool, error_message: str)\n"
                                      "\n"
                                      "With more queries than the queue takes it raises RuntimeError, but runs those\n"
                                      "before: who repeats the whole batch stores their rows twice."),
      method<submit_scheduled>("submit_scheduled(sql, table_path, root_dir=None, temp_dir=None)"),
  };
}

}  // namespace corvane
