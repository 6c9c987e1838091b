#include "base/exit.h"

#include <pthread.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <thread>

namespace corvane {
namespace {

constexpr std::chrono::seconds kLongestDelay{3};

std::atomic<bool> exits = false;
std::atomic<size_t> delays = 0;

// Those of other threads are not for a forked child to end.
[[maybe_unused]] const int kExitInChild = pthread_atfork(nullptr, nullptr, [] { delays = 0; });

}  // namespace

std::optional<ExitDelay> ExitDelay::begin() {
  ++delays;
  std::optional<ExitDelay> delay = ExitDelay();
  if (exits) delay.reset();
  return delay;
}

ExitDelay::~ExitDelay() {
  if (counts_) --delays;
}

bool is_exiting() { return exits.load(std::memory_order_relaxed); }

void begin_exit() {
  exits = true;
  const auto end = std::chrono::steady_clock::now() + kLongestDelay;
  while (delays > 0 && std::chrono::steady_clock::now() < end)
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  if (delays == 0) return;
  // What is registered last runs first.
  on_exit(
      [](int status, void*) {
        std::fflush(nullptr);
        _exit(status);
      },
      nullptr);
}

}  // namespace corvane
