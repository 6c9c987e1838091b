#include "base/background.h"

#include <pthread.h>

#include <algorithm>
#include <condition_variable>
#include <exception>
#include <memory>
#include <thread>
#include <vector>

#include "base/fork.h"
#include "base/signals.h"

namespace corvane {
namespace {

struct Running {
  ForkSafeMutex mutex;
  std::condition_variable ended;
  std::vector<std::string> names;

  void end(const std::string& name) {
    const std::lock_guard lock(mutex);
    names.erase(std::ranges::find(names, name));
    ended.notify_all();
  }
};

Running& running = *new Running;  // threads may outlive the statics

[[maybe_unused]] const int kBackgroundInChild = pthread_atfork(nullptr, nullptr, [] {
  std::construct_at(&running.ended);
  running.names.clear();
});

}  // namespace

bool run_in_background(std::string name, std::move_only_function<void()> work) {
  const auto shared = std::make_shared<std::move_only_function<void()>>(std::move(work));
  const auto run = [name, shared] {
    (*shared)();
    *shared = nullptr;  // what it holds goes before anybody stops waiting
    running.end(name);
  };
  {
    const std::lock_guard lock(running.mutex);
    running.names.push_back(name);
  }
  const BlockedSignals in_thread;
  try {
    std::thread(run).detach();
    return true;
  } catch (const std::exception&) {
    running.end(name);
    return false;
  }
}

void wait_for_background(FunctionRef<bool(const std::string&)> concerns) {
  std::unique_lock<std::mutex> lock(running.mutex);
  running.ended.wait(lock, [&] { return std::ranges::none_of(running.names, concerns); });
}

}  // namespace corvane
