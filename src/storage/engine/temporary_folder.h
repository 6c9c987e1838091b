// Where the temporary tables of one session lie:
//
//   .corv_tmp/<process>-<number>/         the tables, laid out as in a database, but in no catalog
//   .corv_tmp/<process>-<number>.lock     locked for as long as the process lives
//
// The lock file comes before the folder and goes after it. Whoever gets its lock has found what a dead process left,
// and removes both.
#pragma once

#include <atomic>
#include <mutex>

#include "base/file.h"

namespace corvane {

// For any thread. In a forked child it stands for another folder, and the tables stay their parent's to remove.
class TemporaryFolder {
 public:
  explicit TemporaryFolder(Path root);
  ~TemporaryFolder() { remove(); }

  // The folder has this path, whether it is there or not.
  Path path() const;
  // Makes the folder, if it isn't there. To be called before a table is created in it.
  Status prepare();
  // Removes the folder with its tables.
  void remove();

 private:
  const Path parent_;
  std::atomic<uint64_t> number_;
  std::mutex mutex_;
  std::optional<File> lock_;
  int process_ = 0;  // that has made the folder
};

// Removes the folders that dead processes have left under `root`.
void remove_dead_temporary_folders(const Path& root);

}  // namespace corvane
