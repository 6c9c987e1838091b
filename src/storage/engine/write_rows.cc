#include "storage/engine/write_rows.h"

#include "base/caught.h"
#include "data/stream/wave_reader.h"
#include "storage/commit/apply_changes.h"
#include "storage/commit/rewrite.h"
#include "storage/engine/pending_write.h"
#include "storage/engine/recovery.h"
#include "storage/fts/fts_engine.h"
#include "storage/table_paths.h"

namespace corvane {
namespace {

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

// Deleted rows lie in the table's files for a while, and only vectors of the same dimension can lie beside theirs.
Status make_room_for_vectors(WriteScope& scope, const Batches& rows) {
  if (scope.snapshot()->row_count() > 0 || !has_other_dimension(*scope.snapshot(), rows)) return {};
  TRY(replay_and_truncate_wal(scope));
  return truncate_table(scope);
}

}  // namespace

Result<Written> write_rows(WriteScope& scope, RowChanges changes, ConstraintCheck check, WriteMode mode) {
  if (!changes.schema) changes.schema = scope.snapshot()->schema();
  TRY(check(scope, changes));
  TRY(make_room_for_vectors(scope, changes.new_rows));
  PendingWrite write(scope, changes);
  if (write.is_empty()) return Written();

  // A text index that is kept up has its log beside the table's files, where a buffered row would not be.
  const bool has_index = has_secondary_indexes(scope.table()) || scope.table().slot<FtsEngine>()->is_current();
  // Nor would others see its key. The caller may have looked at an earlier table of this name.
  const auto is_free = [](const SchemaColumn& column) { return column.constraints == ColumnConstraints(); };
  if (mode == WriteMode::Buffered && write.only_inserts() && !has_index &&
      std::ranges::all_of(scope.snapshot()->schema()->columns, is_free)) {
    TRY(write.prepare(BufferedRows::Keep));
    TRY(write.apply(BufferedRows::Keep));
    write.follow();
    return write.written();
  }
  TRY(write.prepare());
  const bool is_batch = mode == WriteMode::Logged && write.only_inserts() && write.written().rows > 1;
  Status status;
  if (is_batch && scope.durability() != DurabilityLevel::Fast && write.can_be_logged()) {
    status = caught([&] { return write.log_batch(); });
  }
  if (status) status = write.apply();
  if (!status) {
    TRY(prefixed(write.undo(), status.error().message, "; the rows may yet appear: "));
    return Failure(std::move(status).error());
  }
  write.conclude();
  write.follow();
  return write.written();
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
  TRY(make_room_for_vectors(scope, first));
  TRY(replay_and_truncate_wal(scope));
  if (scope.snapshot()->buffered_rows() > 0) TRY(save_buffered_rows(scope));
  IndexMaintenance upkeep = TRY(IndexMaintenance::begin(scope));
  const Result<Appended> appended = apply_stream(scope, FileSchemaPtr(rows.schema()), next);
  if (!appended) {
    if (appended.error().kind == ErrorKind::UnfitValue || appended.error().kind == ErrorKind::InvalidInput)
      upkeep.cancel();
    return Failure(appended.error());
  }
  upkeep.finish_append(appended->first_id, appended->end_id);
  return Written{appended->first_id, appended->rows};
}

}  // namespace corvane
