// What `TableBackend`, `WriteScope`, the registry and the life cycle of a table share, and nobody else needs.
#pragma once

#include <condition_variable>
#include <thread>

#include "storage/table/table_backend.h"
#include "storage/table/table_view.h"
#include "storage/wal/wal.h"

namespace corvane {

// How far the outermost scope is.
enum class WritePhase : uint8_t {
  Reading,  // it has changed nothing yet
  Writing,  // others see the table as it was before
  Tidying,  // they see all that was written, and what comes now changes no row
};

struct TableBackend::Impl {
  explicit Impl(const Path& path, std::shared_ptr<Catalog> of) : catalog(std::move(of)), log(path) {}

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
  std::optional<TableLife> last_life;  // also of a table that was closed since

  // For the holder alone.
  int depth = 0;
  std::shared_ptr<TableFileLock> locked;  // null until the file lock is taken
  FileWatch files;
  LifeFile life;
  WalWriter log;
  SnapshotPtr working;  // null when there is no table
  WritePhase phase = WritePhase::Reading;
  bool has_seen_table = false;
  bool published = false;  // there is something to reveal
  bool view_dropped = false;
  bool wrote_part = false;
  bool may_have_statistics = true;
  bool undid_write = false;

  void note_change() {
    published = true;
    if (phase == WritePhase::Reading) phase = WritePhase::Writing;
  }

  // Whether the calling thread may use what is marked as the holder's.
  bool is_held_here() const { return holder == std::this_thread::get_id(); }
};

// The table as the process has it at hand.
struct TableBackend::Known {
  TableView view;
  uint64_t changes;             // `Impl::view_changes`
  bool is_sure;                 // no file can say otherwise
  bool is_about_to_go = false;  // a write of this process is coming to show
  bool is_unopened = false;     // the calling thread has the locks, but not opened the table yet, as in a DROP
};

}  // namespace corvane
