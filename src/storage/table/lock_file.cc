#include "storage/table/lock_file.h"

#include <sys/file.h>

#include <thread>

#include "storage/table_paths.h"

namespace corvane {
namespace {

constexpr uint64_t kCellBytes = 16;
constexpr std::chrono::microseconds kFirstPause(100);
constexpr std::chrono::microseconds kLongestPause(5000);

}  // namespace

TableFileLock::TableFileLock(const Path& table) {
  if (is_memory_path(table)) return;
  path_ = with_suffix(table, suffix::kLock);
  if (Status mapped = map(OpenMode::Create); !mapped) {
    failure_ = std::move(mapped).error();
    (void)map(OpenMode::Read);
  }
}

Status TableFileLock::map(OpenMode mode) {
  const bool writable = mode != OpenMode::Read;
  File file = TRY(File::open(path_, mode));
  identity_ = TRY(file.stamp());
  if (identity_->size < kCellBytes) {
    if (!writable) return {};
    TRY(file.resize(kCellBytes));
  }
  // A map keeps its open file alive, and with it a lock. So the lock gets an open file of its own.
  map_ = TRY(file.map(kCellBytes, writable));
  cells_ = reinterpret_cast<uint64_t*>(const_cast<uint8_t*>(map_->data()));
  if (writable) file_ = TRY(File::open(path_, OpenMode::Write));
  return {};
}

bool TableFileLock::is_in_place() const {
  if (path_.empty()) return true;
  const std::optional<FileStamp> stamp = stamp_of(path_).value_or(std::nullopt);
  return stamp && identity_ ? stamp->same_file(*identity_) : !stamp && !identity_;
}

Status TableFileLock::lock(std::chrono::seconds patience) {
  if (failure_) return Failure(*failure_);
  const auto try_lock = [&] { return !file_ || flock(file_->descriptor(), LOCK_EX | LOCK_NB) == 0; };
  if (try_lock()) return {};

  const auto start = std::chrono::steady_clock::now();
  for (auto pause = kFirstPause;; pause = std::min(2 * pause, kLongestPause)) {
    const int number = errno;
    const auto waited = std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - start);
    if (waited >= patience) {
      return fail(ErrorKind::WouldBlock, "Database is locked (waited ", waited.count(),
                  "ms): ", file_error(number, path_).error().message);
    }
    std::this_thread::sleep_for(pause);
    if (try_lock()) return {};
  }
}

void TableFileLock::unlock() {
  if (file_) flock(file_->descriptor(), LOCK_UN);
}

Status TableFileLock::sync() const { return file_ ? file_->sync() : Status(); }

}  // namespace corvane
