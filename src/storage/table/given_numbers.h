// The numbers of AUTOINCREMENT columns that have been given to rows which don't show yet.
//
// Each is marked by a record lock (`F_OFD_SETLK`) on a byte of the table's lock file, as far behind its content as the
// number says. So every process sees the marks, and they go with their holder, whatever ends that. A number is taken by
// an exclusive lock, which then becomes a shared one. These may overlap, so a transaction needs only one for all of its
// numbers: the system looks through all locks of a file for each further one.
#pragma once

#include "base/file.h"

namespace corvane {

class GivenNumbers {
 public:
  // Marks the next `count` numbers behind `last` of which others have marked none. Answers the one before the first.
  // Where nothing can be marked, as for a table in memory, that is `last`. With `first`, the first number that the
  // holder was given of the same column, all from there on become one mark, which covers those of others in between.
  int64_t give(const Path& table, int64_t last, int64_t count, std::optional<int64_t> first = std::nullopt);
  void clear();

 private:
  std::optional<File> file_;  // of its own, as the locks of one open file don't exclude each other
  bool has_marks_ = false;
};

}  // namespace corvane
