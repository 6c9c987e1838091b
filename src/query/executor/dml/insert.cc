#include "query/executor/dml/insert.h"

#include <numeric>

#include "data/stream/wave_reader.h"
#include "query/executor/dml/new_rows.h"
#include "query/executor/plan/relation.h"
#include "storage/commit/apply_changes.h"
#include "txn/table_locks.h"

namespace corvane {

Result<Written> insert_rows(const WriteTarget& target, const ColumnBatch& batch, const InsertOptions& options) {
  return change_table(target, [&](const KeyedTable& table) -> Result<TableChange> {
    TableChange change{.changes = TRY(coerce(*table.snapshot(), batch, options.coerce))};
    change.facts.names_column = [&batch](std::string_view name) {
      return std::ranges::count(batch.columns, name, &InputColumn::name) > 0;
    };
    change.mode = options.mode;
    return change;
  });
}

Result<Written> insert_stream(const WriteTarget& target, BatchSource& source, const QueryContext& context,
                              const CoerceOptions& options) {
  const Names names = source.schema()->field_names();
  if (target.transaction) {
    KeptRows kept(context);
    const Batches batches = TRY(collect(source, context, kept));
    return change_table(
        target, [&](const KeyedTable& table) { return rows_of_batches(*table.snapshot(), names, batches, options); });
  }
  TableLocks locks = TRY(TableLocks::take(target.table, target.durability));
  ConstraintSet constraints({[&names](std::string_view name) { return std::ranges::count(names, name) > 0; }});
  const KeyedTable& table = locks.before(target.table);
  return write_stream(
      locks.scope(target.table), source, context, options,
      [&](WriteScope&, RowChanges& rows) { return constraints.check_part(table, rows); },
      [&] { return constraints.check_parts(table); });
}

Result<QueryOutput> run(const statement::Insert& statement, Execution& execution) {
  const auto convert = [&](const KeyedTable& table) {
    return rows_of_values(*table.snapshot(), statement.columns, statement.values);
  };
  return QueryOutput::affected(TRY(change_table(TRY(write_target(statement.table, execution)), convert)).rows);
}

Result<QueryOutput> run(const statement::InsertSelect& statement, Execution& execution) {
  // A list that names `_id` says which column of the query that is. The new rows get numbers of their own all the same.
  const bool with_ids = statement.columns && std::ranges::count(*statement.columns, kIdColumn) > 0;
  SourcePtr query = TRY(open_source_for(
      statement.table, *statement.query, "INSERT SELECT query must return a result set",
      [&](const FileSchema& schema, const Names&) { return target_columns(schema, statement.columns); }, execution,
      with_ids));
  const WriteTarget target = TRY(write_target(statement.table, execution));
  SourcePtr wanted = with_ids ? std::move(query) : TRY(without_ids(std::move(query)));
  auto source = std::make_unique<WaveReader>(std::move(wanted), execution.context);
  const SchemaPtr schema = source->schema();
  const auto targets_in = [&](const TableSnapshot& table) -> Result<Names> {
    Names targets = TRY(target_columns(*table.schema(), statement.columns));
    const size_t given = schema->num_fields();
    if (given == targets.size()) return targets;
    return invalid_input("INSERT SELECT returns ", given, " columns but target has ", targets.size(), " columns");
  };

  KeptRows kept(execution.context, stream_part_bytes());
  Batches batches;
  uint64_t bytes = 0;
  while (std::optional<Batches> wave = TRY(source->next_wave())) {
    for (BatchPtr& batch : *wave) {
      if (target.transaction) TRY(kept.add(*batch));
      bytes += byte_size(*batch);
      batches.push_back(std::move(batch));
    }
    if (target.transaction || bytes < stream_part_bytes()) continue;
    // Many rows are stored in parts. Few are not, since the table is locked while the rest of them comes.
    const SchemaPtr named = TRY(schema->WithNames(TRY(targets_in(*TRY(target.table->snapshot())))));
    std::vector<int> positions(schema->num_fields());
    std::iota(positions.begin(), positions.end(), 0);
    SourcePtr all = chain(source_of(schema, std::move(batches)), std::move(source));
    return QueryOutput::affected(
        TRY(insert_stream(target, *pick(std::move(all), positions, named), execution.context)).rows);
  }
  const auto convert = [&](const KeyedTable& table) -> Result<TableChange> {
    const TableSnapshot& rows = *table.snapshot();
    return rows_of_batches(rows, batches.empty() ? Names() : TRY(targets_in(rows)), batches);
  };
  return QueryOutput::affected(TRY(change_table(target, convert)).rows);
}

}  // namespace corvane
