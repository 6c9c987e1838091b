// How a `TableBackend` finds the table's present state.
#include "storage/table/backend_cache.h"
#include "storage/table/recovery.h"
#include "storage/table/table_internals.h"
#include "storage/table/table_lifecycle.h"

namespace corvane {
namespace {

constexpr std::chrono::seconds kLongestWait(30);
constexpr std::chrono::microseconds kFirstReloadPause(50);
constexpr std::chrono::microseconds kLongestReloadPause(2000);

Result<SnapshotPtr> existing(SnapshotPtr snapshot, const Path& path) {
  if (snapshot) return snapshot;
  return not_found("failed to open table '", path, "': No such file or directory (os error 2)");
}

}  // namespace

// Waits between two looks at a table that cannot be read now. Readers may hold the locks of other tables, so they never
// block on one.
class Patience {
 public:
  Status wait(const std::shared_ptr<TableFileLock>& lock, const Path& table) {
    if (!waiting_ && lock) {
      lock_ = lock;
      waiting_.emplace(*lock_);
    }
    const auto waited = std::chrono::steady_clock::now() - start_;
    if (waited >= kLongestWait) {
      const auto count = std::chrono::duration_cast<std::chrono::milliseconds>(waited).count();
      return fail(ErrorKind::WouldBlock, "table '", table, "' is being changed (waited ", count, "ms)");
    }
    std::this_thread::sleep_for(pause_);
    pause_ = std::min(2 * pause_, kLongestReloadPause);
    return {};
  }

 private:
  const std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
  std::chrono::microseconds pause_ = kFirstReloadPause;
  std::shared_ptr<TableFileLock> lock_;
  std::optional<TableFileLock::Waiting> waiting_;
};

void TableBackend::Impl::note_changes_by_others(TableBackend& table, const TableView& seen) {
  const uint64_t token = seen.life.life.token, now = BackendCache::instance().tick();
  const bool has_new_token = (!last_life || last_life->token != token) && token != 0;  // a new table has none
  if (has_new_token) table.commits_by_others_ = now;
  if (has_new_token || (seen.snapshot && seen.snapshot != view.snapshot)) last_change_by_others = now;
}

Result<SnapshotPtr> TableBackend::snapshot() {
  Impl& state = *impl_;
  for (std::optional<Patience> patience;;) {
    std::unique_lock lock(mutex_);
    state.last_use = BackendCache::instance().tick();
    if (state.holder == std::this_thread::get_id() && state.has_seen_table) return existing(state.working, path_);
    if (state.holder_has_view || in_memory_) return existing(state.view.snapshot, path_);
    TableView seen = state.view;
    const uint64_t view_changes = state.view_changes;
    lock.unlock();
    if (is_current(seen)) return std::move(seen.snapshot);

    ScanOutcome<TableView> read = read_view(path_, *state.catalog, seen, Writers::Possible);
    Result<Outstanding> outstanding = Outstanding::Nothing;
    if (read && *read && (*read)->snapshot) {
      if (!seen.snapshot) {
        // After a power cut, the log alone may tell of a guarded write.
        outstanding = outstanding_records(*(*read)->snapshot);
        if (outstanding && *outstanding == Outstanding::Guarded) *read = std::nullopt;
      } else if ((*read)->lock->is_unfinished() && !is_log_applied(path_).value_or(true)) {
        // If the writer was killed, whoever opens the table from now on brings the rows that it has logged.
        outstanding = Outstanding::Batch;
      }
    }

    lock.lock();
    // What was read may be half of a write of this process, or older than what another thread has found.
    if (state.view_changes != view_changes || state.holder_has_view) continue;
    if (!read) return Failure(std::move(read).error());
    if (!outstanding) return Failure(std::move(outstanding).error());
    if (*read) {
      const TableView& view = **read;
      Slots outdated;  // let go after the mutex
      // A writer that waits for its turn has its lock file from here.
      if (state.holder == std::thread::id() || view.lock == seen.lock) {
        if (view.snapshot) {
          state.note_changes_by_others(*this, view);
          note_life(view.life.life);
        }
        // Another lock file is that of another directory in the old one's place, where no epoch fits what is known.
        if (seen.lock && view.lock != seen.lock) std::swap(outdated, slots_);
        state.view = view;
        ++state.view_changes;
      }
      lock.unlock();

      if (!seen.lock && view.lock) BackendCache::instance().trim();
      if (view.withdrawn) TableLifecycle::finish_interrupted(shared_from_this());
      if (*outstanding == Outstanding::Nothing) return existing(view.snapshot, path_);
    }
    if (lock) lock.unlock();

    // A write is under way, or a replay is due.
    const Result<std::optional<WriteScope>> scope = WriteScope::try_begin(shared_from_this(), DurabilityLevel::Fast);
    if (scope && *scope) return (*scope)->snapshot();
    // A batch that nobody has acknowledged may wait for the next writer.
    if (*read) return existing((**read).snapshot, path_);
    if (!scope && !TableFileLock::is_held(path_)) {
      const auto& [kind, message] = scope.error();
      if (kind == ErrorKind::NotFound || message.contains(log_path_.native())) return Failure(scope.error());
      return fail(kind, "A write must be finished from ", log_path_, ": ", message);
    }
    if (!patience) patience.emplace();
    TRY(patience->wait(seen.lock, path_));
  }
}

Result<bool> TableBackend::exists() {
  std::unique_lock lock(mutex_);
  if (impl_->holder == std::this_thread::get_id() && impl_->has_seen_table) return impl_->working != nullptr;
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
