// How a `TableBackend` finds the table's present state. This stands here, above the table, because a reader that finds
// records left in the log by a killed process replays them through a `WriteScope`.
#include "storage/engine/backend_cache.h"
#include "storage/engine/recovery.h"
#include "storage/engine/table_lifecycle.h"
#include "storage/table/table_internals.h"

namespace corvane {
namespace {

// How often a reader that writers keep overtaking tries again, before it waits for its turn among them.
constexpr int kRoundsWithoutLock = 8;

Result<SnapshotPtr> existing(SnapshotPtr snapshot, const Path& path) {
  if (snapshot) return snapshot;
  return not_found("failed to open table '", path, "': No such file or directory (os error 2)");
}

}  // namespace

Result<SnapshotPtr> TableBackend::snapshot() {
  Impl& state = *impl_;
  for (int round = 0; round < kRoundsWithoutLock;) {
    std::unique_lock lock(mutex_);
    state.last_use = BackendCache::instance().tick();
    if (state.holder_has_view && state.holder == std::this_thread::get_id()) return existing(state.working, path_);
    if (state.holder_has_view || in_memory_) return existing(state.view.snapshot, path_);
    TableView seen = state.view;
    const uint64_t view_changes = state.view_changes;
    lock.unlock();
    if (is_current(seen)) return std::move(seen.snapshot);

    ScanOutcome<TableView> read = read_view(path_, *state.catalog, seen, Writers::Possible);
    const bool is_opening = read && *read && (*read)->snapshot && !seen.snapshot;
    const Result<bool> needs_replay = is_opening ? has_outstanding_records(*(*read)->snapshot) : false;

    lock.lock();
    // What was read may be half of a write of this process, or older than what another thread has found.
    if (state.view_changes != view_changes || state.holder_has_view) continue;
    if (!read) return Failure(std::move(read).error());
    if (!needs_replay) return Failure(needs_replay.error());
    if (!*read) {
      ++round;
      continue;
    }
    const TableView& view = **read;
    // A writer that waits for its turn has its lock file from here.
    if (state.holder == std::thread::id() || view.lock == seen.lock) {
      state.view = view;
      ++state.view_changes;
    }
    lock.unlock();

    if (!seen.lock && view.lock) BackendCache::instance().trim();
    if (view.withdrawn) TableLifecycle::finish_interrupted(shared_from_this());
    if (*needs_replay) {
      // If that can't be done now, the next writer does it, and reports what goes wrong.
      const auto scope = WriteScope::try_begin(shared_from_this(), DurabilityLevel::Max);
      if (scope && *scope) return (*scope)->snapshot();
    }
    return existing(view.snapshot, path_);
  }
  return TRY(WriteScope::begin(shared_from_this(), DurabilityLevel::Fast)).snapshot();
}

Result<bool> TableBackend::exists() {
  std::unique_lock lock(mutex_);
  if (impl_->holder_has_view && impl_->holder == std::this_thread::get_id()) return impl_->working != nullptr;
  if (impl_->holder_has_view || in_memory_) return impl_->view.snapshot != nullptr;
  const TableView seen = impl_->view;
  lock.unlock();
  return is_current(seen) ? true : table_is_present(path_, *impl_->catalog);
}

Result<uint64_t> TableBackend::epoch() {
  for (bool opened = false;; opened = true) {
    if (const std::lock_guard lock(mutex_); impl_->view.lock) return impl_->view.lock->epoch();
    if (opened) return TableFileLock(path_).epoch();
    TRY(snapshot());
  }
}

}  // namespace corvane
