// How a `TableBackend` finds the table's present state.
#include "base/caught.h"
#include "storage/table/backend_cache.h"
#include "storage/table/table_internals.h"
#include "storage/table/table_lifecycle.h"
#include "storage/wal/replay_plan.h"

namespace corvane {
namespace {

constexpr std::chrono::seconds kLongestWait(30);
constexpr std::chrono::microseconds kFirstReloadPause(50);
constexpr std::chrono::microseconds kLongestReloadPause(2000);

// What a killed writer may have left in the log, for a reader who has gone from `known` to `read`.
Result<Outstanding> left_in_log(const TableView& known, TableView& read) {
  if (!read.snapshot) return Outstanding::Nothing;
  // After a power cut, the log alone may tell of a guarded write.
  if (!known.snapshot) return outstanding_records(read.snapshot);
  // If the writer was killed, whoever opens the table from now on brings the rows that it has logged.
  const bool is_left = read.lock->is_unfinished() && !is_log_applied(read.snapshot->path()).value_or(true);
  return is_left ? Outstanding::Batch : Outstanding::Nothing;
}

// Since when the table is as `read` has it, though its writer was killed before that showed. Nobody finishes the write for
// a reader who may not, and until somebody does, the files hold this state.
void date_abandoned_state(const TableView& known, TableView& read) {
  if (!read.epoch_to_come || read.lock->epoch() >= *read.epoch_to_come) return;
  const bool is_known = read.snapshot == known.snapshot && known.shown != kUnknownMoment;
  read.shown = is_known ? known.shown : present_moment();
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
    waiting_ ? waiting_->pause(pause_) : std::this_thread::sleep_for(pause_);
    pause_ = std::min(2 * pause_, kLongestReloadPause);
    return {};
  }

