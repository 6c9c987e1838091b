#include "storage/engine/recovery.h"

#include "storage/commit/apply_changes.h"
#include "storage/index/index_maintenance.h"
#include "storage/rows/column_batch.h"
#include "storage/wal/replay_plan.h"

namespace corvane {
namespace {

// The log has dates and timestamps as bare integers. A user's integer would be read: 20240315 is a day of 2024.
void restore_kinds(std::vector<Value>& cells, ColumnType type) {
  const arrow::Type::type id = info(type).arrow_id;
  if (id != arrow::Type::DATE32 && id != arrow::Type::TIMESTAMP) return;
  for (Value& cell : cells) {
    if (!cell.is_signed()) continue;
    cell = id == arrow::Type::DATE32 ? Value::date(cell.as_int64()) : Value::timestamp(cell.as_int64());
  }
}

// Logged rows as a batch. Companions are derived anew, and a cell that a row lacks is NULL.
class BatchOfRows {
 public:
  explicit BatchOfRows(const FileSchema& schema) : schema_(schema) {}

  // Null for a column that is not to be written.
  std::vector<Value>* column(const std::string& name) {
    if (name == kIdColumn || is_companion(schema_, name)) return nullptr;
    return &columns_[name];
  }

  void add(LoggedRow& row) {
    ++rows_;
    for (auto& [name, value] : row) {
      std::vector<Value>* cells = column(name);
      if (!cells) continue;
      cells->resize(rows_);
      cells->back() = std::move(value);
    }
  }

  ColumnBatch finish() {
    ColumnBatch batch{rows_};
    for (auto& [name, cells] : columns_) {
      cells.resize(rows_);
      if (const auto position = schema_.column_index(name)) restore_kinds(cells, schema_.columns[*position].type);
      batch.columns.push_back({name, std::move(cells)});
    }
    return batch;
  }

 private:
  const FileSchema& schema_;
  std::map<std::string, std::vector<Value>> columns_;
  int64_t rows_ = 0;
};

// Takes the first rows of `replay` that have consecutive ids.
Result<RowChanges> take_new_rows(const TableSnapshot& table, Replay& replay) {
  if (replay.inserts.empty()) return RowChanges{table.schema()};
  BatchOfRows rows(*table.schema());
  for (const SchemaColumn& column : table.schema()->columns) rows.column(column.name);
  for (RowId id = replay.inserts.begin()->first; auto node = replay.inserts.extract(id); ++id) rows.add(node.mapped());
  return coerce(table, rows.finish(), {.add_columns = true});
}

// One set of changes for each set of columns.
Result<std::vector<CellChanges>> replayed_cells(const TableSnapshot& table, Replay& replay) {
  std::map<std::set<std::string>, RowIds> groups;
  for (auto& [id, row] : replay.updates) {
    std::erase_if(row, [&](const auto& cell) { return !table.schema()->column_index(cell.first); });
    std::set<std::string> names;
    for (const auto& [name, value] : row) names.insert(name);
    if (!names.empty()) groups[std::move(names)].push_back(id);
  }
  std::vector<CellChanges> changed;
  for (auto& [names, ids] : groups) {
    BatchOfRows rows(*table.schema());
    for (const RowId id : ids) rows.add(replay.updates[id]);
    changed.push_back(TRY(coerce_changes(table, std::move(ids), rows.finish())));
  }
  return changed;
}

// A log of ours has one write outstanding at most, which is thus one commit again.
Status apply(WriteScope& scope, Replay replay) {
  IndexMaintenance upkeep = TRY(IndexMaintenance::begin(scope));
  do {
    const SnapshotPtr table = scope.snapshot();
    const RowId first_id = replay.inserts.empty() ? 0 : replay.inserts.begin()->first;
    RowChanges changes = TRY(take_new_rows(*table, replay));
    if (replay.inserts.empty()) {
      changes.changed = TRY(replayed_cells(*table, replay));
      changes.deleted.assign(replay.deletes.begin(), replay.deletes.end());
    }
    TRY(apply_changes(scope, changes, first_id, true));
  } while (!replay.inserts.empty());
  upkeep.finish();
  return {};
}

Status replay(WriteScope& scope) {
  WalWriter& log = scope.log();
  Replay replay = TRY(plan_replay(*scope.snapshot()));
  const RowId next_row_id = TRY(scope.reserve_row_ids(0));
  if (replay.next_row_id > next_row_id) TRY(scope.reserve_row_ids(replay.next_row_id - next_row_id));
  if (replay.empty()) return {};

  // Whoever logged this may have been promised more than this writer asks for, so every step is synced.
  TRY(scope.begin_guarded());
  TRY(log.cut(replay.log_end));
  if (replay.decided_transaction) {
    LogRecords commit;
    commit.add_mark(RecordType::TxnCommit, *replay.decided_transaction);
    TRY(log.append(commit, next_row_id, false));
  }
  TRY(log.sync());
  TRY(apply(scope, std::move(replay)));
  if (scope.snapshot()->has_file()) TRY(sync_table(*scope.snapshot()));
  return log.empty(true);
}

}  // namespace

Status replay_and_truncate_wal(WriteScope& scope) {
  if (scope.table().in_memory()) return {};
  WalWriter& log = scope.log();
  const bool sync = scope.durability() == DurabilityLevel::Max;
  if (!TRY(log.is_applied())) {
    TRY(prefixed(replay(scope), "Failed to replay ", scope.table().log_path(), ": "));
  }
  if (scope.is_guarded()) TRY(scope.end_guarded());
  if (TRY(log.size()) > 0 || scope.durability() == DurabilityLevel::Fast) return log.empty(sync);
  LogRecords none;
  return log.append(none, scope.snapshot()->next_row_id(), sync);
}

}  // namespace corvane
