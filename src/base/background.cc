#include "base/background.h"

#include <pthread.h>

#include <algorithm>
#include <condition_variable>
#include <exception>
#include <memory>
#include <thread>
#include <vector>

#include "base/fork.h"

namespace corvane {
namespace {

struct Running {
  ForkSafeMutex mutex;
  std::condition_variable ended;
  std::vector<std::string> names;

  static Running& instance() {
    static Running& running = []() -> Running& {
      pthread_atfork(nullptr, nullptr, [] {
        std::construct_at(&instance().ended);
        instance().names.clear();
      });
      return *new Running;  // threads may outlive the statics
    }();
    return running;
  }

  void end(const std::string& name) {
    const std::lock_guard lock(mutex);
    names.erase(std::ranges::find(names, name));
    ended.notify_all();
  }
};

}  // namespace

bool run_in_background(std::string name, std::move_only_function<void()> work) {
  Running& running = Running::instance();
  const auto shared = std::make_shared<std::move_only_function<void()>>(std::move(work));
  {
    const std::lock_guard lock(running.mutex);
    running.names.push_back(name);
  }
  const auto run = [&running, name, shared] {
    (*shared)();
    *shared = nullptr;  // what it holds goes before anybody stops waiting
    running.end(name);
  };
  try {
    std::thread(run).detach();
    return true;
  } catch (const std::exception&) {
    running.end(name);
    return false;
  }
}

void wait_for_background(FunctionRef<bool(const std::string&)> concerns) {
  Running& running = Running::instance();
  std::unique_lock<std::mutex> lock(running.mutex);
  running.ended.wait(lock, [&] { return std::ranges::none_of(running.names, concerns); });
}

}  // namespace corvane
