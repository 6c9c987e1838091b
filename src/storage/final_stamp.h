// When the stamp of a file or directory may stand for its content.
#pragma once

#include <chrono>

#include "base/file.h"

namespace corvane {

// Two changes within one tick of the file system's clock can leave the same time, and a replaced file's inode is soon
// used again. So only a stamp that was older than a tick `when` it was taken is sure to change with every later change.
inline bool is_stamp_final(const FileStamp& stamp, std::chrono::system_clock::time_point when) {
  using namespace std::chrono_literals;
  const std::chrono::nanoseconds modified(stamp.modified_ns);
  const bool counts_whole_seconds = modified % 1s == 0ns;
  return modified + (counts_whole_seconds ? 2000ms : 25ms) < when.time_since_epoch();
}

}  // namespace corvane
