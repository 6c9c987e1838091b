#include "storage/table_state.h"

#include "storage/recovery.h"
#include "storage/table_internals.h"
#include "storage/table_lifecycle.h"
#include "storage/table_registry.h"

namespace corvane {
namespace {

// How often a reader that writers keep overtaking tries again, before it waits for its turn among them.
constexpr int kRoundsWithoutLock = 8;

Result<SnapshotPtr> existing(SnapshotPtr snapshot, const Path& path) {
  if (snapshot) return snapshot;
  return not_found("failed to open table '", path, "': No such file or directory (os error 2)");
}

}  // namespace

TableState::TableState(Path path, std::shared_ptr<Catalog> catalog)
    : path_(std::move(path)),
      log_path_(with_suffix(path_, suffix::kLog)),
      in_memory_(is_memory_path(path_)),
      impl_(new Impl{.catalog = std::move(catalog)}) {}

TableState::~TableState() = default;

Result<SnapshotPtr> TableState::snapshot() {
  Impl& state = *impl_;
  for (int round = 0; round < kRoundsWithoutLock;) {
    std::unique_lock lock(mutex_);
    state.last_use = TableRegistry::instance().tick();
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

    if (!seen.lock && view.lock) TableRegistry::instance().trim();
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

Result<bool> TableState::exists() {
  std::unique_lock lock(mutex_);
  if (impl_->holder_has_view && impl_->holder == std::this_thread::get_id()) return impl_->working != nullptr;
  if (impl_->holder_has_view || in_memory_) return impl_->view.snapshot != nullptr;
  const TableView seen = impl_->view;
  lock.unlock();
  return is_current(seen) ? true : table_is_present(path_, *impl_->catalog);
}

SnapshotPtr TableState::known_snapshot() const {
  const std::lock_guard lock(mutex_);
  return impl_->view.snapshot;
}

Result<uint64_t> TableState::epoch() {
  for (bool opened = false;; opened = true) {
    if (const std::lock_guard lock(mutex_); impl_->view.lock) return impl_->view.lock->epoch();
    if (opened) return LockFile(path_).epoch();
    TRY(snapshot());
  }
}

AutoFlush TableState::auto_flush() const {
  const std::lock_guard lock(mutex_);
  return impl_->auto_flush;
}

void TableState::set_auto_flush(AutoFlush limits) {
  const std::lock_guard lock(mutex_);
  impl_->auto_flush = limits;
}

std::optional<Error> TableState::exchange_flush_failure(std::optional<Error> failure) {
  const std::lock_guard lock(mutex_);
  return std::exchange(impl_->flush_failure, std::move(failure));
}

}  // namespace corvane
