#include "storage/table/given_numbers.h"

#include <fcntl.h>

#include "storage/table_paths.h"

namespace corvane {
namespace {

constexpr int64_t kLockFileBytes = 24;

// The marks of the numbers behind `last`: `count` of them, or all.
struct flock marks_behind(int64_t last, int64_t count, short type) {
  return {.l_type = type, .l_whence = SEEK_SET, .l_start = kLockFileBytes + last + 1, .l_len = count};
}

}  // namespace

int64_t GivenNumbers::give(const Path& table, int64_t last, int64_t count, std::optional<int64_t> first) {
  if (is_memory_path(table) || last < 0) return last;
  if (!file_) {
    Result<File> file = File::open(with_suffix(table, suffix::kLock), OpenMode::Write);
    if (!file) return last;
    file_ = std::move(*file);
  }
  while (last < INT64_MAX - kLockFileBytes - count) {
    struct flock marks = marks_behind(last, count, F_WRLCK);
    if (fcntl(file_->descriptor(), F_OFD_SETLK, &marks) == 0) {
      has_marks_ = true;
      // Not all together while somebody has an exclusive mark in between. The next time may join them.
      for (const int64_t before : {first.value_or(last + 1) - 1, last}) {
        struct flock shared = marks_behind(before, last + count - before, F_RDLCK);
        if (fcntl(file_->descriptor(), F_OFD_SETLK, &shared) == 0) break;
      }
      break;
    }
    if (errno != EAGAIN || fcntl(file_->descriptor(), F_OFD_GETLK, &marks) != 0) break;
    if (marks.l_type != F_UNLCK) last = marks.l_start + marks.l_len - 1 - kLockFileBytes;
  }
  return last;
}

void GivenNumbers::clear() {
  if (!std::exchange(has_marks_, false)) return;
  struct flock all = marks_behind(0, 0, F_UNLCK);
  fcntl(file_->descriptor(), F_OFD_SETLK, &all);
}

}  // namespace corvane
