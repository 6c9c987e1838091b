// COMMIT, in this order: the locks; conflicts; constraints against the present state; log; apply; checkpoint.
// The first to commit a change to a row wins. New rows never conflict.
#include "storage/engine/database.h"
#include "storage/on_demand/mmap_scan/scan.h"
#include "storage/table_paths.h"
#include "txn/table_locks.h"

namespace corvane {
namespace {

// `other` is 0 for a writer that was no transaction of this process.
Failure conflict_error(RowId id, const Path& table, uint64_t other) {
  return fail(ErrorKind::WouldBlock, "Write-write conflict: row ", id, " in table '", table_name_of_path(table),
              "' was also written by txn ", other);
}

// The stored rows that are changed or deleted, sorted.
RowIds written_ids(const RowChanges& changes) {
  RowIds ids = changes.deleted;
  for (const CellChanges& changed : changes.changed) ids.insert(ids.end(), changed.ids.begin(), changed.ids.end());
  if (!std::ranges::is_sorted(ids)) std::ranges::sort(ids);
  ids.erase(std::unique(ids.begin(), ids.end()), ids.end());
  return ids;
}

std::optional<KeyColumns> positions_in(const FileSchema& schema, const std::vector<std::string>& names,
                                       ColumnRename rename = {}) {
  KeyColumns key;
  for (const std::string& name : names) {
    const std::optional<size_t> column = schema.column_index(rename(name));
    if (!column) return std::nullopt;
    key.push_back(*column);
  }
  return key;
}

// Fails unless the rows `ids` still live, with the cells that they had in `base`.
Status check_unchanged(const TableSnapshot& base, const TableSnapshot& present, const RowIds& ids,
                       ColumnRename rename) {
  if (ids.empty()) return {};
  if (TRY(locate(present, ids)).size() < ids.size()) {
    for (const RowId id : ids) {
      if (!TRY(present.locate(id))) return conflict_error(id, base.path(), 0);
    }
  }
  for (size_t column = 0; column < base.schema()->columns.size(); ++column) {
    const std::optional<size_t> now = present.schema()->column_index(rename(base.schema()->columns[column].name));
    if (!now) continue;
    const ArrayPtr was = TRY(stored_cells(base, ids, {column}))[0];
    const ArrayPtr is = TRY(stored_cells(present, ids, {*now}))[0];
    if (const std::optional<int64_t> row = TRY(first_difference(was, is))) {
      return conflict_error(ids[*row], base.path(), 0);
    }
  }
  return {};
}

// Ids are reserved in the table's lock file. If somebody has removed it since, rows of others may have them.
Status check_new_ids(const RowIds& ids, const TableSnapshot& present) {
  if (ids.empty() || ids.front() >= present.next_row_id() || TRY(locate(present, ids)).empty()) return {};
  for (const RowId id : ids) {
    if (TRY(present.locate(id))) return conflict_error(id, present.path(), 0);
  }
  return {};
}

}  // namespace

Failure commit_error(uint64_t transaction, const CommitFailure& failure) {
  const auto& [cause, may_have_happened] = failure;
  return fail(cause.kind, "commit_outcome=", may_have_happened ? "unknown" : "not_committed", " txn_id=", transaction,
              ": ", cause.message, "; ",
              may_have_happened ? "do not replay DML; reopen and reconcile the transaction outcome"
                                : "retry requires a new transaction and resolving the cause");
}

Status Transaction::check_conflicts(const Table& table, const RowChanges& net, const TableSnapshot& present,
                                    ColumnRename rename) {
  const TableSnapshot& base = *table.changes.base().snapshot();
  if (&base == &present) return {};
  if (table.life != table.changes.base().table()->life()) return dropped(base.path());
  const RowIds ids = written_ids(net);
  std::unique_lock lock(tables_mutex_);
  const std::vector<CommittedRows> overwritten = table.overwritten;
  lock.unlock();
  for (const CommittedRows& other : overwritten) {
    const auto is_ours = [&](RowId id) { return std::ranges::binary_search(ids, id); };
    const auto shared = std::ranges::find_if(*other.ids, is_ours);
    if (shared != other.ids->end()) return conflict_error(*shared, base.path(), other.transaction);
  }
  if (holds_reads_ && table.is_read) TRY(check_read(*table.changes.base().table()));
  return check_unchanged(base, present, ids, rename);
}

// `changes` are conformed to `present`.
Status Transaction::check_new_keys(const Table& table, const KeyedTable& present, const RowChanges& changes,
                                   ColumnRename rename) {
  const KeyedTable& base = table.changes.base();
  if (base.snapshot() == present.snapshot()) return {};
  for (const std::vector<std::string>& names : table.new_keys) {
    const std::optional<KeyColumns> before = positions_in(base.schema(), names);
    const std::optional<KeyColumns> now = positions_in(present.schema(), names, rename);
    if (!before || !now) continue;
    KeyList keys;
    KeyPieces pieces;
    for (const BatchPtr& rows : changes.new_rows) {
      pieces.push_back(columns_of(*rows, *now));
      keys.add(pieces.back(), RowId{0}, KeyList::Nulls::Skip);
    }
    // The base has none of them in a column whose place one of another type has taken since.
    const auto has_type = [&](size_t was, size_t is) { return base.type_of(was)->Equals(present.type_of(is)); };
    const bool has_types = std::ranges::equal(*before, *now, has_type);
    const KeyIndexPtr known = has_types ? TRY(base.index_for(*before, pieces)) : nullptr;
    const KeyIndexPtr stored = TRY(present.index_for(*now, pieces));
    for (size_t position = 0; position < keys.size(); ++position) {
      // Further rows of a key that was there at the start are no conflict, since they would be at the next try too.
      const Key key = keys.key(position);
      if (!stored->find(key) || (known && known->find(key))) continue;
      return fail(ErrorKind::WouldBlock, "Write-write conflict: a new key in column '", names[0], "' of table '",
                  table_name_of_path(base.table()->path()), "' was also inserted by another");
    }
  }
  return {};
}

// The numbers were above all others when they were reserved, so whoever has one now was given it too.
Status Transaction::check_numbers(const Table& table, const RowChanges& net, const KeyedTable& present) {
  for (const auto& [name, ranges] : table.numbers) {
    const std::optional<size_t> column = present.schema().column_index(name);
    const SchemaColumn* const definition = column ? &present.schema().columns[*column] : nullptr;
    // Another column of this name may have taken the place of the one that was numbered.
    if (!definition || !definition->constraints.autoincrement) continue;
    if (info(definition->type).arrow_id != arrow::Type::INT64) continue;  // in an older file
    const int64_t greatest = TRY(present.greatest(*column, {})).value_or(0);
    if (greatest < ranges.front().first) continue;
    Vector<int64_t> given;
    for (const BatchPtr& rows : net.new_rows) {
      for (const std::optional<int64_t> number : static_cast<const arrow::Int64Array&>(*rows->column(*column))) {
        if (!number || *number > greatest) continue;
        const auto after = std::ranges::upper_bound(ranges, *number, {}, &Numbers::first);
        if (after != ranges.begin() && *number <= std::prev(after)->last) given.push_back(*number);
      }
    }
    if (given.empty()) continue;
    const ArrayPtr numbers = make_array(arrow::int64(), std::move(given));
    const KeyIndexPtr stored = TRY(present.index_for({*column}, {{numbers}}));
    KeyList keys;
    keys.add({numbers}, RowId{0}, KeyList::Nulls::Skip);
    for (size_t position = 0; position < keys.size(); ++position) {
      if (!stored->find(keys.key(position))) continue;
      return fail(ErrorKind::WouldBlock, "Write-write conflict: ", integer_of(keys.key(position)), " in column '", name,
                  "' of table '", table_name_of_path(present.table()->path()), "' was also given to another row");
    }
  }
  return {};
}

std::expected<TableLocks, CommitFailure> Transaction::write(DurabilityLevel durability, CommitCheck check) {
  std::vector<TablePtr> tables;
  std::vector<TableWrite> writes;
  std::optional<TableLocks> locks;
  const auto prepare = [&]() -> Status {
    for (const Step& step : steps_) {
      if (step.lost) return Failure(*step.lost);
      if (!step.table || std::ranges::count(tables, step.table->changes.base().table()) > 0) continue;
      RowChanges net = TRY(step.table->changes.net());
      tables.push_back(step.table->changes.base().table());
      writes.push_back({nullptr, std::move(net)});
    }
    std::vector<TablePtr> to_lock = tables, held;
    if (holds_reads_ && !tables.empty()) held = tables_read();
    if (losing_) held.push_back(losing_);
    to_lock.insert(to_lock.end(), held.begin(), held.end());
    locks.emplace(TRY(TableLocks::take(to_lock, durability)));
    for (const TablePtr& table : held) TRY(check_read(*table));
    for (size_t i = 0; i < tables.size(); ++i) {
      const Table& table = *find(tables[i]->path());
      auto& [scope, changes] = writes[i];
      scope = &locks->scope(tables[i]);
      TRY(check_conflicts(table, changes, *scope->snapshot(), {}));
      changes = TRY(conform(std::move(changes), *table.changes.base().snapshot(), *scope->snapshot()));
      TRY(check_new_ids(changes.new_ids, *scope->snapshot()));
      TRY(check_new_keys(table, locks->before(tables[i]), changes, {}));
      TRY(check_numbers(table, changes, locks->before(tables[i])));
      auto ids = std::make_shared<const RowIds>(written_ids(changes));
      if (!ids->empty()) locks->report(tables[i], {id_, std::move(ids)});
    }
    std::erase_if(writes, [](const TableWrite& write) { return rows_of(write.changes) == 0; });
    return {};
  };
  if (const Status prepared = prepare(); !prepared) return std::unexpected(CommitFailure{prepared.error(), false});
  if (!writes.empty()) {
    const auto written = write_together(writes, id_, check);
    if (!written) return std::unexpected(written.error());
  }
  return *std::move(locks);
}

Status Transaction::check_read(TableBackend& table) {
  const auto read = read_.find(table.path());
  const Result<TableState> present = table.state();
  return read == read_.end() || !present || present->since == read->second ? Status() : read_conflict(table.path());
}

Status Transaction::check_loss(TableBackend& table, bool wholly) {
  if (!read_.contains(table.path())) return {};
  const TableState present = TRY(table.state());  // what the transaction has read may be all that is left
  const auto created = created_.find(table.path());
  if (created != created_.end() && created->second == present.since) return {};
  TRY(check_read(table));
  const Table* const goes_too = wholly ? find(table.path()) : nullptr;
  const auto waits = [&](const Step& step) { return step.lost || (step.table && step.table != goes_too); };
  if (present.snapshot->row_count() > 0 && std::ranges::any_of(steps_, waits)) {
    losing_ = table.shared_from_this();
    return fail(ErrorKind::WouldBlock, "Changes of the transaction must be stored first");
  }
  created_.clear();
  return {};
}

void Transaction::reveal(TableLocks& locks) {
  std::vector<std::pair<TablePtr, Moment*>> as_known;
  for (auto* const known : {&read_, &created_}) {
    for (auto& [path, since] : *known) {
      TablePtr table = open_table(path);
      if (locks.holds(table) && locks.scope(table).unchanged_since() == since)
        as_known.emplace_back(std::move(table), &since);
    }
  }
  const Moment start = present_moment();
  locks.reveal();
  for (const auto& [table, since] : as_known) *since = locks.scope(table).unchanged_since();
  const std::lock_guard lock(tables_mutex_);
  for (auto& [path, kept] : tables_) {
    const TablePtr& table = kept.changes.base().table();
    // What was replaced just now is what the transaction keeps, or has changed alone.
    if (kept.seen >= start && locks.holds(table)) kept.own = locks.scope(table).unchanged_since();
  }
}

Result<TableLocks> Transaction::store(DurabilityLevel durability, CommitCheck check) {
  std::expected<TableLocks, CommitFailure> locks = write(durability, check);
  losing_ = nullptr;
  if (!locks && !locks.error().may_have_happened) return Failure(locks.error().error);
  has_begun_commit_ = true;
  if (!locks) {
    end();
    return commit_error(id_, locks.error());
  }
  reveal(*locks);
  stored_ = steps_.size();
  for (Step& step : steps_) {
    Table* const kept = std::exchange(step.table, nullptr);
    if (!kept || kept->changes.size() == 0) continue;
    const TablePtr table = kept->changes.base().table();
    Result<Table> now = Table::now(table);
    const bool is_own = now && now->since == kept->own;
    const bool shows_others = !now || locks->scope(table).has_dropped_view() || (!is_own && !holds_reads_);
    const std::lock_guard lock(tables_mutex_);
    if (shows_others) {  // or the transaction would overwrite unseen what they have written
      kept->changes = ChangeList(kept->changes.laid());
    } else {
      now->is_read = kept->is_read;
      if (is_own) now->from = kept->from;
      *kept = *std::move(now);
    }
  }
  return *std::move(locks);
}

Result<uint64_t> Transaction::commit(DurabilityLevel durability, CommitCheck check) {
  // Only another COMMIT, here or in the process before a fork, can have applied one that has ended.
  const auto too_late = [&] {
    const bool may_have_happened = has_begun_commit_ || process_ != process_number();
    return commit_error(id_, {not_open().error(), may_have_happened});
  };
  if (has_ended()) return too_late();
  const Turn turn(*this);
  if (ended_) return too_late();
  const bool has_stored = std::exchange(has_begun_commit_, true);
  uint64_t count = 0;
  for (const Step& step : steps_) count += step.count;
  std::expected<TableLocks, CommitFailure> written = write(durability, check);
  if (written) const TableLocks shown = *std::move(written);
  end();
  if (written) return count;
  const auto& [cause, may_have_happened] = written.error();
  return commit_error(id_, {explained(cause, {}), may_have_happened || has_stored});
}

}  // namespace corvane
