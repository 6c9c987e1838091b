#include "base/check.h"
#include "base/work_slot.h"
#include "storage/table/backend_cache.h"
#include "storage/table/table_internals.h"
#include "storage/table/table_lifecycle.h"
#include "storage/table/table_upkeep.h"
#include "storage/table_paths.h"

namespace corvane {
namespace {

constexpr std::chrono::seconds kPatience(30);

Failure missing(const Path& path) { return not_found("table '", path, "' does not exist"); }

}  // namespace

Result<std::optional<WriteScope>> WriteScope::claim(TablePtr table, DurabilityLevel durability, bool wait) {
  TableBackend& self = *table;
  TableBackend::Impl& state = *self.impl_;
  const std::thread::id nobody, this_thread = std::this_thread::get_id();

  std::unique_lock<std::mutex> lock(self.mutex_);
  if (state.holder != this_thread) {
    if (state.holder != nobody && !wait) return std::nullopt;
    if (state.holder != nobody) {
      const LentSlot lent;
      state.released.wait(lock, [&] { return state.holder == nobody; });
    }
    state.holder = this_thread;
  }
  state.last_use = BackendCache::instance().tick();
  std::shared_ptr<TableFileLock> file = state.view.lock;
  lock.unlock();
  WriteScope scope(std::move(table), durability);
  if (state.depth++ > 0) return scope;

  for (bool reopen = !file || !file->check_writable();; reopen = true) {
    if (reopen) {
      file = std::make_shared<TableFileLock>(self.path());
      Slots outdated;  // as in `TableBackend::snapshot`; let go after the mutex
      lock.lock();
      const bool was_open = state.view.lock != nullptr;
      if (was_open) std::swap(outdated, self.slots_);
      state.view.lock = file;
      state.view.confirmed = false;
      ++state.view_changes;
      lock.unlock();
      if (!was_open && !self.in_memory()) BackendCache::instance().note_opened();
    }
    if (Status locked = file->lock(wait ? kPatience : std::chrono::seconds(0)); !locked) {
      if (!wait && locked.error().kind == ErrorKind::WouldBlock) return std::nullopt;
      return Failure(std::move(locked).error());
    }
    // What a dead writer has left may be a part of a COMMIT that shows in other tables already.
    if (file->is_unfinished()) std::ignore = file->begin_to_show();
    lock.lock();
    TableView seen = state.view;
    lock.unlock();
    bool unchanged = self.in_memory() || state.files.is_unchanged(seen, state.log);
    if (unchanged && !self.in_memory() && !seen.confirmed) {
      // Only the catalog tells of a DROP that was killed before it removed a file.
      unchanged = !state.catalog->is_withdrawn(table_name_of_path(self.path())).value_or(true);
      seen.confirmed = state.may_have_statistics = true;
      state.catalog->sweep();
      state.log.forget();  // its checkpoint may have changed, and its length not
    }
    if (unchanged || file->is_in_place()) {
      state.locked = std::move(file);
      unchanged ? scope.adopt(std::move(seen)) : state.log.forget();
      return scope;
    }
    file->unlock();
  }
}

// From here on other threads have the table from this scope.
void WriteScope::adopt(TableView seen) {
  TableBackend::Impl& state = *table_->impl_;
  state.working = seen.snapshot;
  state.life = seen.life;
  state.has_seen_table = true;
  const std::lock_guard lock(table_->mutex_);
  table_->note_life(seen.life.life);
  std::swap(state.view, seen);
  ++state.view_changes;
  state.holder_has_view = true;
}

Status WriteScope::open() {
  TableBackend& self = *table_;
  TableBackend::Impl& state = *self.impl_;
  if (state.depth > 1) return state.working ? Status() : missing(self.path());
  TRY(state.locked->check_writable());

  std::optional<TableView> view;
  if (!state.holder_has_view) {
    std::unique_lock lock(self.mutex_);
    const TableView seen = state.view;
    lock.unlock();
    view = TRY(read_view(self.path(), *state.catalog, seen, Writers::LockedOut));
    if (view && view->snapshot && view->snapshot->has_file() && !TRY(make_writable(view->snapshot->files()))) {
      view = TRY(read_view(self.path(), *state.catalog, *view, Writers::LockedOut));
    }
    if (!view) return fail(ErrorKind::WouldBlock, "table '", self.path(), "' is being changed without its lock");
    // What a killed writer has left, the other processes don't know of yet.
    state.published = (seen.snapshot && view->snapshot != seen.snapshot && view->epoch == seen.epoch) ||
                      !state.locked->is_still_at(view->epoch);
    state.catalog->sweep(state.published);
    if (view->withdrawn) {
      adopt(std::move(*view));
      TRY(TableLifecycle::erase(*this));
      return missing(self.path());
    }
    state.working = view->snapshot;
    state.life = view->life;
    state.has_seen_table = state.may_have_statistics = true;
  }
  if (state.working && state.life.life.columns_before) TRY(count_dropped_column());
  if (state.working) TRY(self.upkeep_.begin(*this));
  if (view) {
    // Only now, so that other threads never see the table without what its log holds.
    view->snapshot = state.working;
    view->life = state.life;
    adopt(std::move(*view));
    // A reader may still wait for a write that the killed writer had taken back.
    state.undid_write = state.published;
    announce();
    reveal(present_moment());
  }
  return state.working ? Status() : missing(self.path());
}

Status WriteScope::admit_buffered_rows() { return table_->upkeep_.admit_buffered_rows(*this); }

void WriteScope::note_move(const TableSnapshot& from, const SnapshotPtr& to) {
  table_->upkeep_.follow_move(*this, from, to);
}

WalWriter& WriteScope::log() { return table_->impl_->log; }

Result<WriteScope> WriteScope::begin(TablePtr table, DurabilityLevel durability) {
  // A write to a table that is not there leaves no lock file behind.
  if (!table->known_snapshot() && !TRY(table->exists())) return missing(table->path());
  WriteScope scope = *TRY(claim(std::move(table), durability, true));
  TRY(scope.open());
  return scope;
}

Result<std::optional<WriteScope>> WriteScope::try_begin(TablePtr table, DurabilityLevel durability) {
  std::optional<WriteScope> scope = TRY(claim(std::move(table), durability, false));
  if (scope) TRY(scope->open());
  return scope;
}

void WriteScope::announce() {
  TableBackend::Impl& state = *table_->impl_;
  if (state.depth == 1 && state.published) std::ignore = state.locked->begin_to_show();
}

void WriteScope::reveal(Moment shown) {
  TableBackend::Impl& state = *table_->impl_;
  if (state.depth > 1 || !std::exchange(state.published, false)) return;
  // The snapshot that is replaced goes after the mutex.
  SnapshotPtr snapshot = state.view_dropped ? nullptr : state.working;
  const int64_t modified_ns = snapshot ? modification_time_after_write(state.view, *snapshot) : 0;
  std::unique_lock lock(table_->mutex_);
  if (is_guarded()) {
    // The write is left to a replay. Until then the epoch's top bit stays, and nobody trusts what he has seen.
    state.holder_has_view = false;
    ++state.view_changes;
    return;
  }
  // If that fails the top bit stays, so that everybody looks at the files until a later write raises it.
  std::ignore = state.locked->raise_epoch(shown, std::exchange(state.undid_write, false));
  if (!state.holder_has_view) return;
  state.holder_has_view = !state.view_dropped;
  std::swap(state.view.snapshot, snapshot);
  state.view.life = state.life;
  state.view.epoch = state.locked->epoch();
  state.view.shown = shown;
  state.view.modified_ns = modified_ns;
  state.last_life = state.life.life;  // open transactions were handed what they need of this process's own writes
  ++state.view_changes;
  lock.unlock();
  table_->upkeep_.follow(*this);
}

WriteScope::~WriteScope() {
  if (!table_) return;
  announce();
  reveal(has_changed_rows() ? present_moment() : unchanged_since());
  TableBackend::Impl& state = *table_->impl_;
  if (state.depth == 1 && state.phase == WritePhase::Writing && state.working && state.holder_has_view) {
    state.phase = WritePhase::Tidying;
    table_->upkeep_.tidy(*this);
    reveal(unchanged_since());
  }
  if (state.depth == 1 && state.has_seen_table) table_->upkeep_.end(*this, state.holder_has_view);
  if (--state.depth > 0) return;

  // Whoever has made a new lock file in the place of one that was removed learns of this write there.
  if (state.working && state.locked->is_removed()) std::ignore = TableFileLock(table_->path()).raise_epoch();
  state.working.reset();
  state.life = {};
  state.has_seen_table = state.view_dropped = state.wrote_part = false;
  state.phase = WritePhase::Reading;
  const std::shared_ptr<TableFileLock> file = std::move(state.locked);
  std::unique_lock lock(table_->mutex_);
  state.holder_has_view = false;
  if (file) file->unlock();
  state.holder = {};
  lock.unlock();
  state.released.notify_one();
}

const SnapshotPtr& WriteScope::snapshot() const {
  DCHECK(table_->impl_->is_held_here());
  return table_->impl_->working;
}

uint64_t WriteScope::epoch() const { return table_->impl_->locked->epoch(); }

Result<RowId> WriteScope::reserve_row_ids(uint64_t count) {
  return table_->reserve_row_ids(*table_->impl_->locked, snapshot()->next_row_id(), count);
}

Result<RowId> TableBackend::reserve_row_ids(TableFileLock& file, RowId least, uint64_t count) const {
  constexpr RowId kEnd = INT64_MAX;  // `_id` is read as a signed number
  const RowId first = std::max(file.next_row_id(), least);
  if (first > kEnd || count > kEnd - first) return invalid_data("table '", path_, "' has no row ids left");
  return file.reserve_row_ids(least, count);
}

Result<RowId> TableBackend::reserve_row_ids(RowId least, uint64_t count) {
  std::unique_lock lock(mutex_);
  std::shared_ptr<TableFileLock> file = impl_->view.lock;
  lock.unlock();
  if (!file) TRY(snapshot());  // fails if there is no table
  // What the file at hand has failed for may be over. The next write keeps the new one open.
  if (!file || !file->check_writable()) file = std::make_shared<TableFileLock>(path_);
  TRY(file->check_writable());
  return reserve_row_ids(*file, least, count);
}

Status WriteScope::keep_row_ids() {
  TRY(reserve_row_ids(0));
  return durability_ == DurabilityLevel::Fast ? Status() : table_->impl_->locked->sync();
}

Status WriteScope::announce_change() {
  DCHECK(table_->impl_->is_held_here());
  TRY(table_->impl_->locked->note_unfinished());
  table_->impl_->note_change();
  return {};
}

Moment WriteScope::unchanged_since() const { return table_->impl_->view.shown; }

bool WriteScope::has_changed_rows() const {
  const TableBackend::Impl& state = *table_->impl_;
  const bool is_known = state.holder_has_view && !state.view_dropped && state.working && state.view.snapshot;
  return !is_known || !has_same_rows(*state.working, *state.view.snapshot);
}

// Where a number finds no room on a full disk, others may see a write before it is synced, as at `fast`.
void WriteScope::hide_files() {
  if (table_->impl_->phase == WritePhase::Tidying) return;
  std::ignore = announce_change();
  std::ignore = table_->impl_->locked->note_ahead(true);
}
void WriteScope::unhide_files() { std::ignore = table_->impl_->locked->note_ahead(false); }
bool WriteScope::has_hidden_files() const { return table_->impl_->locked->epoch_to_come().has_value(); }

const TableLife& WriteScope::life() const { return table_->impl_->life.life; }
bool WriteScope::is_guarded() const { return life().is_guarded(); }

Status WriteScope::change_life(const TableLife& next) {
  if (table_->in_memory() || next == life()) return {};
  TRY(announce_change());
  return table_->impl_->life.write(table_->path(), next);
}

Status WriteScope::begin_guarded(uint64_t token) {
  TableLife next = life();
  next.guard |= 1;
  if (token) next.token = token;
  return change_life(next);
}

Status WriteScope::end_guarded() {
  TableLife next = life();
  next.guard += next.is_guarded();
  return change_life(next);
}

Status WriteScope::begin_to_drop(size_t place) {
  if (table_->in_memory()) return {};
  TableLife next = life();
  next.columns_before = snapshot()->schema()->columns.size();
  TRY(change_life(next));
  return table_->impl_->life.write_next_place(place);
}

Status WriteScope::count_dropped_column() {
  TableLife next = life();
  next.dropped_columns = next.dropped_columns_at(snapshot()->schema()->columns.size());
  next.columns_before = 0;
  return change_life(next);
}

bool WriteScope::may_have_statistics() const { return table_->impl_->may_have_statistics; }
void WriteScope::note_statistics(bool may_be_there) { table_->impl_->may_have_statistics = may_be_there; }
void WriteScope::note_failed_write() { table_->impl_->undid_write = true; }
void WriteScope::note_partial_write() { table_->impl_->wrote_part = true; }
bool WriteScope::has_partial_write() const { return table_->impl_->wrote_part; }

void WriteScope::drop_view() { table_->impl_->view_dropped = true; }
bool WriteScope::has_dropped_view() const { return table_->impl_->view_dropped; }

void WriteScope::publish(SnapshotPtr next) {
  DCHECK(table_->impl_->is_held_here());
  table_->impl_->working = std::move(next);
  table_->impl_->view_dropped = false;
  table_->impl_->note_change();
}

}  // namespace corvane
