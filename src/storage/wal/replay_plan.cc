#include "storage/wal/replay_plan.h"

#include "storage/on_demand/snapshot/snapshot_builder.h"
#include "storage/wal/decision_file.h"

namespace corvane {
namespace {

using Records = std::vector<RowChangeRecord*>;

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
  if (token.value_or(0) != 0 && open.size() == 1 && TRY(is_decided(*token))) {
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
    if (outcomes.has_marker) base_ = 1;  // no row of this log has gone since, and later ones may have come before it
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

}  // namespace

Result<Replay> plan_replay(const TableSnapshot& table) {
  return ReplayPlanner(table).plan([&](uint64_t token) { return was_decided(table.path(), token); });
}

Result<Outstanding> outstanding_records(SnapshotPtr& table) {
  if (TRY(is_log_applied(table->path()))) return Outstanding::Nothing;
  const Replay replay = TRY(ReplayPlanner(*table).plan([](uint64_t) { return Result<bool>(true); }));
  if (replay.empty()) return Outstanding::Nothing;
  const bool is_guarded =
      replay.has_marker || !replay.updates.empty() || !replay.deletes.empty() || table->schema()->has_foreign_keys();
  if (is_guarded) return Outstanding::Guarded;
  SnapshotBuilder with_ids(*table);
  with_ids.note_id(replay.next_row_id - 1);
  table = with_ids.finish();
  return Outstanding::Batch;
}

}  // namespace corvane
