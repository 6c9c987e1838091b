// The numbers of AUTOINCREMENT columns that have been given to rows which don't show yet.
//
// Each is marked by a record lock (`F_OFD_SETLK`) on a byte of the table's lock file, as far behind its content as the
// number says. So every process sees the marks, and they go with their holder, whatever ends that.
#pragma once

#include "base/file.h"

namespace corvane {

class GivenNumbers {
 public:
  // Marks the next `count` numbers behind `last` of which others have marked none. Answers the one before the first.
  // Where nothing can be marked, as for a table in memory, that is `last`.
  int64_t give(const Path& table, int64_t last, int64_t count);
  void clear();

 private:
  std::optional<File> file_;  // of its own, as the locks of one open file don't exclude each other
  bool has_marks_ = false;
};

}  // namespace corvane
