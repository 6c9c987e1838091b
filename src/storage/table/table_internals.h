// What `TableBackend`, `WriteScope`, the registry and the life cycle of a table share, and nobody else needs.
#pragma once

#include <condition_variable>
#include <thread>

#include "storage/table/table_backend.h"
#include "storage/table/table_view.h"

namespace corvane {

struct TableBackend::Impl {
  std::shared_ptr<Catalog> catalog;

  // Guarded by the table's mutex.
  TableView view;
  uint64_t view_changes = 0;  // so that a reader which was overtaken does not put back an older view
  uint64_t last_use = 0;
  std::thread::id holder;        // of the write scope
  bool holder_has_view = false;  // it has the file lock and has seen the table, so `view` is current
  std::condition_variable released;
  AutoFlush auto_flush;
  std::optional<Error> flush_failure;

  // For the holder alone.
  int depth = 0;
  std::shared_ptr<TableFileLock> locked;  // null until the file lock is taken
  FileWatch files;
  SnapshotPtr working;
  bool published = false;
  bool log_may_have_records = false;

  // Whether the calling thread may use what is marked as the holder's.
  bool is_held_here() const { return holder == std::this_thread::get_id(); }

  // The holder has the file lock, and `seen` is what the table is now.
  void adopt(std::mutex& mutex, TableView seen) {
    working = seen.snapshot;
    const std::lock_guard lock(mutex);
    std::swap(view, seen);
    ++view_changes;
    holder_has_view = true;
  }
};

}  // namespace corvane
