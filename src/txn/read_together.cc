// One state for several tables. A write of this process hands the old states over to whoever is open. What other
// processes do shows when a table is looked at, and each such find has its place in the order of all of them. So a
// state was there at least from `since` to `last_seen`, and until now if nothing has been found since:
//
//   look at a · look at b: it has changed · look at a: it has not      a and b were there at one moment
//   look at a · look at b: it has changed · look at a: so has it       a is outdated
//
// A COMMIT over several tables leaves a new token in all of them before the first one changes, so each tells of it.
#include <thread>

#include "storage/table_paths.h"
#include "txn/table_locks.h"

namespace corvane {
namespace {

using Tables = std::vector<TablePtr>;

constexpr int kRoundsWithoutLocks = 8;
constexpr std::chrono::seconds kLongestWait(30);
constexpr std::chrono::microseconds kPause(200);

Failure read_conflict(const Path& table) {
  return fail(ErrorKind::WouldBlock, "Read-write conflict: table '", table_name_of_path(table),
              "' was modified by another process");
}

bool was_committed_by_others(const TablePtr& table) { return BackendCache::changes_by_others(*table).commit > 0; }

Tables joined(Tables tables, const Tables& more) {
  tables.insert(tables.end(), more.begin(), more.end());
  return tables;
}

// A table that is missing has no state, and none to miss.
template <class Present>
Status unless_missing(const Result<Present>& state) {
  return state || state.error().kind == ErrorKind::NotFound ? Status() : Failure(state.error());
}

// Tables that a COMMIT has changed together with others. If a transaction keeps them from its first read on, later
// ones find a state that fits.
Tables likely_companions(const Tables& tables) {
  Tables companions = BackendCache::instance().open_tables_committed_with_others();
  std::erase_if(companions,
                [&](const TablePtr& table) { return std::ranges::count(tables, table) > 0 || !table->snapshot(); });
  return companions;
}

}  // namespace

// The first of `tables` that others had changed by the time at which another one came to its state.
TablePtr Transaction::outdated(const Tables& tables, uint64_t ChangesByOthers::*kind) {
  uint64_t latest = 0;
  for (const TablePtr& table : tables) {
    if (const Table* const kept = find(table->path())) latest = std::max(latest, kept->since.*kind);
  }
  const auto found = std::ranges::find_if(tables, [&](const TablePtr& table) {
    const Table* const kept = find(table->path());
    return kept && kept->last_seen < latest && BackendCache::changes_by_others(*table).*kind != kept->since.*kind;
  });
  return found == tables.end() ? nullptr : *found;
}

// Lets go of those states of unread `tables` that are no longer present, and returns whose they were. If one goes
// before the transaction has read anything, all go that can, as if it began now.
Tables Transaction::forget_past(const Tables& tables, bool has_read) {
  std::map<std::string, Table> past;  // ends after the locks
  // No write is then in the middle of handing over the states of its tables.
  const std::lock_guard no_writes(TxnManager::instance().mutex_);
  const std::lock_guard lock(tables_mutex_);
  const auto can_go = [&](const Table& kept) {
    return !kept.is_read && kept.changes.size() == 0 && !(has_read && kept.was_replaced);
  };
  Tables forgotten;
  for (const TablePtr& table : tables) {
    const auto entry = tables_.find(table->path().native());
    if (entry == tables_.end() || !can_go(entry->second)) continue;
    if (!entry->second.was_replaced && BackendCache::changes_by_others(*table) == entry->second.since) continue;
    forgotten.push_back(table);
    past.insert(tables_.extract(entry));
  }
  for (auto next = tables_.begin(); !has_read && !forgotten.empty() && next != tables_.end();) {
    const auto entry = next++;
    if (can_go(entry->second)) past.insert(tables_.extract(entry));
  }
  return forgotten;
}

Status Transaction::fit(const Tables& tables, Tables others, bool has_read, bool may_lock) {
  const auto start = std::chrono::steady_clock::now();
  Tables busy;
  std::optional<TableLocks> locks;
  for (int round = 1;; ++round) {
    const Tables all = joined(tables, others);
    for (const TablePtr& table : all) TRY(unless_missing(view(table)));
    const uint64_t now = BackendCache::instance().tick();
    for (const TablePtr& table : all) TRY(unless_missing(table->snapshot()));
    TablePtr misfit = outdated(all, &ChangesByOthers::commit);
    if (!misfit) misfit = outdated(tables, &ChangesByOthers::any);
    if (!misfit) {
      for (const TablePtr& table : all) {
        Table* const kept = find(table->path());
        if (kept && kept->since == BackendCache::changes_by_others(*table)) kept->last_seen = now;
      }
      return {};
    }

    // A later state of the new tables would fit even less with one that was read before.
    if (has_read && std::ranges::count(others, misfit) > 0) return read_conflict(misfit->path());
    const Tables forgotten = forget_past(has_read ? tables : all, has_read);
    if (forgotten.empty()) {
      // What the transaction has read or written stays as it is. Only half a COMMIT is too little.
      const TablePtr torn = outdated(has_read ? all : tables, &ChangesByOthers::commit);
      return torn ? Status(read_conflict(torn->path())) : Status();
    }
    if (std::chrono::steady_clock::now() - start > kLongestWait) return read_conflict(misfit->path());
    locks.reset();
    if (may_lock && round >= kRoundsWithoutLocks) {
      if (!has_read) others.clear();
      for (const TablePtr& table : forgotten) {
        if (std::ranges::count(tables, table) > std::ranges::count(busy, table)) busy.push_back(table);
      }
      // Where locks can't be had, as in a directory that is only readable, the reader goes on without.
      if (Result<TableLocks> taken = TableLocks::take(busy, DurabilityLevel::Fast)) locks.emplace(std::move(*taken));
    }
    if (!locks && round > 1) std::this_thread::sleep_for(kPause);
  }
}

Status Transaction::keep(Tables tables, bool may_lock) {
  Tables read;
  {
    const std::lock_guard lock(tables_mutex_);
    for (const auto& [path, kept] : tables_) {
      if (kept.is_read) read.push_back(kept.changes.base().table());
    }
  }
  std::erase_if(tables, [&](const TablePtr& table) { return std::ranges::count(read, table) > 0; });
  if (tables.empty()) return {};

  for (const TablePtr& table : tables) {
    TRY(unless_missing(table->snapshot()));
    TRY(unless_missing(view(table)));
  }
  const bool may_be_torn = std::ranges::any_of(tables, was_committed_by_others);
  if (tables.size() > 1 || may_be_torn) {
    Tables others = read;
    if (!may_be_torn) others.clear();
    if (may_be_torn && read.empty()) others = likely_companions(tables);
    TRY(fit(tables, std::move(others), !read.empty(), may_lock));
  }
  for (const TablePtr& table : tables) {
    if (Table* const kept = find(table->path())) kept->is_read = true;
  }
  return {};
}

Status Transaction::keep_first(const TablePtr& table) {
  if (!steps_.empty()) return {};
  {
    const std::lock_guard lock(tables_mutex_);
    if (std::ranges::any_of(tables_, [](const auto& entry) { return entry.second.is_read; })) return {};
  }
  TRY(unless_missing(view(table)));
  return was_committed_by_others(table) ? fit({table}, likely_companions({table}), false, true) : Status();
}

Result<std::vector<KeyedTable>> Transaction::present_states(const Tables& tables, bool may_lock) {
  Transaction reader(true);
  TRY(reader.fit(tables, {}, false, may_lock));
  std::vector<KeyedTable> states;
  for (const TablePtr& table : tables) {
    if (Result<KeyedTable> state = reader.view(table)) states.push_back(std::move(*state));
  }
  return states;
}

}  // namespace corvane
