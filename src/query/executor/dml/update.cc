#include "query/executor/dml/update.h"

#include "query/executor/dml/find_rows.h"
#include "query/executor/dml/set_list.h"
#include "query/executor/dml/table_change.h"

namespace corvane {
namespace {

// `row`, and NULL for each column that it leaves out. A NULL under a new name has no type, and makes no column.
ColumnBatch whole_row(const FileSchema& schema, ColumnBatch row) {
  std::erase_if(row.columns, [&](const InputColumn& column) {
    return std::get<std::vector<Value>>(column.cells)[0].is_null() && !schema.column_index(column.name);
  });
  for (const SchemaColumn& column : schema.columns) {
    if (std::ranges::count(row.columns, column.name, &InputColumn::name) > 0 || is_companion(schema, column.name))
      continue;
    row.columns.push_back({column.name, std::vector<Value>(1)});
  }
  return row;
}

// Those of the cells of one row that differ from the stored ones.
Result<CellChanges> differences(const TableSnapshot& table, CellChanges cells) {
  const arrow::ArrayVector stored = TRY(stored_cells(table, cells.ids, cells.columns));
  CellChanges changed{std::move(cells.ids)};
  for (size_t i = 0; i < stored.size(); ++i) {
    if (!TRY(first_difference(stored[i], cells.values[i]))) continue;
    changed.columns.push_back(cells.columns[i]);
    changed.values.push_back(std::move(cells.values[i]));
  }
  return changed;
}

}  // namespace

Result<QueryOutput> run(const statement::Update& update, Execution& execution) {
  const auto make = [&](const KeyedTable& table) -> Result<TableChange> {
    const SetList assignments = TRY(SetList::bind(update.assignments, table.snapshot(), update.table, false));
    FoundRows found = TRY(find_rows(table, update.table, update.where_clause, assignments.stored_fields(), execution));
    TableChange change{.changes = {.schema = table.snapshot()->schema()}};
    if (!found.ids.empty())
      change.changes.changed.push_back(TRY(assignments.apply(std::move(found.ids), found.cells, nullptr)));
    return change;
  };
  return QueryOutput::affected(TRY(change_table(TRY(write_target(update.table, execution)), make)).rows);
}

Result<bool> replace_row(const WriteTarget& target, RowId id, const ColumnBatch& row) {
  const auto make = [&](const KeyedTable& table) -> Result<TableChange> {
    SnapshotPtr snapshot = table.snapshot();
    if (!TRY(snapshot->locate(id))) return TableChange{.changes = {.schema = snapshot->schema()}};
    const ColumnBatch cells = whole_row(table.schema(), row);
    TableChange change{.changes = {.schema = TRY(with_columns_of(snapshot->schema(), cells))}, .count = 1};
    if (change.changes.schema != snapshot->schema()) snapshot = TRY(snapshot->with_changes(change.changes, 0));
    CellChanges changed = TRY(differences(*snapshot, TRY(coerce_changes(*snapshot, {id}, cells, /*exact=*/true))));
    if (!changed.columns.empty()) change.changes.changed.push_back(std::move(changed));
    return change;
  };
  return TRY(change_table(target, make)).rows > 0;
}

}  // namespace corvane
