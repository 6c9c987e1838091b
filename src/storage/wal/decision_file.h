// The commit point of a COMMIT over several tables: `.corv_commit.<token>`.
//
// While it exists, the records that stand in a log behind a marker with this token are committed, even if no TxnCommit
// follows them. It lists the tables, one a line, as paths from its own directory. That is the tables' directory, or the
// database's root where they have several.
#pragma once

#include "base/file.h"

namespace corvane {

class DecisionFile {
 public:
  // Writes the content under another name. With `sync` the decision will survive a power cut. Without, this file and
  // any of the logs may be empty after one, so that the COMMIT comes back in part.
  static Result<DecisionFile> prepare(std::span<const Path> tables, uint64_t token, bool sync);

  // From here on the transaction is committed. A failure says that it is not, unless `is_placed`.
  Status place() { return file_.replace_target(sync_); }
  // Whether the file can be seen, or that can't be told.
  bool is_placed() const;

  // Once every log has its TxnCommit.
  Status remove() const { return remove_file(path_); }

 private:
  DecisionFile(AtomicFile file, Path path, Sync sync) : file_(std::move(file)), path_(std::move(path)), sync_(sync) {}

  AtomicFile file_;
  Path path_;
  Sync sync_;
};

// Whether the COMMIT with this token was decided. If so, the name that says it is on stable storage when this returns.
Result<bool> was_decided(const Path& table, uint64_t token);

// Removes the decision files that killed processes have left in `directory`, where no listed log needs them any more.
void remove_finished_decisions(const Path& directory);

}  // namespace corvane
