#include "storage/fts/fts_engine.h"

#include <random>

#include "storage/on_demand/snapshot/file_state.h"
#include "storage/rows/cells.h"
#include "storage/table_paths.h"

namespace corvane {
namespace {

constexpr uint64_t kUnseen = UINT64_MAX;  // no epoch: the files were not looked for

bool syncs(const WriteScope& scope) { return scope.durability() == DurabilityLevel::Max; }

bool has_same_documents(const FtsState& a, const FtsState& b) {
  return a.generation == b.generation && a.log_bytes == b.log_bytes;
}

uint64_t new_generation() {
  std::random_device random;
  return uint64_t{random()} << 32 | random() | 1;  // 0 is no generation
}

// Every process gets the same for the same files.
uint32_t print_of(const TableSnapshot& table) {
  if (!table.has_file()) return 0;
  const auto& [base, side, store] = std::tie(*table.files().base, table.files().side, table.files().store);
  const uint64_t numbers[] = {crc32(base.header_bytes),
                              side.end,
                              side.last_record_id,
                              store.count_offset,
                              store.records,
                              store.next_seq,
                              table.row_count() - table.buffered_rows()};
  return crc32({reinterpret_cast<const uint8_t*>(numbers), sizeof numbers});
}

// Whether an index in this state holds the rows of `table`. Another process may have left it, and no snapshot is shared
// with that, so only epoch and files tell. Buffered rows are in nobody's log.
bool holds_rows_of(const FtsState& index, const TableSnapshot& table, uint64_t epoch) {
  return index.epoch == epoch && index.table_print == print_of(table) && table.buffered_rows() == 0;
}

bool is_that(const std::weak_ptr<const TableSnapshot>& known, const SnapshotPtr& snapshot) {
  return !known.owner_before(snapshot) && !snapshot.owner_before(known);
}

}  // namespace

std::shared_ptr<FtsFiles> FtsEngine::look_for_files(const TableBackend& table, uint64_t epoch) {
  std::unique_lock lock(mutex_);
  const std::shared_ptr<FtsFiles> known = files_;
  if (epoch == seen_epoch_ || table.in_memory()) return known;
  lock.unlock();
  std::shared_ptr<FtsFiles> files = known;
  if (!files || !files->is_in_place()) {
    Result<std::shared_ptr<FtsFiles>> opened = FtsFiles::open(table.path());
    if (!opened) return look_again(), nullptr;  // there may be files, as when a descriptor was missing
    files = std::move(*opened);
  }
  lock.lock();
  if (files_ != known) return files_;  // a writer has made or removed them meanwhile
  seen_epoch_ = epoch;
  return files_ = std::move(files);
}

std::shared_ptr<FtsFiles> FtsEngine::files(TableBackend& table) {
  const Result<uint64_t> epoch = table.epoch();
  return epoch ? look_for_files(table, *epoch) : nullptr;
}

void FtsEngine::look_again() {
  const std::lock_guard lock(mutex_);
  seen_epoch_ = kUnseen;
}

void FtsEngine::enter_child() {
  std::construct_at(&known_);
  std::construct_at(&newest_);
  is_compacting_ = false;
  if (files_) files_->enter_child();
}

FtsEngine::Known* FtsEngine::find_known(const SnapshotPtr& snapshot) {
  const auto known = std::ranges::find_if(known_, [&](const Known& one) { return is_that(one.snapshot, snapshot); });
  return known == known_.end() ? nullptr : &*known;
}

void FtsEngine::note(const SnapshotPtr& snapshot, const FtsState& state, const IndexedColumns& columns,
                     std::optional<FtsIndex> index) {
  const std::lock_guard lock(mutex_);
  if (Known* known = find_known(snapshot)) {
    if (index || !has_same_documents(known->state, state)) known->index = std::move(index);
    known->state = state;
    known->columns = columns;
    return;
  }
  std::erase_if(known_, [](const Known& known) { return known.snapshot.expired(); });
  known_.push_back({snapshot, state, columns, std::move(index)});
}

void FtsEngine::remember(const SnapshotPtr& snapshot, const FtsState& state, const IndexedColumns& columns,
                         const FtsIndex& index) {
  note(snapshot, state, columns, index);
  if (!state.generation) return;
  Known read{{}, state, columns, index, held_->snapshot_bytes()};
  const std::lock_guard lock(mutex_);
  std::swap(newest_, read);
}

// The state of the files that belongs to `snapshot`, if that is the table's present state and no write is under way.
std::optional<FtsState> FtsEngine::state_of(TableBackend& table, const SnapshotPtr& snapshot,
                                            const FtsFiles& files) const {
  const FtsState state = files.state();
  if (state.is_stale()) return std::nullopt;
  const Result<SnapshotPtr> present = table.snapshot();
  const Result<uint64_t> epoch = table.epoch();
  const bool is_present = present && *present == snapshot && epoch && files.state() == state;
  return is_present && holds_rows_of(state, *snapshot, *epoch) ? std::optional(state) : std::nullopt;
}

void FtsEngine::note_present(TableBackend& table, const SnapshotPtr& snapshot) {
  const std::shared_ptr<FtsFiles> files = this->files(table);
  if (!files) return;
  const FtsState present = files->state();
  if (const std::lock_guard lock(mutex_); const Known* known = find_known(snapshot)) {
    if (has_same_documents(known->state, present) || (known->index && files->snapshot_bytes() == 0)) return;
  }
  const std::optional<FtsState> state = state_of(table, snapshot, *files);
  // A log with far more documents than the table takes longer to read than the rows.
  if (state && state->log_records <= 2 * snapshot->row_count()) note(snapshot, *state, files->columns());
}

void FtsEngine::drop_if_shortened(const FtsFiles& files) {
  const uint64_t generation = files.state().generation, bytes = files.snapshot_bytes();
  Known dropped;
  const std::lock_guard lock(mutex_);
  const bool is_of_other_file = generation != 0 && generation != newest_.state.generation;  // 0 can't be read
  if (!newest_.index || is_of_other_file || newest_.file_bytes <= bytes) return;
  std::swap(newest_, dropped);
  known_.clear();
}

Result<FtsIndex> FtsEngine::load(const FtsFiles& files, const FtsState& state, const FtsSnapshotOptions& options) {
  drop_if_shortened(files);
  const auto check_generation = [&]() -> Status {
    if (files.state().generation == state.generation) return {};
    return not_found("the text index has been replaced");
  };
  std::unique_lock lock(mutex_);
  Known read = newest_;
  lock.unlock();
  if (!read.index || read.state.generation != state.generation || read.state.log_bytes > state.log_bytes) {
    TRY(check_generation());
    const std::optional<BufferPtr> file = TRY(files.snapshot());
    if (!file) return not_found("the text index is being built");
    FtsIndex index(TRY(FtsSnapshot::open(*file, options)));
    read = {{}, {.generation = state.generation}, {}, std::move(index), static_cast<uint64_t>((*file)->size())};
  } else if (read.state.log_bytes == state.log_bytes) {
    return *read.index;
  }
  const BufferPtr log = TRY(files.read_log(state, read.state.log_bytes, state.log_bytes));
  TRY(check_generation());  // the file or the log may have been replaced before it was opened
  if (log->size() > 0) read.index = TRY(read.index->with_changes({log->data(), static_cast<size_t>(log->size())}));
  read.state = state;

  lock.lock();
  const bool is_newer = newest_.state.generation != state.generation || newest_.state.log_bytes < state.log_bytes;
  FtsIndex index = *read.index;
  if (is_newer) std::swap(newest_, read);
  lock.unlock();
  return index;
}

std::optional<FtsIndex> FtsEngine::find(TableBackend& table, const SnapshotPtr& snapshot, const FtsDemand& demand) {
  const std::shared_ptr<FtsFiles> files = this->files(table);
  if (files) drop_if_shortened(*files);
  const bool has_columns = files && files->columns() == demand.columns;
  std::optional<FtsState> state = has_columns ? state_of(table, snapshot, *files) : std::nullopt;
  {
    const std::lock_guard lock(mutex_);
    const Known* known = find_known(snapshot);
    if (known && known->columns != demand.columns) known = nullptr;
    if (known && known->index) {
      // An index in memory serves while there is no file, as after a killed build or on a full disk.
      if (!state || has_same_documents(known->state, *state) || files->snapshot_bytes() == 0) return known->index;
    }
    if (known && !state) state = known->state;
  }
  if (!files || !state) return std::nullopt;
  const Result<FtsIndex> index = load(*files, *state, demand.file);
  if (!index) return std::nullopt;
  note(snapshot, *state, demand.columns, *index);
  return *index;
}

void FtsEngine::enter(WriteScope& scope) {
  is_entered_ = true;
  is_writing_ = is_current_ = false;
  held_ = look_for_files(scope.table(), scope.epoch());
  if (!held_) return;
  state_ = held_->state();
  is_current_ = scope.snapshot() && holds_rows_of(state_, *scope.snapshot(), scope.epoch());
  // A lost lock file begins its epochs anew, and would come to this one some day.
  if (!is_current_ && !state_.is_stale()) mark_stale(scope);
}

void FtsEngine::keep_state(WriteScope& scope) {
  const uint64_t epoch = scope.epoch();
  if (const std::lock_guard lock(mutex_); is_entered_ && held_ == files_ && seen_epoch_ != kUnseen) seen_epoch_ = epoch;
  if (!held_ || !is_current_ || !scope.snapshot()) return;
  const uint32_t print = print_of(*scope.snapshot());
  if (state_.epoch != epoch || state_.table_print != print) {
    state_.epoch = epoch;
    state_.table_print = print;
    held_->set_state(state_);
  }
  note(scope.snapshot(), state_, held_->columns());
}

void FtsEngine::leave() {
  is_entered_ = false;
  held_ = nullptr;
}

void FtsEngine::mark_stale(WriteScope& scope) {
  is_current_ = false;
  if (!held_) return;
  state_.epoch = FtsState::kStale;
  held_->set_state(state_);
  if (syncs(scope)) std::ignore = held_->sync_state();
}

void FtsEngine::begin_write(WriteScope& scope, const RowChanges* changes) {
  is_writing_ = false;
  // What an earlier write of the scope has left stale, as a replay does, the records of this one can't bring up to date.
  if (!held_ || !is_current_) return;
  if (changes && changes->new_rows.empty() && changes->deleted.empty()) {
    const ColumnPositions positions = indexed_positions(*changes->schema, held_->columns());
    const auto concerns = [&](const CellChanges& changed) { return touches(changed, positions); };
    if (std::ranges::none_of(changes->changed, concerns)) return;
  }
  // Threads that search the table as it was need not wait for the write.
  note(scope.snapshot(), state_, held_->columns());
  mark_stale(scope);
  is_writing_ = true;
}

void FtsEngine::cancel_write() { is_current_ |= std::exchange(is_writing_, false); }

Status FtsEngine::append(WriteScope& scope, const DocumentRecords& records) {
  TRY(held_->append_to_log(state_, records.bytes.view(), syncs(scope)));
  state_.log_bytes += records.bytes.size();
  state_.log_records += records.count;
  is_current_ = true;
  return {};
}

Status FtsEngine::finish_write(WriteScope& scope, const RowChanges& changes, RowId first_id) {
  if (!std::exchange(is_writing_, false)) return {};
  return append(scope, TRY(record_changes(*scope.snapshot(), changes, first_id, held_->columns())));
}

Status FtsEngine::finish_append(WriteScope& scope, RowId first_id, RowId end_id) {
  if (!std::exchange(is_writing_, false)) return {};
  return append(scope, TRY(record_rows(scope.snapshot(), first_id, end_id, held_->columns())));
}

Status FtsEngine::write_documents(WriteScope& scope, const DocumentRecords& records) {
  mark_stale(scope);
  return append(scope, records);
}

void FtsEngine::hold(std::shared_ptr<FtsFiles> files) {
  held_ = std::move(files);
  const std::lock_guard lock(mutex_);
  files_ = held_;
}

Status FtsEngine::create_files(WriteScope& scope, const IndexedColumns& columns) {
  TRY(scope.announce_change());  // others look for the files when the epoch rises
  hold(TRY(FtsFiles::create(scope.table().path(), columns, syncs(scope))));
  state_ = held_->state();
  is_current_ = false;
  return {};
}

Status FtsEngine::set_columns(WriteScope& scope, const IndexedColumns& columns) {
  if (!held_ || held_->columns() == columns) return {};
  const bool was_current = is_current_;
  TRY(scope.announce_change());
  mark_stale(scope);
  Result<std::shared_ptr<FtsFiles>> next = held_->with_columns(columns, syncs(scope));
  is_current_ = was_current;
  hold(TRY(std::move(next)));
  return {};
}

// Before the first file is replaced: a search that reads the files meanwhile then sees that they no longer belong to
// its state, also when this process is killed. With the last one their names are synced, at every durability: the state
// is written in place, and might reach the disk before them. Meanwhile generation 0 says that the whole log counts,
// however much of it there was before.
void FtsEngine::begin_generation(WriteScope& scope) {
  if (state_.generation != FtsState::kEmptied) state_.generation = 0;
  mark_stale(scope);
  state_.generation = new_generation();
}

Status FtsEngine::restart(WriteScope& scope, const IndexedColumns& columns, const DocumentRecords& documents) {
  TRY(set_columns(scope, columns));
  begin_generation(scope);
  // They may lie in the snapshot alone.
  if (documents.count > 0) TRY(held_->replace_log(documents.bytes.view(), true));
  TRY(held_->remove_snapshot());
  TRY(held_->replace_log(documents.bytes.view(), true));
  state_.log_bytes = documents.bytes.size();
  state_.log_records = documents.count;
  is_current_ = true;
  return {};
}

Result<bool> FtsEngine::install(WriteScope& scope, const FtsState& begun, FtsFiles::NextSnapshot next,
                                bool is_compaction) {
  if (!held_ || !is_current_ || state_.generation != begun.generation) return false;
  if (!is_compaction) {
    TRY(held_->install_snapshot(std::move(next), syncs(scope)));
    return true;
  }
  const BufferPtr rest = TRY(held_->read_log(state_, begun.log_bytes, state_.log_bytes));
  begin_generation(scope);
  TRY(held_->install_snapshot(std::move(next), syncs(scope)));
  TRY(held_->replace_log({rest->data(), static_cast<size_t>(rest->size())}, true));
  state_.log_bytes = rest->size();
  state_.log_records -= begun.log_records;
  is_current_ = true;
  return true;
}

void FtsEngine::forget(WriteScope& scope) {
  mark_stale(scope);
  const std::lock_guard lock(mutex_);
  known_.clear();
  newest_ = {};
}

void FtsEngine::empty(WriteScope& scope) {
  state_ = {.generation = FtsState::kEmptied};
  forget(scope);
}

Status FtsEngine::remove(WriteScope& scope) {
  std::ignore = scope.announce_change();  // on a full disk too, a table can be dropped
  empty(scope);
  hold(nullptr);
  return remove_fts_files(scope.table().path());
}

}  // namespace corvane
