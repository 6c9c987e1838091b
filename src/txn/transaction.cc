#include "txn/transaction.h"

#include <pthread.h>

#include <ranges>

#include "storage/engine/database.h"
#include "storage/fts/fts_engine.h"
#include "storage/table_paths.h"

namespace corvane {
namespace {

// Most tables have no text index, and then the file of the settings isn't even looked for.
std::optional<FtsSettings> text_index_of(const TablePtr& table) {
  const bool may_have_one = table->in_memory() || table->slot<FtsEngine>()->files(*table);
  return may_have_one ? fts_settings_of(table->path()) : std::nullopt;
}

Failure no_savepoint(std::string_view name) { return not_found("Savepoint '", name, "' not found"); }

[[maybe_unused]] const TxnManager& kMadeWhenLoaded = TxnManager::instance();

}  // namespace

TxnManager& TxnManager::instance() {
  static TxnManager& manager = []() -> TxnManager& {
    pthread_atfork(nullptr, nullptr, [] {
      std::construct_at(&instance().mutex_);
      std::construct_at(&instance().open_);
    });
    return *new TxnManager;  // sessions may outlive the statics
  }();
  return manager;
}

void TxnManager::enter(Transaction& transaction) {
  const std::lock_guard lock(mutex_);
  if (!transaction.read_only_) {
    std::erase_if(open_, [](Transaction* other) {
      const std::unique_lock turn(other->turn_mutex_, std::try_to_lock);
      if (!turn || !other->is_overdue()) return false;
      other->discard();
      return true;
    });
  }
  open_.push_back(&transaction);
}

void TxnManager::leave(Transaction& transaction) {
  const std::lock_guard lock(mutex_);
  std::erase(open_, &transaction);
}

int64_t TxnManager::greatest_reserved_locked(const Path& table, const std::string& column) {
  int64_t greatest = 0;
  for (Transaction* transaction : open_) {
    const std::lock_guard lock(transaction->tables_mutex_);  // its thread may be letting go of the table
    const auto kept = transaction->tables_.find(table.native());
    if (kept == transaction->tables_.end()) continue;
    const auto numbers = kept->second.numbers.find(column);
    if (numbers != kept->second.numbers.end()) greatest = std::max(greatest, numbers->second.back().last);
  }
  return greatest;
}

int64_t TxnManager::greatest_reserved(const Path& table, const std::string& column) {
  const std::shared_lock lock(mutex_);
  return greatest_reserved_locked(table, column);
}

void TxnManager::Pause::hand_over(const KeyedTable& before, Moment since,
                                  const std::optional<CommittedRows>& committed) const {
  const Moment now = present_moment();
  const Path& path = before.table()->path();
  for (Transaction* transaction : manager_.open_) {
    const std::lock_guard lock(transaction->tables_mutex_);
    auto entry = transaction->tables_.find(path.native());
    if (entry == transaction->tables_.end()) {
      Transaction::Table table{ChangeList(before), since, now};
      table.from = transaction->first_moment_of(path, since);
      table.text_index = text_index_of(before.table());
      entry = transaction->tables_.emplace(path, std::move(table)).first;
    }
    Transaction::Table& kept = entry->second;
    if (kept.own == since) kept.seen = std::max(kept.seen, now);
    const bool is_of_other = committed && committed->transaction != transaction->id_;
    if (is_of_other && !transaction->read_only_) kept.overwritten.push_back(*committed);
  }
}

Transaction::Transaction(bool read_only) : id_(TxnManager::instance().next_id()), read_only_(read_only) {
  TxnManager::instance().enter(*this);
}

Transaction::~Transaction() { TxnManager::instance().leave(*this); }

bool Transaction::has_ended() const { return ended_ || process_ != process_number(); }

void Transaction::end() {
  TxnManager::instance().leave(*this);
  discard();
}

void Transaction::discard() {
  ended_ = true;
  steps_.clear();
  savepoints_.clear();
  tables_.clear();
}

Transaction::Turn::~Turn() {
  if (lock_) transaction_->last_activity_ = std::chrono::steady_clock::now();
}

Result<Transaction::Turn> Transaction::take_turn() {
  if (has_ended()) return not_open();  // in a forked child, a turn may never end
  Turn turn(*this);
  if (ended_) return not_open();
  if (!is_overdue()) return turn;
  end();
  return fail(ErrorKind::TimedOut, "Transaction ", id_, " timed out (idle > ", kIdleTimeout.count(), "s)");
}

Transaction::Table* Transaction::find(const Path& path) {
  const std::lock_guard lock(tables_mutex_);
  const auto found = tables_.find(path.native());
  return found == tables_.end() ? nullptr : &found->second;
}

Result<Transaction::Table> Transaction::Table::now(const TablePtr& table) {
  for (;;) {
    const TableState present = TRY(table->state());
    table->slot<FtsEngine>()->note_present(*table, present.snapshot);
    std::optional<FtsSettings> text_index = text_index_of(table);
    // The list of indexed columns follows a change of the table's columns once others see that.
    const bool has_same_columns = !text_index || TRY(table->snapshot())->schema() == present.snapshot->schema();
    if (!has_same_columns) continue;
    Table state{ChangeList(TRY(KeyedTable::of(table, present.snapshot))), present.since, present.seen};
    state.text_index = std::move(text_index);
    return state;
  }
}

Result<KeyedTable> Transaction::view(const TablePtr& table) {
  if (const Table* kept = find(table->path())) return kept->changes.laid();
  Table present = TRY(Table::now(table));
  // A write that has ended meanwhile has handed over the state before it, and that stays.
  const std::lock_guard lock(tables_mutex_);
  present.from = first_moment_of(table->path(), present.since);
  return tables_.try_emplace(table->path(), std::move(present)).first->second.changes.laid();
}

Status Transaction::check_writable() const {
  if (read_only_) return fail(ErrorKind::PermissionDenied, "Cannot write in a read-only transaction");
  return {};
}

const ChangeList* Transaction::changes_to(const TablePtr& table) {
  const Table* const kept = find(table->path());
  return kept ? &kept->changes : nullptr;
}

Result<RowId> Transaction::add(const TablePtr& table, RowChanges changes, uint64_t count) {
  if (rows_of(changes) == 0) return 0;
  TRY(check_writable());
  Table* const kept = find(table->path());
  Result<RowId> first_id = RowId{0};
  if (const uint64_t new_rows = count_rows(changes.new_rows)) {
    const RowId least = kept->changes.laid().snapshot()->next_row_id();
    first_id = table->reserve_row_ids(least, new_rows);
    const bool is_missing = !first_id && first_id.error().kind == ErrorKind::NotFound;
    if (is_missing) first_id = least;  // it has been dropped, as COMMIT will say
  }
  steps_.emplace_back();  // while memory may run out
  TRY(kept->changes.add(std::move(changes), TRY(first_id)));
  steps_.back() = {kept, count};
  return *first_id;
}

int64_t Transaction::reserve_numbers(const TablePtr& table, const std::string& column, int64_t last, int64_t count) {
  const std::lock_guard lock(TxnManager::instance().mutex_);
  last = std::max(last, TxnManager::instance().greatest_reserved_locked(table->path(), column));
  Table& kept = *find(table->path());
  // A mark counts for every such column of the table. So none covers the gap before a far greater number that somebody
  // has chosen, or the other columns would have to jump as well.
  constexpr int64_t kWidestGap = 1 << 16;
  std::optional<int64_t> first;
  if (const auto known = kept.numbers.find(column); known != kept.numbers.end()) {
    const Numbers& before = known->second.back();
    if (last - before.last <= kWidestGap) first = before.mark;
  }
  last = kept.marks.give(table->path(), last, count, first);
  if (count > INT64_MAX - last) return last;  // they won't fit, as the caller will find
  const Numbers given{last + 1, last + count, first.value_or(last + 1)};
  // No column is listed without numbers, also when memory runs out.
  const auto [known, is_new] = kept.numbers.try_emplace(column, 1, given);
  if (is_new) return last;
  std::vector<Numbers>& numbers = known->second;
  if (numbers.back().last == last) {
    numbers.back().last = given.last;
  } else {
    numbers.push_back(given);
  }
  return last;
}

void Transaction::note_read(std::span<const TablePtr> tables) {
  for (const TablePtr& table : tables) {
    const Table* const kept = find(table->path());
    const Result<TableState> state = kept ? TableState{.since = kept->own} : table->state();
    if (state) read_.try_emplace(table->path(), state->since);
  }
}

const FtsSettings* Transaction::text_index(const TablePtr& table) {
  const Table* const kept = find(table->path());
  return kept && kept->text_index ? &*kept->text_index : nullptr;
}

void Transaction::rely_on_new_keys(const TablePtr& table, std::vector<std::string> columns) {
  std::vector<std::vector<std::string>>& keys = find(table->path())->new_keys;
  if (std::ranges::count(keys, columns) == 0) keys.push_back(std::move(columns));
}

Transaction::Mark Transaction::mark() {
  Mark mark{steps_.size()};
  const std::lock_guard lock(tables_mutex_);
  for (auto& [path, table] : tables_) mark.states.push_back(table.changes.remember());
  return mark;
}

void Transaction::rollback_to(const Mark& mark) {
  std::map<Table*, size_t> undone;
  for (const Step& step : steps_ | std::views::drop(mark.steps)) {
    if (step.table) ++undone[step.table];
  }
  steps_.erase(steps_.begin() + mark.steps, steps_.end());
  for (const auto& [table, count] : undone) table->changes.truncate(table->changes.size() - count);
}

void Transaction::set_savepoint(std::string name) { savepoints_.emplace_back(std::move(name), mark()); }

Status Transaction::release_savepoint(std::string_view name) {
  for (size_t position = savepoints_.size(); position-- > 0;) {
    if (savepoints_[position].first != name) continue;
    savepoints_.erase(savepoints_.begin() + position);
    return {};
  }
  return no_savepoint(name);
}

Status Transaction::rollback_to_savepoint(std::string_view name) {
  for (size_t position = savepoints_.size(); position-- > 0;) {
    if (savepoints_[position].first != name) continue;
    if (savepoints_[position].second.steps < stored_) {
      return invalid_input("Cannot roll back to savepoint '", name,
                           "': later changes were stored before a table lost rows or a column");
    }
    rollback_to(savepoints_[position].second);  // first, as it may lack memory and be tried again
    savepoints_.resize(position);
    return {};
  }
  return no_savepoint(name);
}

void Transaction::forget(const Path& path, const std::optional<Error>& lost) {
  const Table* const table = find(path);
  if (!table) return;
  const auto reason = lost ? std::make_shared<const Error>(*lost) : nullptr;
  for (Step& step : steps_) {
    if (step.table == table) step = {nullptr, step.count, reason};
  }
  const std::lock_guard lock(tables_mutex_);
  tables_.erase(path.native());
}

void Transaction::define(const Path& path, Definition definition) {
  const std::lock_guard lock(tables_mutex_);
  defined_[path] = definition;
}

Moment Transaction::first_moment_of(const Path& path, Moment since) const {
  const auto defined = defined_.find(path.native());
  return defined != defined_.end() && defined->second.since == since ? defined->second.from : since;
}

void Transaction::table_altered(const TablePtr& table, ColumnRename rename) {
  Table* const kept = find(table->path());
  if (!kept) return;
  const bool holds_read = kept->is_read && holds_reads_;
  if (kept->changes.size() == 0 && !holds_read) {
    define(table->path(), {kept->own, kept->from});
    return forget(table->path(), std::nullopt);
  }
  const auto carry_over = [&]() -> Status {
    Table present = TRY(Table::now(table));
    if (present.since == kept->own) present.from = kept->from;
    TRY(check_conflicts(*kept, TRY(kept->changes.net()), *present.changes.base().snapshot(), rename));
    present.changes = TRY(kept->changes.rebased(present.changes.base(), rename));
    for (const auto& [column, numbers] : kept->numbers) {
      // A column may only take the name of one that was dropped.
      const bool is_dropped = column == rename.to && column != rename.from;
      if (!is_dropped) present.numbers[std::string(rename(column))] = numbers;
    }
    // From here on, a key that another has inserted meanwhile would pass for one of the base.
    if (!kept->new_keys.empty()) TRY(check_new_keys(*kept, present.changes.base(), TRY(present.changes.net()), rename));
    present.marks = std::move(kept->marks);
    present.new_keys = std::move(kept->new_keys);
    for (std::vector<std::string>& columns : present.new_keys) {
      for (std::string& column : columns) column = std::string(rename(column));
    }
    present.is_read = holds_read;
    const std::lock_guard lock(tables_mutex_);
    *kept = std::move(present);
    return {};
  };
  if (const Status carried = carry_over(); !carried) {
    if (holds_read) steps_.push_back({kept, 0, {}});  // COMMIT fails also if the table was only read
    forget(table->path(), carried.error());
  }
}

void Transaction::table_cleared(const Path& path) {
  forget(path, std::nullopt);
  read_.erase(path);
  const Result<TableState> now = open_table(path)->state();
  if (now && now->snapshot->row_count() == 0) define(path, {now->since, 0});  // it fits all that was read
}

void Transaction::table_created(const Path& path) {
  forget(path, dropped(path).error());
  read_.erase(path);
  const Result<TableState> now = open_table(path)->state();
  if (!now) return;
  created_[path] = now->since;
  define(path, {now->since, 0});  // all that it holds is the transaction's own
}

void Transaction::text_index_changed(const TablePtr& table) {
  if (Table* const kept = find(table->path())) kept->text_index = fts_settings_of(table->path());
}

Error Transaction::explained(Error error, std::span<const TablePtr> tables) {
  constexpr std::string_view kConflict = " conflict: ";
  if (const size_t place = error.message.find(kConflict); stored_ > 0 && place != std::string::npos) {
    error.message.replace(place, kConflict.size(), " collision after changes were stored: ");
  }
  for (const TablePtr& table : tables) {
    if (!error.message.contains(with_suffix(table->path(), suffix::kBlobs).native())) continue;
    std::ignore = table->snapshot();  // by which the process finds out what others have done
    const Table* const kept = find(table->path());
    const bool is_gone = kept && (kept->life != table->life() || !table->exists().value_or(true));
    if (is_gone) return dropped(table->path()).error();
  }
  return error;
}

Failure Transaction::dropped(const Path& table) {
  return not_found("Table '", table_name_of_path(table), "' does not exist");
}

Status Transaction::rollback() {
  if (has_ended()) return not_open();
  const Turn turn(*this);
  if (ended_) return not_open();
  end();
  return {};
}

}  // namespace corvane
