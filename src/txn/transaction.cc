#include "txn/transaction.h"

#include <pthread.h>

#include <ranges>

#include "storage/table_paths.h"

namespace corvane {
namespace {

Failure no_savepoint(std::string_view name) { return not_found("Savepoint '", name, "' not found"); }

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

void TxnManager::Pause::hand_over(const KeyedTable& before, const std::optional<CommittedRows>& committed) const {
  const uint64_t now = BackendCache::instance().tick();
  for (Transaction* transaction : manager_.open_) {
    const std::lock_guard lock(transaction->tables_mutex_);
    Transaction::Table& kept =
        transaction->tables_
            .try_emplace(before.table()->path(),
                         Transaction::Table{ChangeList(before), BackendCache::changes_by_others(*before.table()), now})
            .first->second;
    kept.was_replaced = true;
    if (committed && !transaction->read_only_) kept.overwritten.push_back(*committed);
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
    const ChangesByOthers since = BackendCache::changes_by_others(*table);
    const uint64_t now = BackendCache::instance().tick();
    KeyedTable present = TRY(KeyedTable::of(table));
    if (BackendCache::changes_by_others(*table) == since) return Table{ChangeList(std::move(present)), since, now};
  }
}

Result<KeyedTable> Transaction::view(const TablePtr& table) {
  if (const Table* kept = find(table->path())) return kept->changes.laid();
  Table present = TRY(Table::now(table));
  // A write that has ended meanwhile has handed over the state before it, and that stays.
  const std::lock_guard lock(tables_mutex_);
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
  const RowId first_id = TRY(kept->changes.add(std::move(changes)));
  steps_.push_back({kept, count});
  return first_id;
}

Transaction::Mark Transaction::mark() {
  Mark mark{steps_.size()};
  const std::lock_guard lock(tables_mutex_);
  for (auto& [path, table] : tables_) mark.states.push_back(table.changes.remember());
  return mark;
}

Status Transaction::rollback_to(const Mark& mark) {
  std::map<Table*, size_t> undone;
  for (const Step& step : steps_ | std::views::drop(mark.steps)) {
    if (step.table) ++undone[step.table];
  }
  steps_.erase(steps_.begin() + mark.steps, steps_.end());
  for (const auto& [table, count] : undone) {
    const Status truncated = table->changes.truncate(table->changes.size() - count);
    if (truncated) continue;
    end();  // half a rollback must not be committed
    return truncated;
  }
  return {};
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
    const Mark mark = std::move(savepoints_[position].second);
    savepoints_.resize(position);
    return rollback_to(mark);
  }
  return no_savepoint(name);
}

void Transaction::forget(const Path& path, const std::optional<Error>& lost) {
  const Table* const table = find(path);
  if (!table) return;
  for (Step& step : steps_) {
    if (step.table == table) step = {nullptr, step.count, lost};
  }
  const std::lock_guard lock(tables_mutex_);
  tables_.erase(path.native());
}

void Transaction::table_altered(const TablePtr& table, ColumnRename rename) {
  Table* const kept = find(table->path());
  if (!kept || kept->changes.size() == 0) return forget(table->path(), std::nullopt);
  const auto carry_over = [&]() -> Status {
    Table present = TRY(Table::now(table));
    TRY(check_conflicts(*kept, TRY(kept->changes.net()), *present.changes.base().snapshot(), rename));
    present.changes = TRY(kept->changes.rebased(present.changes.base(), rename));
    const std::lock_guard lock(tables_mutex_);
    *kept = std::move(present);
    return {};
  };
  if (const Status carried = carry_over(); !carried) forget(table->path(), carried.error());
}

void Transaction::table_truncated(const TablePtr& table) { forget(table->path(), std::nullopt); }

void Transaction::table_dropped(const Path& path) { forget(path, dropped(path).error()); }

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
