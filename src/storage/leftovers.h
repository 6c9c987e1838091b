// What killed processes have left in the directories of a database.
#pragma once

#include "base/file.h"
#include "base/functional.h"

namespace corvane {

// Calls `visit` for the entries of `directory` whose names `may_be_left`. Where there are none, the directory is not listed
// for the same test again before a name in it has changed.
void for_each_leftover(const Path& directory, bool (*may_be_left)(const DirectoryEntry&),
                       FunctionRef<void(const DirectoryEntry&)> visit);

}  // namespace corvane
