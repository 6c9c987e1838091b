// One state for several tables. Within the process a COMMIT hands the old states over to whoever is open. That of
// another process shows in the tables' life files: each such COMMIT leaves a new token in all of its tables, before the
// first of them changes. So states belong together if, after the last of them was taken, no table has a new token.
#include <thread>

#include "storage/table/backend_cache.h"
#include "storage/table_paths.h"
#include "txn/table_locks.h"

namespace corvane {
namespace {

constexpr int kRoundsWithoutLocks = 8;
constexpr std::chrono::seconds kLongestWait(30);
constexpr std::chrono::microseconds kPause(200);

Failure read_conflict(const Path& table) {
  return fail(ErrorKind::WouldBlock, "Read-write conflict: table '", table_name_of_path(table),
              "' was modified by another process");
}

bool has_token(const TablePtr& table) { return table->was_committed_with_others(); }

}  // namespace

// The first kept table that another process has changed together with others since its state was taken.
Result<TablePtr> Transaction::outdated_table() {
  std::vector<std::pair<TablePtr, uint64_t>> kept;
  std::unique_lock lock(tables_mutex_);
  for (const auto& [path, table] : tables_) kept.emplace_back(table.changes.base().table(), table.foreign_commits);
  lock.unlock();
  for (const auto& [table, foreign_commits] : kept) {
    // A look at the table notices its token.
    const Result<SnapshotPtr> present = table->snapshot();
    if (!present && present.error().kind != ErrorKind::NotFound) return Failure(present.error());
    if (table->foreign_commits() != foreign_commits) return table;
  }
  return nullptr;
}

Status Transaction::view_all(std::span<const TablePtr> tables) {
  for (const TablePtr& table : tables) {
    const Result<KeyedTable> state = view(table);
    if (!state && state.error().kind != ErrorKind::NotFound) return Failure(state.error());
  }
  return {};
}

Status Transaction::keep(std::vector<TablePtr> tables, bool may_lock) {
  std::erase_if(tables, [&](const TablePtr& table) { return find(table->path()) != nullptr; });
  if (tables.empty()) return {};
  const bool is_first = !std::exchange(has_read_, true) && steps_.empty();
  TRY(view_all(tables));
  if (is_first && std::ranges::any_of(tables, has_token)) {
    // Later statements may read them, and then it may be too late for a state that fits.
    for (TablePtr& table : BackendCache::instance().open_tables_committed_with_others()) {
      const bool is_readable = std::ranges::count(tables, table) == 0 && table->snapshot();
      if (is_readable) tables.push_back(std::move(table));
    }
    TRY(view_all(tables));
  }
  const bool stands_alone = is_first ? tables.size() == 1 : std::ranges::none_of(tables, has_token);
  if (stands_alone) return {};

  TablePtr outdated = TRY(outdated_table());
  const auto start = std::chrono::steady_clock::now();
  for (int round = 1; outdated; ++round) {
    const bool gives_up = !is_first || std::chrono::steady_clock::now() - start > kLongestWait;
    const bool locks_all = !gives_up && may_lock && round == kRoundsWithoutLocks;
    std::optional<TableLocks> locks;
    if (locks_all) {
      std::vector<TablePtr> present;
      for (const TablePtr& table : tables) {
        if (!table->in_memory() && TRY(table->exists())) present.push_back(table);
      }
      locks.emplace(TRY(TableLocks::take(present, DurabilityLevel::Fast)));
    }
    {
      const std::lock_guard lock(tables_mutex_);
      if (!gives_up) tables_.clear();
      for (const TablePtr& table : tables) tables_.erase(table->path().native());
    }
    if (gives_up) return read_conflict(outdated->path());
    if (round > 1 && !locks) std::this_thread::sleep_for(kPause);
    TRY(view_all(tables));
    outdated = TRY(outdated_table());
  }
  return {};
}

}  // namespace corvane
