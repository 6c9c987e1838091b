// One state for several tables. Each state was there from one moment to another, and several fit together if there is a
// moment that all of them share:
//
//   a  ├──────────────┤ changed          a and b were there at one moment
//   b        ├─────────────────▶ now
//   c                     ├────▶ now     a and c were not
//
// A COMMIT over several tables shows in all of them at the same moment, so a reader sees all of it or nothing.
#include <thread>

#include "storage/table_paths.h"
#include "txn/table_locks.h"

namespace corvane {
namespace {

using Tables = std::vector<TablePtr>;

constexpr int kRoundsWithoutLocks = 8;
constexpr std::chrono::seconds kLongestWait(30);
constexpr std::chrono::microseconds kPause(200);

// A table that is missing has no state, and none to miss.
template <class Present>
Status unless_missing(const Result<Present>& state) {
  return state || state.error().kind == ErrorKind::NotFound ? Status() : Failure(state.error());
}

}  // namespace

Failure Transaction::read_conflict(const Path& table) {
  return fail(ErrorKind::WouldBlock, "Read-write conflict: table '", table_name_of_path(table),
              "' was modified by another process");
}

Tables Transaction::outdated(const Tables& tables) {
  const std::lock_guard lock(tables_mutex_);
  Moment latest = 0;
  std::vector<const Table*> kept;
  for (const TablePtr& table : tables) {
    const auto entry = tables_.find(table->path().native());
    kept.push_back(entry == tables_.end() ? nullptr : &entry->second);
    if (kept.back()) latest = std::max(latest, kept.back()->from);
  }
  Tables found;
  for (size_t i = 0; i < tables.size(); ++i) {
    if (kept[i] && kept[i]->seen < latest) found.push_back(tables[i]);
  }
  return found;
}

Status Transaction::look_again(const Tables& tables) {
  for (const TablePtr& table : tables) {
    const Result<TableState> present = table->state();
    TRY(unless_missing(present));
    const std::lock_guard lock(tables_mutex_);
    const auto entry = tables_.find(table->path().native());
    if (entry != tables_.end() && present && present->since == entry->second.own) {
      entry->second.seen = std::max(entry->second.seen, present->seen);
    }
  }
  return {};
}

// False when the transaction has read or changed it.
bool Transaction::let_go(const TablePtr& table) {
  std::map<std::string, Table>::node_type state;  // goes after the lock
  const std::lock_guard lock(tables_mutex_);
  const auto entry = tables_.find(table->path().native());
  if (entry == tables_.end()) return true;
  if (entry->second.is_read || entry->second.changes.size() > 0) return false;
  state = tables_.extract(entry);
  return true;
}

Status Transaction::fit(const Tables& tables, const Tables& read, bool may_lock) {
  const auto start = std::chrono::steady_clock::now();
  Tables all = tables, busy;
  all.insert(all.end(), read.begin(), read.end());
  std::optional<TableLocks> locks;
  for (int round = 1;; ++round) {
    for (const TablePtr& table : tables) TRY(unless_missing(view(table)));
    Tables past = outdated(all);
    if (past.empty()) return {};
    TRY(look_again(past));
    past = outdated(all);
    if (past.empty()) return {};

    for (const TablePtr& table : past) {
      if (!let_go(table)) return read_conflict(table->path());
      if (std::ranges::count(busy, table) == 0) busy.push_back(table);
    }
    if (std::chrono::steady_clock::now() - start > kLongestWait) return read_conflict(past[0]->path());
    locks.reset();
    if (may_lock && round >= kRoundsWithoutLocks) {
      // Where locks can't be had, as in a directory that is only readable, the reader goes on without.
      if (Result<TableLocks> taken = TableLocks::take(busy, DurabilityLevel::Fast)) locks.emplace(std::move(*taken));
    }
    if (!locks && round > 1) std::this_thread::sleep_for(kPause);
  }
}

Tables Transaction::tables_read() {
  const std::lock_guard lock(tables_mutex_);
  Tables read;
  for (const auto& [path, kept] : tables_) {
    if (kept.is_read) read.push_back(kept.changes.base().table());
  }
  return read;
}

Status Transaction::keep(Tables tables, bool may_lock) {
  const Tables read = tables_read();
  std::erase_if(tables, [&](const TablePtr& table) { return std::ranges::count(read, table) > 0; });
  if (tables.empty()) return {};
  TRY(fit(tables, read, may_lock));
  for (const TablePtr& table : tables) {
    if (Table* const kept = find(table->path())) kept->is_read = true;
  }
  return {};
}

void Transaction::keep_all(Tables tables) {
  // One that can't be read is an error for whoever asks for it.
  std::erase_if(tables, [&](const TablePtr& table) { return !view(table); });
  std::ignore = fit(tables, {}, true);
}

Result<std::vector<KeyedTable>> Transaction::present_states(const Tables& tables, bool may_lock) {
  Transaction reader(true);
  TRY(reader.fit(tables, {}, may_lock));
  std::vector<KeyedTable> states;
  for (const TablePtr& table : tables) {
    if (Result<KeyedTable> state = reader.view(table)) states.push_back(std::move(*state));
  }
  return states;
}

}  // namespace corvane
