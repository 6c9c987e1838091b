#include "storage/engine/write_rows.h"

#include "base/parallel.h"
#include "data/stream/wave_reader.h"
#include "storage/fts/fts_engine.h"
#include "storage/index/index_maintenance.h"
#include "storage/table/apply_changes.h"
#include "storage/table/rewrite.h"
#include "storage/table_paths.h"
#include "storage/wal/wal.h"

namespace corvane {
namespace {

// The rows are stored by now, so a failure is not the write's.
void auto_flush(WriteScope& scope) {
  const AutoFlush limits = scope.table().auto_flush();
  const TableSnapshot& table = *scope.snapshot();
  const bool is_due = (limits.rows && table.rows_outside_row_groups() >= limits.rows) ||
                      (limits.bytes && table.bytes_outside_row_groups() >= limits.bytes);
  if (!is_due || table.in_memory()) return;
  if (Status folded = fold_table(scope); !folded) scope.table().exchange_flush_failure(std::move(folded).error());
}

// The steps of one table's write. `write_rows` takes them in turn, `write_together` each for all tables.
class Write {
 public:
  Write(WriteScope& scope, RowChanges& changes) : scope_(scope), changes_(changes) {}

  const Written& written() const { return written_; }
  bool is_empty() const { return written_.rows == 0; }
  bool is_logged() const { return logged_; }

  // Changes nothing that a reader could see.
  Status prepare() {
    new_rows_ = count_rows(changes_.new_rows);
    written_.rows = rows_of(changes_);
    if (is_empty()) return {};
    TRY(scope_.rest_log());
    if (new_rows_) written_.first_id = TRY(scope_.reserve_row_ids(new_rows_));
    return {};
  }

  bool only_inserts() const { return new_rows_ == written_.rows; }
  bool can_be_logged() const {
    return !is_empty() && !scope_.table().in_memory() && LogRecords::can_hold(*scope_.snapshot()->schema(), changes_);
  }

  // They have lower ids than the rows of this write, and must not be in the log's way.
  Status save_buffered_rows() {
    if (is_empty() || scope_.snapshot()->buffered_rows() == 0) return {};
    return prefixed(flush_table(scope_), "Failed to flush buffered row: ");
  }

  Status log_batch() {
    LogRecords records;
    TRY(records.add_batch(changes_, written_.first_id));
    return log(records, true);
  }

  Status log_rows(uint64_t transaction) {
    LogRecords records;
    records.add_mark(RecordType::TxnBegin, transaction);
    TRY(records.add_rows(changes_, written_.first_id, transaction));
    return log(records, false);
  }

  Status log_commit(uint64_t transaction) {
    LogRecords records;
    records.add_mark(RecordType::TxnCommit, transaction);
    return log(records, true);
  }

  // After a failure, so that no replay brings what was refused.
  Status cut_log() const { return logged_ ? empty_log(scope_.table().path(), syncs()) : Status(); }

  Status apply() {
    IndexMaintenance upkeep = TRY(IndexMaintenance::begin(scope_, &changes_));
    TRY(commit(scope_, changes_, written_.first_id));
    upkeep.finish(changes_, written_.first_id);
    if (new_rows_) auto_flush(scope_);
    return {};
  }

 private:
  bool syncs() const { return scope_.durability() == DurabilityLevel::Max; }

  Status log(const LogRecords& records, bool is_last) {
    logged_ = true;
    scope_.note_logged();
    const RowId next_row_id = new_rows_ ? written_.first_id : scope_.snapshot()->next_row_id();
    return append_to_log(scope_.table().path(), records.bytes(), next_row_id, is_last && syncs());
  }

  WriteScope& scope_;
  RowChanges& changes_;
  Written written_;
  uint64_t new_rows_ = 0;
  bool logged_ = false;
};

// Then a row may have its parent among those that come after it.
bool may_refer_to_itself(const TableSnapshot& table) {
  return std::ranges::any_of(table.schema()->columns, [&](const SchemaColumn& column) {
    const std::optional<ForeignKey>& key = column.constraints.foreign_key;
    return key && sanitized_name(unquoted(key->table)).ends_with(table_name_of_path(table.path()));
  });
}

// The rows of a source, converted.
class ConvertedRows {
 public:
  ConvertedRows(BatchSource& source, const QueryContext& context, Coercion coercion)
      : reader_(source, context), coercion_(std::move(coercion)) {}

  const FileSchemaPtr& schema() const { return coercion_.schema(); }

  // At least `bytes` of them, unless the source ends before.
  Result<Batches> next(uint64_t bytes) {
    Batches rows;
    for (uint64_t taken = 0; taken < bytes;) {
      const std::optional<Batches> wave = TRY(reader_.next_wave());
      if (!wave) break;
      for (const BatchPtr& batch : *wave) {
        rows.push_back(TRY(coercion_.convert(as_input(*batch))));
        taken += byte_size(*batch);
      }
    }
    return rows;
  }

 private:
  ColumnBatch as_input(const arrow::RecordBatch& batch) const {
    ColumnBatch input{batch.num_rows()};
    for (int index = 0; index < batch.num_columns(); ++index) {
      input.columns.push_back({reader_.schema()->field(index)->name(), batch.column(index)});
    }
    return input;
  }

