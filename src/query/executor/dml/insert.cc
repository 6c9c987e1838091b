#include "query/executor/dml/insert.h"

#include "query/executor/dml/new_rows.h"
#include "txn/table_locks.h"

namespace corvane {
namespace {

// From here on, rows are converted before the lock is taken; fewer aren't worth a second look at the table.
constexpr int64_t kRowsToConvertEarly = 1024;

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
    const Batches batches = TRY(collect(source, context));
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
  const SourcePtr query = TRY(open_source(*statement.query, "INSERT SELECT query must return a result set", execution));
  const WriteTarget target = TRY(write_target(statement.table, execution));
  const SourcePtr source = without_ids(*query);
  const Batches batches = TRY(collect(*source, execution.context));
  const auto convert = [&](const TableSnapshot& table) -> Result<TableChange> {
    const Names targets = TRY(target_columns(*table.schema(), statement.columns));
    if (const size_t given = source->schema()->num_fields(); given != targets.size() && !batches.empty()) {
      return invalid_input("INSERT SELECT returns ", given, " columns but target has ", targets.size(), " columns");
    }
    return rows_of_batches(table, targets, batches);
  };
  return QueryOutput::affected(TRY(insert(target, count_rows(batches), convert)).rows);
}

}  // namespace corvane
