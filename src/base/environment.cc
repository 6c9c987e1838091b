#include "base/environment.h"

#include <unistd.h>

#include <vector>

#include "base/fork.h"

namespace corvane {
namespace {

constexpr std::string_view kPrefix = "CORV_";

bool is_ours(std::string_view entry) { return entry.starts_with(kPrefix); }

struct Copy {
  ForkSafeMutex mutex;
  std::vector<std::string> entries;  // such as "CORV_SCAN_THREADS=4"; only `copy_environment` changes them

  static Copy& instance() {
    static Copy& copy = []() -> Copy& {
      Copy& first = *new Copy;  // threads may outlive the statics
      first.refresh();
      return first;
    }();
    return copy;
  }

  // Every call from Python comes by here, and nearly always finds all as it was.
  void refresh() {
    size_t count = 0;
    bool is_same = true;
    for (char** entry = environ; entry && *entry; ++entry) {
      if (is_ours(*entry)) is_same = is_same && count < entries.size() && entries[count++] == *entry;
    }
    if (is_same && count == entries.size()) return;
    std::vector<std::string> next;
    for (char** entry = environ; entry && *entry; ++entry) {
      if (is_ours(*entry)) next.emplace_back(*entry);
    }
    const std::lock_guard lock(mutex);
    entries.swap(next);
  }
};

}  // namespace

std::optional<std::string> environment_variable(std::string_view name) {
  Copy& copy = Copy::instance();
  const std::lock_guard lock(copy.mutex);
  for (const std::string_view entry : copy.entries) {
    if (entry.starts_with(name) && entry.substr(name.size()).starts_with('=')) {
      return std::string(entry.substr(name.size() + 1));
    }
  }
  return std::nullopt;
}

void copy_environment() { Copy::instance().refresh(); }

}  // namespace corvane
