// What the process keeps of a directory of tables.
#pragma once

#include "storage/table/table_backend.h"

namespace corvane {

// One per directory, kept until its database is closed.
class DatabaseState {
 public:
  explicit DatabaseState(const Path& directory);

  const std::shared_ptr<Catalog>& catalog() const { return catalog_; }

  // What another module keeps per directory, default-constructed when first asked for.
  template <class T>
  std::shared_ptr<T> slot() {
    const std::lock_guard lock(mutex_);
    return slots_.get<T>();
  }

 private:
  friend class BackendCache;

  const std::shared_ptr<Catalog> catalog_;
  ForkSafeMutex mutex_;
  Slots slots_;
};

std::shared_ptr<DatabaseState> database_state(const Path& directory);

}  // namespace corvane
