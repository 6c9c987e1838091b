#include "query/executor/dml/insert.h"

#include <numeric>

#include "data/stream/wave_reader.h"
#include "query/executor/dml/new_rows.h"
#include "query/executor/plan/relation.h"
#include "storage/commit/apply_changes.h"
#include "txn/table_locks.h"

namespace corvane {
namespace {

// From here on, rows are converted before the lock is taken; fewer aren't worth a second look at the table.
constexpr int64_t kRowsToConvertEarly = crossover(1024);

bool has_same_columns(const TableSnapshot& a, const TableSnapshot& b) {
  return *a.schema() == *b.schema() && a.arrow_schema()->Equals(*b.arrow_schema());
}

// Writes the `rows` new rows that `convert` makes for a state of the table.
Result<Written> insert(const WriteTarget& target, int64_t rows,
                       FunctionRef<Result<TableChange>(const TableSnapshot&)> convert) {
  SnapshotPtr expected;
  TableChange early;
  if (rows >= kRowsToConvertEarly && !target.transaction) {
    expected = TRY(target.table->snapshot());
    early = TRY(convert(*expected));
  }
  return change_table(target, [&](const KeyedTable& table) -> Result<TableChange> {
    if (!expected || !has_same_columns(*expected, *table.snapshot())) return convert(*table.snapshot());
    if (early.changes.schema == expected->schema()) early.changes.schema = table.snapshot()->schema();
    return std::move(early);
  });
}

}  // namespace

Result<Written> insert_rows(const WriteTarget& target, const ColumnBatch& batch, const InsertOptions& options) {
  return insert(target, batch.row_count, [&](const TableSnapshot& table) -> Result<TableChange> {
    TableChange change{.changes = TRY(coerce(table, batch, options.coerce))};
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
    return insert(target, count_rows(batches),
                  [&](const TableSnapshot& table) { return rows_of_batches(table, names, batches, options); });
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
  const auto convert = [&](const TableSnapshot& table) {
    return rows_of_values(table, statement.columns, statement.values);
  };
  const WriteTarget target = TRY(write_target(statement.table, execution));
  return QueryOutput::affected(TRY(insert(target, std::ssize(statement.values), convert)).rows);
}

Result<QueryOutput> run(const statement::InsertSelect& statement, Execution& execution) {
  // A list that names `_id` says which column of the query that is. The new rows get numbers of their own all the same.
  const bool with_ids = statement.columns && std::ranges::count(*statement.columns, kIdColumn) > 0;
  SourcePtr query = TRY(open_source_for(
      statement.table, *statement.query, "INSERT SELECT query must return a result set",
      [&](const FileSchema& schema, const Names&) { return target_columns(schema, statement.columns); }, execution,
      with_ids));
  const WriteTarget target = TRY(write_target(statement.table, execution));
  SourcePtr wanted = with_ids ? std::move(query) : without_ids(*query);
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
  const auto convert = [&](const TableSnapshot& table) -> Result<TableChange> {
    return rows_of_batches(table, batches.empty() ? Names() : TRY(targets_in(table)), batches);
  };
  return QueryOutput::affected(TRY(insert(target, count_rows(batches), convert)).rows);
}

}  // namespace corvane
