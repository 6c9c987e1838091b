// COMMIT, in this order: the locks; conflicts; constraints against the present state; log; apply; checkpoint.
// The first to commit a change to a row wins. New rows never conflict.
#include "storage/on_demand/mmap_scan/scan.h"
#include "storage/table_paths.h"
#include "txn/table_locks.h"

namespace corvane {
namespace {

enum class CommitOutcome : uint8_t { NotCommitted, Unknown };

Failure commit_error(uint64_t transaction, CommitOutcome outcome, const Error& cause) {
  const bool unknown = outcome == CommitOutcome::Unknown;
  return fail(cause.kind, "commit_outcome=", unknown ? "unknown" : "not_committed", " txn_id=", transaction, ": ",
              cause.message, "; ",
              unknown ? "do not replay DML; reopen and reconcile the transaction outcome"
                      : "retry requires a new transaction and resolving the cause");
}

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

// Fails unless the rows `ids` still live, with the cells that they had in `base`, or with those of the `only` column that
// matters.
Status check_unchanged(const TableSnapshot& base, const TableSnapshot& present, const RowIds& ids, ColumnRename rename,
                       const std::string* only = nullptr) {
  if (ids.empty()) return {};
  if (TRY(locate(present, ids)).size() < ids.size()) {
    for (const RowId id : ids) {
      if (!TRY(present.locate(id))) return conflict_error(id, base.path(), 0);
    }
  }
  for (size_t column = 0; column < base.schema()->columns.size(); ++column) {
    const std::string& name = base.schema()->columns[column].name;
    if (only && name != *only) continue;
    const std::optional<size_t> now = present.schema()->column_index(rename(name));
    if (!now) continue;
    const ArrayPtr was = TRY(stored_cells(base, ids, {column}))[0];
    const ArrayPtr is = TRY(stored_cells(present, ids, {*now}))[0];
    if (const std::optional<int64_t> row = TRY(first_difference(was, is))) {
      return conflict_error(ids[*row], base.path(), 0);
    }
  }
  return {};
}

// The same for all rows, of which there must be no others.
Status check_all_unchanged(const SnapshotPtr& base, const TableSnapshot& present, ColumnRename rename,
                           const std::string* only = nullptr) {
  const auto check = [&](const BatchPtr& rows) -> Result<Flow> {
    const std::span<const RowId> ids = values_of<RowId>(*rows->column(0));
    TRY(check_unchanged(*base, present, RowIds(ids.begin(), ids.end()), rename, only));
    return Flow::Continue;
  };
  return for_each_batch(*TRY(scan(base, {.columns = {0}})), QueryContext(), check);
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
  if (holds_reads_ && table.is_read && !has_same_rows(base, present)) {
    if (base.row_count() != present.row_count()) return read_conflict(base.path());
    return check_all_unchanged(table.changes.base().snapshot(), present, rename);
  }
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
    arrow::ArrayVector first_column;
    for (const BatchPtr& rows : changes.new_rows) {
      const arrow::ArrayVector cells = columns_of(*rows, *now);
      keys.add(cells, RowId{0}, KeyList::Nulls::Skip);
      first_column.push_back(cells[0]);
    }
    const KeyIndexPtr known = TRY(base.index_for(*before, first_column));
    const KeyIndexPtr stored = TRY(present.index_for(*now, first_column));
    for (size_t position = 0; position < keys.size(); ++position) {
      // Further rows of a key that was there at the start are no conflict, since they would be at the next try too.
      if (!stored->find(keys.key(position)) || known->find(keys.key(position))) continue;
      return fail(ErrorKind::WouldBlock, "Write-write conflict: a new key in column '", names[0], "' of table '",
                  table_name_of_path(base.table()->path()), "' was also inserted by another");
    }
  }
  return {};
}

// The numbers were above all others when they were reserved, so whoever has one now was given it too.
Status Transaction::check_numbers(const Table& table, const RowChanges& net, const KeyedTable& present) {
  for (const auto& [name, first, last] : table.numbers) {
    const std::optional<size_t> column = present.schema().column_index(name);
    const SchemaColumn* const definition = column ? &present.schema().columns[*column] : nullptr;
    // Another column of this name may have taken the place of the one that was numbered.
    if (!definition || !definition->constraints.autoincrement) continue;
    if (info(definition->type).arrow_id != arrow::Type::INT64) continue;  // in an older file
    if (TRY(present.greatest(*column, {})).value_or(0) < first) continue;
    Vector<int64_t> given;
    for (const BatchPtr& rows : net.new_rows) {
      for (const std::optional<int64_t> number : static_cast<const arrow::Int64Array&>(*rows->column(*column))) {
        if (number && *number >= first && *number <= last) given.push_back(*number);
      }
    }
    const ArrayPtr numbers = make_array(arrow::int64(), std::move(given));
    const KeyIndexPtr stored = TRY(present.index_for({*column}, {numbers}));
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

std::expected<void, CommitFailure> Transaction::write(DurabilityLevel durability, CommitCheck check,
                                                      FunctionRef<void(TableLocks&, std::span<const TablePtr>)> then) {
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
    std::vector<TablePtr> to_lock = tables;
    const std::vector<KeyedTable> held = holds_reads_ && !tables.empty() ? tables_read() : std::vector<KeyedTable>();
    for (const KeyedTable& read : held) to_lock.push_back(read.table());
    if (loss_) to_lock.push_back(loss_->table);
    locks.emplace(TRY(TableLocks::take(to_lock, durability)));
    if (loss_) TRY(check_copied(*loss_->table, loss_->column ? &*loss_->column : nullptr));
    for (const KeyedTable& read : held) {
      const TableSnapshot& present = *locks->before(read.table()).snapshot();
      if (!has_same_rows(present, *read.snapshot())) return read_conflict(read.table()->path());
    }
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
  then(*locks, tables);
  return {};
}

void Transaction::reveal(TableLocks& locks, std::span<const TablePtr> tables) {
  std::vector<TablePtr> as_copied;
  std::ranges::copy_if(tables, std::back_inserter(as_copied), [&](const TablePtr& table) {
    const auto copied = copied_.find(table->path());
    return copied != copied_.end() && copied->second.state.since == locks.scope(table).unchanged_since();
  });
  locks.reveal();
  for (const TablePtr& table : as_copied) {
    if (const Result<TableState> now = table->state()) copied_[table->path()].state = *now;
  }
}

void Transaction::go_on_from(TableLocks& locks, std::span<const TablePtr> tables) {
  reveal(locks, tables);
  has_begun_commit_ = true;
  for (Step& step : steps_) step = {.table = nullptr, .count = step.count, .lost = {}, .is_stored = true};
  for (const TablePtr& table : tables) {
    Result<Table> stored = Table::now(table);
    const bool is_known = stored && !locks.scope(table).has_dropped_view();
    const std::lock_guard lock(tables_mutex_);
    const auto kept = tables_.find(table->path());
    if (is_known) {
      stored->is_read = kept->second.is_read;
      kept->second = *std::move(stored);
    } else {
      tables_.erase(kept);
    }
  }
  if (holds_reads_) return;
  const std::lock_guard lock(tables_mutex_);
  tables_.clear();
}

// Fails if others have written to the table what was not there when it was copied: any row, or any value of `column`.
Status Transaction::check_copied(TableBackend& table, const std::string* column) {
  const auto copied = copied_.find(table.path());
  const Result<TableState> present = table.state();
  if (copied == copied_.end() || !copied->second.state.snapshot || !present) return {};
  const auto& [known, since, seen] = copied->second.state;
  if (present->since == since) return {};
  const auto is_known = [&](const SchemaColumn& goes) {
    return (column && goes.name != *column) || known->schema()->column_index(goes.name);
  };
  const bool are_known = std::ranges::all_of(present->snapshot->schema()->columns, is_known);
  if (!are_known || known->row_count() != present->snapshot->row_count()) return read_conflict(table.path());
  TRY(check_all_unchanged(known, *present->snapshot, {}, column));
  if (!column) copied->second.state = *present;  // the next look is short
  return {};
}

Status Transaction::check_loss(TableBackend& table, const std::string* column) {
  if (std::exchange(loss_, std::nullopt)) {  // `store_copies` has checked it under the same locks
    created_.clear();
    return {};
  }
  const auto copied = copied_.find(table.path());
  if (copied == copied_.end() || created_.contains(table.path())) return {};
  if (column && !copied->second.wholly && !columns_used_.contains(*column)) return {};
  const Result<TableState> present = table.state();  // a table that can't be read may be dropped too
  if (present && column && !present->snapshot->schema()->column_index(*column)) return {};
  TRY(check_copied(table, column));
  if (present && present->snapshot->row_count() == 0) return {};
  const Table* const kept = find(table.path());
  const auto may_be_copy = [&](const Step& step) {
    const bool goes_too = !column && step.table == kept;
    return step.lost || (step.table && !goes_too && (!columns_used_.empty() || step.table->changes.has_new_values()));
  };
  if (std::ranges::any_of(steps_, may_be_copy)) {
    loss_ = {table.shared_from_this(), column ? std::optional(*column) : std::nullopt};
    return fail(ErrorKind::WouldBlock, "Changes of the transaction must be stored first");
  }
  created_.clear();
  return {};
}

Status Transaction::store_copies(DurabilityLevel durability, CommitCheck check, FunctionRef<void()> lose) {
  const Loss loss = *loss_;
  const auto written = write(durability, check, [&](TableLocks& locks, std::span<const TablePtr> tables) {
    go_on_from(locks, tables);
    lose();
    if (loss.column) reveal(locks, std::span(&loss.table, 1));  // a table may be gone
  });
  loss_.reset();
  if (written) return {};
  const auto& [cause, may_have_happened] = written.error();
  if (!may_have_happened) return Failure(cause);
  has_begun_commit_ = true;
  end();
  return commit_error(id_, CommitOutcome::Unknown, cause);
}

Result<uint64_t> Transaction::commit(DurabilityLevel durability, CommitCheck check) {
  // Only another COMMIT, here or in the process before a fork, can have applied one that has ended.
  const auto too_late = [&] {
    const bool may_have_happened = has_begun_commit_ || process_ != process_number();
    return commit_error(id_, may_have_happened ? CommitOutcome::Unknown : CommitOutcome::NotCommitted,
                        not_open().error());
  };
  if (has_ended()) return too_late();
  const Turn turn(*this);
  if (ended_) return too_late();
  const bool has_stored = std::exchange(has_begun_commit_, true);
  uint64_t count = 0;
  for (const Step& step : steps_) count += step.count;
  const std::expected<void, CommitFailure> written = write(durability, check, [](auto&&...) {});
  end();
  if (written) return count;
  const auto& [cause, may_have_happened] = written.error();
  const bool is_unknown = may_have_happened || has_stored;
  return commit_error(id_, is_unknown ? CommitOutcome::Unknown : CommitOutcome::NotCommitted, cause);
}

}  // namespace corvane
