#include "storage/engine/pending_write.h"

#include "base/caught.h"
#include "storage/commit/apply_changes.h"
#include "storage/commit/rewrite.h"
#include "storage/engine/recovery.h"
#include "storage/fts/fts_index.h"
#include "storage/wal/wal.h"

namespace corvane {
namespace {

// A kill loses no more rows than these, nor do they take more memory.
constexpr uint64_t kMostBufferedRows = crossover(10'000), kMostBufferedBytes = crossover(500 << 20);

// The rows are stored by now, so a failure is not the write's.
void auto_flush(WriteScope& scope) {
  const AutoFlush limits = scope.table().auto_flush();
  const TableSnapshot& table = *scope.snapshot();
  if (table.in_memory()) return;
  const bool folds = (limits.rows && table.rows_outside_row_groups() >= limits.rows) ||
                     (limits.bytes && table.bytes_outside_row_groups() >= limits.bytes);
  Status flushed;
  if (folds) {
    flushed = fold_table(scope);
  } else if (table.buffered_rows() >= kMostBufferedRows || table.estimate_memory_bytes() >= kMostBufferedBytes) {
    flushed = save_buffered_rows(scope);
  }
  if (!flushed) scope.table().exchange_flush_failure(std::move(flushed).error());
}

}  // namespace

PendingWrite::PendingWrite(WriteScope& scope, RowChanges& changes)
    : scope_(scope), changes_(changes), written_{.rows = rows_of(changes)}, new_rows_(count_rows(changes.new_rows)) {}

bool PendingWrite::can_be_logged(uint64_t most_bytes) const {
  return !is_empty() && !scope_.table().in_memory() &&
         LogRecords::can_hold(*scope_.snapshot()->schema(), changes_, most_bytes);
}

Status PendingWrite::prepare(BufferedRows buffered_rows) {
  if (is_empty()) return {};
  TRY(replay_and_truncate_wal(scope_));
  if (changes_.schema->columns.size() > scope_.snapshot()->schema()->columns.size()) finish_fts_column_changes(scope_);
  RowIds& given = changes_.new_ids;
  if (new_rows_) written_.first_id = given.empty() ? TRY(scope_.reserve_row_ids(new_rows_)) : given.front();
  if (!given.empty() && given.back() - given.front() + 1 == given.size()) given.clear();  // as if just reserved
  if (buffered_rows == BufferedRows::Save && scope_.snapshot()->buffered_rows() > 0) {
    // They have lower ids than the rows of this write, and must not be in the log's way.
    TRY(prefixed(save_buffered_rows(scope_), "Failed to flush buffered row: "));
  }
  indexes_ = TRY(IndexMaintenance::begin(scope_, &changes_));
  return {};
}

Status PendingWrite::log_batch() {
  LogRecords records;
  TRY(records.add_batch(changes_, written_.first_id));
  is_logged_ = true;
  TRY(scope_.announce_change());
  if (changes_.schema->has_foreign_keys()) TRY(scope_.begin_guarded());
  return scope_.log().append(records, next_row_id(), syncs());
}

Status PendingWrite::log_transaction(uint64_t transaction, std::optional<uint64_t> token) {
  LogRecords records;
  // A mark also tells a replay that the table may hold later rows.
  const bool has_earlier_ids = new_rows_ && written_.first_id < scope_.snapshot()->next_row_id();
  if (token || has_earlier_ids) records.add_mark(RecordType::Marker, token.value_or(0));
  records.add_mark(RecordType::TxnBegin, transaction);
  TRY(records.add_rows(changes_, written_.first_id, transaction));
  if (!token) records.add_mark(RecordType::TxnCommit, transaction);
  is_logged_ = true;
  return scope_.log().append(records, next_row_id(), syncs());
}

Status PendingWrite::log_commit(uint64_t transaction) {
  LogRecords records;
  records.add_mark(RecordType::TxnCommit, transaction);
  return scope_.log().append(records, next_row_id(), syncs());
}

Status PendingWrite::apply(BufferedRows new_rows) {
  const Status applied = caught([&] {
    return new_rows == BufferedRows::Keep ? buffer_rows(scope_, changes_, written_.first_id)
                                          : apply_changes(scope_, changes_, written_.first_id, is_logged_);
  });
  is_applied_ = applied.has_value();
  return applied;
}

void PendingWrite::conclude() {
  was_guarded_ = scope_.is_guarded();
  std::ignore = caught([&] {
    if (is_logged_) scope_.log().note_applied(was_guarded_);
    return was_guarded_ ? scope_.end_guarded() : Status();
  });
}

void PendingWrite::follow() {
  if (!is_applied_ || scope_.is_guarded()) return;
  indexes_->finish(changes_, written_.first_id);
  if (new_rows_) auto_flush(scope_);
}

Status PendingWrite::undo() {
  if (is_logged_) TRY(scope_.log().empty(syncs()));
  if (indexes_ && !is_applied_ && !scope_.has_partial_write()) indexes_->cancel();
  return scope_.is_guarded() ? scope_.end_guarded() : Status();
}

}  // namespace corvane
