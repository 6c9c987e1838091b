#include "txn/table_locks.h"

#include "base/caught.h"
#include "storage/engine/database.h"
#include "storage/index/index_maintenance.h"
#include "storage/table/backend_cache.h"

namespace corvane {
namespace {

// Of more tables than this, some are closed once the locks are gone.
constexpr size_t kFewTables = 64;

}  // namespace

Path parent_path(const Path& child, const ForeignKey& key) {
  return child.parent_path() / concat(sanitized_name(unquoted(key.table)), kTableExtension);
}

Status TableLocks::add(const TablePtr& table, DurabilityLevel durability) {
  WriteScope scope = TRY(WriteScope::begin(table, durability));
  KeyedTable before = TRY(KeyedTable::of(scope));
  held_.push_back({std::move(scope), std::move(before)});
  return {};
}

TableLocks::Held& TableLocks::held(const TablePtr& table) {
  return *std::ranges::find(held_, table, [](const Held& held) -> const TablePtr& { return held.before.table(); });
}

bool TableLocks::holds(const TablePtr& table) const {
  return std::ranges::any_of(held_, [&](const Held& held) { return held.before.table() == table; });
}

Result<std::vector<TablePtr>> TableLocks::parents_of(std::span<const TablePtr> tables) {
  std::vector<TablePtr> parents;
  for (const TablePtr& table : tables) {
    for (const SchemaColumn& column : before(table).schema().columns) {
      if (!column.constraints.foreign_key) continue;
      TablePtr parent = open_table(parent_path(table->path(), *column.constraints.foreign_key));
      if (holds(parent) || TRY(parent->exists())) parents.push_back(std::move(parent));
    }
  }
  return parents;
}

Result<TableLocks> TableLocks::take(std::span<const TablePtr> tables, DurabilityLevel durability) {
  std::vector<TablePtr> all(tables.begin(), tables.end());
  // Only the locked table tells for certain whom it refers to. If that adds a lock, all are taken again, in order.
  while (true) {
    std::ranges::sort(all, {}, [](const TablePtr& table) -> const std::string& { return table->path().native(); });
    all.erase(std::unique(all.begin(), all.end()), all.end());
    TableLocks locks;
    locks.held_.reserve(all.size());
    for (const TablePtr& table : all) TRY(locks.add(table, durability));
    const std::vector<TablePtr> parents = TRY(locks.parents_of(tables));
    if (!std::ranges::all_of(parents, [&](const TablePtr& parent) { return locks.holds(parent); })) {
      all.insert(all.end(), parents.begin(), parents.end());
      continue;
    }
    for (const TablePtr& parent : parents) {
      WriteScope& scope = locks.scope(parent);
      if (scope.snapshot()->buffered_rows() > 0) TRY(save_buffered_rows(scope));
    }
    return locks;
  }
}

void TableLocks::show() {
  const TxnManager::Pause no_begin = TxnManager::instance().pause();
  for (const Held& held : held_) {
    if (!held.scope.snapshot()) continue;  // the table was dropped, for everybody
    const bool has_changed = held.scope.snapshot() != held.before.snapshot() || held.scope.has_dropped_view();
    if (has_changed) no_begin.hand_over(held.before, held.scope.unchanged_since(), held.committed);
  }
  // Whoever gets a parent's lock reads the children without theirs, so every table shows before any lock goes.
  const ForkDelay whole;  // a child has the tables in memory as they are now
  for (Held& held : held_) held.scope.announce();
  const Moment shown = present_moment();
  for (Held& held : held_) held.scope.reveal(held.scope.has_changed_rows() ? shown : held.scope.unchanged_since());
}

void TableLocks::reveal() {
  show();
  for (Held& held : held_) {
    if (!held.scope.snapshot()) continue;
    if (Result<KeyedTable> now = KeyedTable::of(held.scope)) held.before = std::move(*now);
    held.committed.reset();
  }
}

TableLocks::~TableLocks() {
  if (held_.empty()) return;
  show();
  const bool are_many = held_.size() > kFewTables;
  while (!held_.empty()) held_.pop_back();
  if (are_many) std::ignore = caught([] { return BackendCache::instance().trim(), Status(); });
}

}  // namespace corvane
