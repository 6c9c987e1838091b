// INSERT OVERWRITE, of one table or of several: the old rows go in the same write in which the new ones come.
#include "data/array_value.h"
#include "query/executor/bind/cte.h"
#include "query/executor/context/table_names.h"
#include "query/executor/dml/create_table_as.h"
#include "query/executor/dml/find_rows.h"
#include "query/executor/dml/insert.h"
#include "query/executor/dml/new_rows.h"
#include "storage/engine/database.h"
#include "txn/table_locks.h"

namespace corvane {
namespace {

using Partition = std::vector<std::pair<std::string, Value>>;
using Inserts = std::span<const statement::InsertOverwrite* const>;

// The result of the query, with the constants of the partition behind its columns.
struct Replacement {
  const statement::InsertOverwrite* statement;
  SchemaPtr schema;
  Batches rows;
  std::unique_ptr<KeptRows> kept;
};

Result<Replacement> run_source(const statement::InsertOverwrite& statement, Execution& execution) {
  SourcePtr query = TRY(open_source_for(
      statement.table, *statement.query, "INSERT OVERWRITE query must return rows",
      [](const FileSchema& schema, const Names& given) { return target_columns(schema, given); }, execution));
  const SourcePtr source = TRY(without_ids(std::move(query)));
  auto kept = std::make_unique<KeptRows>(execution.context);
  Batches batches = TRY(collect(*source, execution.context, *kept));
  Replacement replacement{&statement, source->schema(), std::move(batches), std::move(kept)};
  for (const auto& [name, constant] : statement.partition) {
    const auto field = arrow::field(name, constant.is_null() ? arrow::null() : arrow_type_of(constant));
    const ArrayPtr cell = TRY(array_of(field->type(), {&constant, 1}));
    replacement.schema = TRY(replacement.schema->AddField(replacement.schema->num_fields(), field));
    for (BatchPtr& rows : replacement.rows) {
      arrow::ArrayVector columns = rows->columns();
      columns.push_back(TRY(take(cell, Selection(rows->num_rows(), 0))));
      rows = make_batch(replacement.schema, rows->num_rows(), std::move(columns));
    }
  }
  return replacement;
}

Result<std::vector<Replacement>> run_sources(Inserts inserts, Execution& execution) {
  std::vector<Replacement> replacements;
  for (const statement::InsertOverwrite* insert : inserts) replacements.push_back(TRY(run_source(*insert, execution)));
  return replacements;
}

// The rows that hold the constants as the table stores them.
Result<ScanPredicate> partition_filter(const TableSnapshot& table, const Partition& partition) {
  if (partition.empty()) return ScanPredicate();
  std::vector<ScanPredicate> tests;
  for (const auto& [name, constant] : partition) {
    ColumnBatch cell{1};
    cell.columns.push_back({name, std::vector{constant}});
    const CellChanges stored = TRY(coerce_changes(table, RowIds(1), cell));
    const int field = *table.schema()->column_index(name) + 1;
    const TypePtr& type = table.arrow_schema()->field(field)->type();
    const Value value = TRY(value_at(*stored.values[0], 0));
    tests.push_back(ScanPredicate::test(field, value.is_null()
                                                   ? ColumnPredicate::is_null()
                                                   : TRY(ColumnPredicate::compare(type, Comparison::Eq, value))));
  }
  return ScanPredicate::all_of(std::move(tests));
}

// Whether `type` is that of a companion as `*` brings it along. It follows from the vectors beside it, so the rows need
// none. Any other value for it is refused.
bool is_of_companion(const TableSnapshot& table, const std::string& column, const arrow::DataType& type) {
  if (!is_companion(*table.schema(), column)) return false;
  const VectorType* given = as_vector_type(type);
  return given && given->codec() == as_vector_type(*table.arrow_schema()->GetFieldByName(column)->type())->codec();
}

Result<TableChange> new_rows(const TableSnapshot& table, const Replacement& replacement) {
  const Names given = TRY(target_columns(*table.schema(), replacement.schema->field_names()));
  Names targets;
  std::vector<int> positions;
  for (size_t column = 0; column < given.size(); ++column) {
    if (is_of_companion(table, given[column], *replacement.schema->field(column)->type())) continue;
    targets.push_back(given[column]);
    positions.push_back(column);
  }
  Batches rows;
  for (const BatchPtr& batch : replacement.rows) rows.push_back(TRY(batch->SelectColumns(positions)));
  return rows_of_batches(table, targets, rows, {.replaces_rows = replacement.statement->partition.empty()});
}

Result<TableChange> replace_rows(const KeyedTable& table, const Replacement& replacement, const QueryContext& context) {
  const SnapshotPtr& snapshot = table.snapshot();
  TableChange change = TRY(new_rows(*snapshot, replacement));
  ScanPredicate old_rows = TRY(partition_filter(*snapshot, replacement.statement->partition));
  change.changes.deleted = std::move(TRY(find_rows(snapshot, std::move(old_rows), {}, context))[0].ids);
  change.count = count_rows(replacement.rows);
  return change;
}

// Locks the targets if a query reads one of them: rows that came after that would be replaced unseen. Answers nothing
// where a table is missing, since the lock of the new one would come out of turn.
Result<std::optional<TableLocks>> lock_if_read(Inserts inserts, const Execution& execution) {
  if (execution.state->transaction) return std::nullopt;
  std::vector<TablePtr> targets, read = tables_read_by_entries(execution);
  for (const statement::InsertOverwrite* insert : inserts) {
    const Result<TablePtr> target = resolve_table(insert->table, *execution.state);
    if (!target) return std::nullopt;
    targets.push_back(*target);
    std::ranges::copy(tables_read_by(*insert->query, *execution.state), std::back_inserter(read));
  }
  const auto is_read = [&](const TablePtr& target) { return std::ranges::count(read, target) > 0; };
  if (std::ranges::none_of(targets, is_read)) targets.clear();
  return TRY(TableLocks::take(targets, execution.state->durability));
}

// Whether others have written to one of the locked tables since the queries have read it.
bool has_changed_since_read(TableLocks& locks, const StatementState& statement) {
  return std::ranges::any_of(statement.sources, [&](const NamedSource& read) {
    return read.table && locks.holds(read.table) && locks.before(read.table).snapshot() != read.snapshot;
  });
}

// A table that is missing gets its rows with the others, and is created first. Then `created` has it.
std::expected<uint64_t, CommitFailure> replace_all(Inserts inserts, std::vector<NewTable>& created,
                                                   Execution& execution) {
  const std::optional<TableLocks> locks = TRY(lock_if_read(inserts, execution));
  std::vector<Replacement> replacements = TRY(run_sources(inserts, execution));
  std::vector<WriteTarget> targets;
  for (const Replacement& replacement : replacements) {
    const std::string& name = replacement.statement->table;
    if (!TRY(table_exists(TRY(resolve_table_path(name, *execution.state))))) {
      if (replacements.size() == 1 && !execution.state->transaction)
        return TRY(create_table_from(name, false, source_of(replacement.schema, replacement.rows), execution));
      created.push_back(TRY(create_before_rows(name, replacement.schema, execution)));
    }
    targets.push_back(TRY(write_target(name, execution)));
  }
  // Where a table was missing at first, all are there to be locked now. What has come since then has to be read too.
  std::optional<TableLocks> late_locks = locks ? std::nullopt : TRY(lock_if_read(inserts, execution));
  if (late_locks && has_changed_since_read(*late_locks, execution.statement)) {
    replacements.clear();
    execution.statement.sources.clear();
    execution.statement.moment.emplace();
    forget_rows_of_entries(execution);
    replacements = TRY(run_sources(inserts, execution));
  }
  const auto make = [&](size_t i, const KeyedTable& table) {
    return replace_rows(table, replacements[i], execution.context);
  };
  if (targets.size() != 1) return change_tables(targets, make);
  return TRY(change_table(targets[0], [&](const KeyedTable& table) { return make(0, table); })).rows;
}

Result<QueryOutput> overwrite(Inserts inserts, Execution& execution) {
  std::vector<NewTable> created;
  const std::expected<uint64_t, CommitFailure> count = replace_all(inserts, created, execution);
  if (count) return QueryOutput::affected(*count);
  const auto& [error, may_have_happened] = count.error();
  if (may_have_happened) {
    execution.statement.may_run_again = false;  // the new tables may yet get their rows, by a replay
  } else {
    for (const NewTable& table : created) take_back(table, execution);
  }
  return Failure(error);
}

}  // namespace

Result<QueryOutput> run(const statement::InsertOverwrite& statement, Execution& execution) {
  return overwrite(std::array{&statement}, execution);
}

Result<QueryOutput> run(const statement::HiveMultiInsert& statement, Execution& execution) {
  std::vector<const statement::InsertOverwrite*> inserts;
  for (const SqlStatement& member : statement.inserts) {
    inserts.push_back(member.get_if<statement::InsertOverwrite>());
    if (!inserts.back()) return unsupported("Statement type not supported");
  }
  return overwrite(inserts, execution);
}

}  // namespace corvane