  WaveReader reader_;
  Coercion coercion_;
};

// All steps up to the last commit record.
Status prepare_together(std::span<Write> writes, uint64_t transaction, bool is_fast) {
  for (Write& write : writes) TRY(write.prepare());
  for (Write& write : writes) TRY(write.save_buffered_rows());
  if (is_fast && std::ranges::count(writes, false, &Write::is_empty) <= 1) return {};
  for (Write& write : writes) {
    if (write.can_be_logged()) TRY(write.log_rows(transaction));
  }
  for (Write& write : writes) {
    if (write.is_logged()) TRY(write.log_commit(transaction));
  }
  return {};
}

}  // namespace

Result<Written> write_rows(WriteScope& scope, RowChanges changes, ConstraintCheck check, WriteMode mode) {
  if (!changes.schema) changes.schema = scope.snapshot()->schema();
  TRY(check(scope, changes));
  Write write(scope, changes);
  TRY(write.prepare());
  if (write.is_empty()) return Written();

  // A text index that is kept up has its log beside the table's files, where a buffered row would not be.
  const bool has_index = has_secondary_indexes(scope.table()) || scope.table().slot<FtsEngine>()->is_current();
  if (mode == WriteMode::Buffered && write.only_inserts() && !has_index) {
    IndexMaintenance upkeep = TRY(IndexMaintenance::begin(scope));
    TRY(buffer_rows(scope, changes, write.written().first_id));
    upkeep.finish(changes, write.written().first_id);
    auto_flush(scope);
    return write.written();
  }

  TRY(write.save_buffered_rows());
  const bool is_batch = mode == WriteMode::Logged && write.only_inserts() && write.written().rows > 1;
  Status status;
  if (is_batch && scope.durability() != DurabilityLevel::Fast && write.can_be_logged()) status = write.log_batch();
  if (status) status = write.apply();
  if (status) return write.written();
  (void)write.cut_log();
  return Failure(std::move(status).error());
}

Result<Written> write_stream(WriteScope& scope, BatchSource& source, const QueryContext& context,
                             const CoerceOptions& options, ConstraintCheck check, FunctionRef<Status()> check_parts) {
  ConvertedRows rows(source, context, Coercion(*scope.snapshot(), options));
  Batches first = TRY(rows.next(may_refer_to_itself(*scope.snapshot()) ? UINT64_MAX : stream_part_bytes()));
  Batches second = TRY(rows.next(1));
  if (second.empty()) return write_rows(scope, {rows.schema(), std::move(first)}, check, WriteMode::Unlogged);

  const auto next = [&]() -> Result<Batches> {
    RowChanges changes{rows.schema(), std::exchange(first.empty() ? second : first, {})};
    if (changes.new_rows.empty()) changes.new_rows = TRY(rows.next(stream_part_bytes()));
    TRY(changes.new_rows.empty() ? check_parts() : check(scope, changes));
    return std::move(changes.new_rows);
  };
  TRY(scope.rest_log());
  IndexMaintenance upkeep = TRY(IndexMaintenance::begin(scope));
  const Result<Appended> appended = commit_stream(scope, FileSchemaPtr(rows.schema()), next);
  if (!appended) {
    if (appended.error().kind == ErrorKind::UnfitValue || appended.error().kind == ErrorKind::InvalidInput)
      upkeep.cancel();
    return Failure(appended.error());
  }
  upkeep.finish_append(appended->first_id, appended->rows);
  return Written{appended->first_id, appended->rows};
}

std::expected<std::vector<Written>, CommitFailure> write_together(std::span<TableWrite> tables, uint64_t transaction,
                                                                  CommitCheck check) {
  if (Status judged = check(tables); !judged) return std::unexpected(CommitFailure{judged.error(), false});
  std::vector<Write> writes;
  for (TableWrite& table : tables) writes.emplace_back(*table.scope, table.changes);
  const auto undo = [&](Error error) {
    bool undone = true;
    for (const Write& write : writes) undone &= write.cut_log().has_value();
    return std::unexpected(CommitFailure{std::move(error), !undone});
  };
  const bool is_fast = tables.empty() || tables[0].scope->durability() == DurabilityLevel::Fast;
  if (Status ready = prepare_together(writes, transaction, is_fast); !ready) return undo(ready.error());

  // Once one table has changed, the others must follow: now, or by a replay of their logs.
  std::vector<Written> written;
  std::optional<Error> failure;
  bool has_begun = false;
  for (size_t index = 0; index < writes.size(); ++index) {
    Write& write = writes[index];
    written.push_back(write.written());
    if (write.is_empty()) continue;
    if (Status applied = write.apply(); !applied) {
      if (!has_begun) return undo(applied.error());
      if (!failure) failure = applied.error();
    } else if (write.is_logged()) {
      // Without it a replay only does the same again.
      (void)record_wal_checkpoint(tables[index].scope->table().path());
    }
    has_begun = true;
  }
  if (failure) return std::unexpected(CommitFailure{std::move(*failure), true});
  return written;
}

}  // namespace corvane
