#include "storage/table/recovery.h"

#include <map>
#include <set>

#include "storage/commit/apply_changes.h"
#include "storage/index/index_maintenance.h"
#include "storage/rows/column_batch.h"
#include "storage/table_paths.h"
#include "storage/wal/decision_file.h"
#include "storage/wal/wal.h"

namespace corvane {
namespace {

using Records = std::vector<RowChangeRecord*>;

// What the log has and the table lacks. A row stands in one of the three at most.
struct Replay {
  std::map<RowId, LoggedRow> inserts;
  std::map<RowId, LoggedRow> updates;  // of two cells of a column, the later holds
  std::set<RowId> deletes;
  RowId next_row_id = 0;                        // above every id that the log names as inserted
  uint64_t log_end = 0;                         // of the last whole record
  bool has_marker = false;                      // it is a part of a COMMIT over several tables
  std::optional<uint64_t> decided_transaction;  // one that lacks its TxnCommit

  bool empty() const { return inserts.empty() && updates.empty() && deletes.empty(); }
};

struct Outcomes {
  Records committed;  // in log order
  Records dead;       // of transactions that were aborted or never finished
  bool has_marker = false;
  std::optional<uint64_t> decided_transaction;
};

// Whether the COMMIT over several tables with this token was decided.
using IsDecided = FunctionRef<Result<bool>(uint64_t token)>;

// Transaction ids begin at 1 in every process: a commit confirms only what stands behind its own begin.
Result<Outcomes> resolve_transactions(LogContent& log, IsDecided is_decided) {
  Outcomes outcomes;
  std::optional<uint64_t> token;
  std::map<uint64_t, Records> open;
  const auto close = [&](uint64_t transaction, Records& outcome) {
    if (auto node = open.extract(transaction))
      outcome.insert(outcome.end(), node.mapped().begin(), node.mapped().end());
  };
  for (RowChangeRecord& record : log.records) {
    if (record.type == RecordType::TxnCommit) {
      close(record.transaction, outcomes.committed);
    } else if (record.type == RecordType::TxnBegin || record.type == RecordType::TxnAbort) {
      close(record.transaction, outcomes.dead);
    } else if (record.transaction != 0 || record.type == RecordType::Update) {
      open[record.transaction].push_back(&record);
    } else if (record.type == RecordType::Marker) {
      token = record.row_id;
    } else {
      outcomes.committed.push_back(&record);
    }
  }
  outcomes.has_marker = token.has_value();
  if (token && open.size() == 1 && TRY(is_decided(*token))) {
    outcomes.decided_transaction = open.begin()->first;
    close(open.begin()->first, outcomes.committed);
  }
  while (!open.empty()) close(open.begin()->first, outcomes.dead);
  std::ranges::sort(outcomes.committed, {}, &RowChangeRecord::offset);
  return outcomes;
}

class ReplayPlanner {
 public:
  explicit ReplayPlanner(const TableSnapshot& table) : table_(table) {
    for (size_t index = 0; index < table.segment_count(); ++index) {
      if (table.segment(index).group()) base_ = std::max(base_, table.segment(index).max_id() + 1);
    }
  }

  Result<Replay> plan(IsDecided is_decided) && {
    LogContent log = TRY(read_log(table_.path(), [&](RowId first, uint32_t rows) { return were_stored(first, rows); }));
    if (log.checkpoint >= log.good_size) return Replay();
    const Outcomes outcomes = TRY(resolve_transactions(log, is_decided));
    replay_.log_end = log.good_size;
    replay_.has_marker = outcomes.has_marker;
    replay_.decided_transaction = outcomes.decided_transaction;
    for (RowChangeRecord* record : outcomes.dead) TRY(discard(*record));
    for (RowChangeRecord* record : outcomes.committed) TRY(apply(*record, record->offset < log.checkpoint));
    return std::move(replay_);
  }

 private:
  // A row below the highest id of the row groups may have been deleted and compacted away since.
  Result<bool> were_stored(RowId first, uint32_t rows) const {
    for (RowId id = std::max(first, base_); id - first < rows; ++id) {
      if (!TRY(table_.holds(id))) return false;
    }
    return true;
  }

  Result<bool> is_live(RowId id) const { return TRY(table_.locate(id)).has_value(); }

  Status discard(const RowChangeRecord& record) {
    if (record.type != RecordType::TxnInsert) return {};
    replay_.next_row_id = std::max(replay_.next_row_id, record.row_id + 1);
    const std::optional<RowPosition> position = TRY(table_.locate(record.row_id));
    if (position && table_.segment(position->segment).source() == Segment::Source::SideFile) {
      replay_.deletes.insert(record.row_id);
    }
    return {};
  }

  Status apply(RowChangeRecord& record, bool checkpointed) {
    if (record.type == RecordType::Update) return checkpointed ? Status() : update(record.row_id, record.rows[0]);
    if (record.type == RecordType::Delete || record.type == RecordType::TxnDelete) return erase(record.row_id);

    RowId id = record.row_id;
    for (LoggedRow& row : record.rows) {
      replay_.deletes.erase(id);
      if (!TRY(were_stored(id, 1))) replay_.inserts[id] = std::move(row);
      replay_.next_row_id = std::max(replay_.next_row_id, ++id);
    }
    return {};
  }

  Status update(RowId id, LoggedRow& cells) {
    const auto inserted = replay_.inserts.find(id);
    if (inserted == replay_.inserts.end() && (replay_.deletes.contains(id) || !TRY(is_live(id)))) return {};
    std::ranges::move(cells,
                      std::back_inserter(inserted == replay_.inserts.end() ? replay_.updates[id] : inserted->second));
    return {};
  }

  Status erase(RowId id) {
    replay_.inserts.erase(id);
    replay_.updates.erase(id);
    if (TRY(is_live(id))) replay_.deletes.insert(id);
    return {};
  }

  const TableSnapshot& table_;
  RowId base_ = 1;  // above the ids of all row groups
  Replay replay_;
};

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
    TRY(apply_changes(scope, changes, first_id));
  } while (!replay.inserts.empty());
  upkeep.finish();
  return {};
}

Status replay(WriteScope& scope) {
  WalWriter& log = scope.log();
  const Path& path = scope.table().path();
  Replay replay = TRY(ReplayPlanner(*scope.snapshot()).plan([&](uint64_t token) { return was_decided(path, token); }));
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

bool has_foreign_keys(const FileSchema& schema) {
  return std::ranges::any_of(schema.columns,
                             [](const SchemaColumn& column) { return column.constraints.foreign_key.has_value(); });
}

Result<Outstanding> outstanding_records(const TableSnapshot& table) {
  if (TRY(is_log_applied(table.path()))) return Outstanding::Nothing;
  const Replay replay = TRY(ReplayPlanner(table).plan([](uint64_t) { return Result<bool>(true); }));
  if (replay.empty()) return Outstanding::Nothing;
  const bool is_guarded =
      replay.has_marker || !replay.updates.empty() || !replay.deletes.empty() || has_foreign_keys(*table.schema());
  return is_guarded ? Outstanding::Guarded : Outstanding::Batch;
}

Status replay_and_truncate_wal(WriteScope& scope) {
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