 private:
  const std::chrono::steady_clock::time_point start_ = std::chrono::steady_clock::now();
  std::chrono::microseconds pause_ = kFirstReloadPause;
  std::shared_ptr<TableFileLock> lock_;
  std::optional<TableFileLock::Waiting> waiting_;
};

// Waits for the write that the files were ahead by. False if it may have been undone, or is left for others to show.
Result<bool> TableBackend::comes_to_show(const TableView& view, std::optional<Patience>& patience) const {
  constexpr std::chrono::microseconds kShortWait(50);  // a write at `fast` takes some microseconds
  const auto start = std::chrono::steady_clock::now();
  while (view.lock->epoch() < *view.epoch_to_come && std::chrono::steady_clock::now() - start < kShortWait) {
    std::this_thread::yield();  // on a busy core for some milliseconds, and the writer may be dead
  }
  while (view.lock->epoch() < *view.epoch_to_come) {
    if (!TableFileLock::is_held(path_)) return !view.lock->check_writable();
    if (!patience) patience.emplace();
    TRY(patience->wait(view.lock, path_));
  }
  return view.lock->epoch() == *view.epoch_to_come;
}

TableBackend::Known TableBackend::recall() {
  const std::lock_guard lock(mutex_);
  Impl& state = *impl_;
  state.last_use = BackendCache::instance().tick();
  if (state.holder == std::this_thread::get_id() && state.has_seen_table) {
    // While the table is being opened, or where that has failed, `view` is still from before.
    const bool is_dated = state.holder_has_view || state.view_dropped;
    return {{.snapshot = state.working, .shown = is_dated ? state.view.shown : kUnknownMoment}, 0, true};
  }
  const bool is_sure = state.holder_has_view || in_memory_;
  const bool is_about_to_go = is_sure && state.view.lock && state.view.lock->is_about_to_show();
  return {state.view, state.view_changes, is_sure, is_about_to_go, state.holder == std::this_thread::get_id()};
}

bool TableBackend::adopt(const Known& known, const ScanOutcome<TableView>& read) {
  const std::shared_ptr<TableFileLock>& lock_before = known.view.lock;
  Slots outdated;  // let go after the mutex
  {
    Impl& state = *impl_;
    const std::lock_guard lock(mutex_);
    // What was read may be half of a write of this process, or older than what another thread has found.
    if (state.view_changes != known.changes || state.holder_has_view) return false;
    if (!read || !*read) return true;
    const TableView& view = **read;
    // A writer that waits for its turn has its lock file from here.
    if (state.holder == std::thread::id() || view.lock == lock_before) {
      if (view.snapshot) note_life(view.life.life);
      // Another lock file means another directory in the place of the old one. No epoch fits what is known of that.
      if (lock_before && view.lock != lock_before) std::swap(outdated, slots_);
      state.view = view;
      ++state.view_changes;
    }
  }
  if (!lock_before && (*read)->lock) BackendCache::instance().note_opened();
  if ((*read)->withdrawn) TableLifecycle::finish_interrupted(shared_from_this());
  return true;
}

Result<std::optional<SnapshotPtr>> TableBackend::finish_abandoned_write() {
  // The dead writer may have promised that its rows outlast a power cut.
  const Result<std::optional<WriteScope>> scope = WriteScope::try_begin(shared_from_this(), DurabilityLevel::Max);
  if (scope && *scope) return (*scope)->snapshot();
  if (scope || TableFileLock::is_held(path_)) return std::nullopt;
  const auto& [kind, message, _] = scope.error();
  if (kind == ErrorKind::NotFound) return Failure(scope.error());
  return fail(kind, "A write must be finished from ", log_path_, ": ", message);
}

Status TableBackend::open_for_holder() {
  WriteScope scope(shared_from_this(), DurabilityLevel::Fast);
  Status opened = caught([&] { return scope.open(); });
  scope.table_ = nullptr;  // the locks stay with the scope that has taken them
  return impl_->has_seen_table ? Status() : opened;
}

Result<TableState> TableBackend::look(bool with_dates) {
  constexpr int kRoundsWithoutPause = 8;
  std::optional<Patience> patience;
  std::optional<uint64_t> abandoned_at;
  for (int round = 1;; ++round) {
    const Moment now = with_dates ? present_moment() : 0;
    const Known known = recall();
    if (known.is_about_to_go) {
      std::this_thread::yield();
      continue;
    }
    const auto found = [&](const TableView& view) -> Result<TableState> {
      if (view.snapshot) return TableState{view.snapshot, view.shown, std::max(now, view.shown)};
      return not_found("failed to open table '", path_, "': No such file or directory (os error 2)");
    };
    const auto suffices = [&](const TableView& view) {
      return !with_dates || !view.snapshot || view.shown != kUnknownMoment;
    };
    if (known.is_sure || is_current(known.view)) return found(known.view);

    ScanOutcome<TableView> read = read_view(path_, *impl_->catalog, known.view, Writers::Possible);
    const Result<Outstanding> outstanding = read && *read ? left_in_log(known.view, **read) : Outstanding::Nothing;
    const bool is_whole = read && *read && !(*read)->epoch_to_come && outstanding == Outstanding::Nothing;
    if (!outstanding) {
      read = Failure(outstanding.error());
    } else if (known.is_unopened && read && !is_whole) {
      TRY(open_for_holder());  // under this lock, nobody else can finish what a killed writer has left
      continue;
    } else if (*outstanding == Outstanding::Guarded) {
      *read = std::nullopt;
    } else if (read && *read && (*read)->epoch_to_come) {
      TRY(comes_to_show(**read, patience)) ? date_abandoned_state(known.view, **read) : (*read).reset();
    }
    if (!adopt(known, read)) continue;
    if (!read) return Failure(std::move(read).error());
    if (!*read || *outstanding != Outstanding::Nothing) {
      const Result<std::optional<SnapshotPtr>> finished = finish_abandoned_write();
      if (finished && *finished && !with_dates) return TableState{**finished};
      // A batch that nobody has acknowledged may wait for the next writer. What has just ended looks abandoned too, to
      // readers who may not write. Then the epoch has risen when they look again.
      if (!*read && !finished) {
        if (finished.error().kind == ErrorKind::NotFound) return Failure(finished.error());
        const uint64_t epoch = TableFileLock(path_).epoch();
        if (std::exchange(abandoned_at, epoch) == epoch) return Failure(finished.error());
      }
    }
    if (*read && suffices(**read)) return found(**read);
    if (*read && round <= kRoundsWithoutPause) continue;  // a busy writer has ended a write meanwhile
    if (!patience) patience.emplace();
    TRY(patience->wait(known.view.lock, path_));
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
