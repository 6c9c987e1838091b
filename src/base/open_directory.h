// A directory that is opened before a change to its names, so that a lack of descriptors cannot come between the change
// and its sync.
#pragma once

#include "base/file.h"

namespace corvane {

class OpenDirectory {
 public:
  static Result<OpenDirectory> open(const Path& directory);
  Status sync() const;

 private:
  OpenDirectory(Path path, File file) : path_(std::move(path)), file_(std::move(file)) {}

  Path path_;
  File file_;
};

// To be called after names were removed that must not come back beside what is synced later. Does nothing where a journal
// keeps the order.
Status settle_removals(const Path& directory);

}  // namespace corvane
