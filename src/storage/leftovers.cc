#include "storage/leftovers.h"

#include "base/fork.h"
#include "storage/final_stamp.h"

namespace corvane {
namespace {

// When directories without leftovers were last listed.
struct CleanDirectories {
  static constexpr size_t kMost = 1024;

  ForkSafeMutex mutex;
  std::map<std::pair<void*, std::string>, FileStamp> stamps;
};

}  // namespace

void for_each_leftover(const Path& directory, bool (*may_be_left)(const DirectoryEntry&),
                       FunctionRef<void(const DirectoryEntry&)> visit) {
  static CleanDirectories& clean = *new CleanDirectories;  // threads may outlive the statics
  const auto now = std::chrono::system_clock::now();
  const std::optional<FileStamp> stamp = stamp_of(directory).value_or(std::nullopt);
  if (!stamp) return;
  const std::pair key(reinterpret_cast<void*>(may_be_left), directory.native());
  {
    const std::lock_guard lock(clean.mutex);
    const auto known = clean.stamps.find(key);
    if (known != clean.stamps.end() && known->second == *stamp) return;
  }
  const Result<std::vector<DirectoryEntry>> entries = list_directory(directory);
  if (!entries) return;
  bool is_clean = is_stamp_final(*stamp, now);
  for (const DirectoryEntry& entry : *entries) {
    if (!may_be_left(entry)) continue;
    is_clean = false;
    visit(entry);
  }
  if (!is_clean) return;
  const std::lock_guard lock(clean.mutex);
  if (clean.stamps.size() >= CleanDirectories::kMost) clean.stamps.clear();
  clean.stamps.insert_or_assign(key, *stamp);
}

}  // namespace corvane
