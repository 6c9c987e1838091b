#include "query/executor/dml/update.h"

#include <unordered_map>

#include "query/executor/dml/find_rows.h"
#include "query/executor/dml/set_list.h"
#include "query/executor/dml/table_change.h"
#include "storage/rows/column_finder.h"

namespace corvane {
namespace {

// `given`, and NULL for each column that it leaves out. A NULL under a new name has no type, and makes no column.
ColumnBatch whole_row(const FileSchema& schema, const ColumnBatch& given) {
  ColumnFinder columns(schema);
  std::vector<bool> is_given(schema.columns.size());
  ColumnBatch row{given.row_count};
  row.columns.reserve(schema.columns.size());
  for (const InputColumn& column : given.columns) {
    const std::optional<size_t> position = columns.find(column.name);
    if (position) is_given[*position] = true;
    const auto& cells = std::get<std::vector<Value>>(column.cells);
    if (position || !cells[0].is_null()) row.columns.push_back({column.name, cells});
  }
  for (size_t index = 0; index < is_given.size(); ++index) {
    const std::string& name = schema.columns[index].name;
    if (!is_given[index] && !is_companion(schema, name)) row.columns.push_back({name, std::vector<Value>(1)});
  }
  return row;
}

// Those of the cells of one row that differ from the stored ones.
Result<CellChanges> differences(const TableSnapshot& table, CellChanges cells) {
  cells = TRY(without_recoding(table, std::move(cells)));
  const arrow::ArrayVector stored = TRY(stored_cells(table, cells.ids, cells.columns));
  CellChanges changed{std::move(cells.ids)};
  for (size_t i = 0; i < stored.size(); ++i) {
    if (!TRY(first_difference(stored[i], cells.values[i]))) continue;
    changed.columns.push_back(cells.columns[i]);
    changed.values.push_back(std::move(cells.values[i]));
  }
  return changed;
}

Result<bool> takes_numbers(const KeyedTable& table, size_t position) {
  const SchemaColumn& column = table.schema().columns[position];
  const StorageClass storage = info(column.type).storage;
  if (storage != StorageClass::Int64 && storage != StorageClass::Float64) return false;
  if (column.constraints != ColumnConstraints()) return false;
  const IndexCatalogPtr indexes = TRY(table.secondary_indexes());
  return std::ranges::none_of(
      *indexes, [&](const IndexMeta& index) { return std::ranges::count(index.columns, column.name) > 0; });
}

// Towards zero. What has no integer is left to `coerce_changes` to refuse.
Value to_integer(const Number& number) {
  const bool is_in_range = number.real >= -0x1p63 && number.real < 0x1p63;
  if (number.integer || !is_in_range)
    return number.integer ? Value::int64(*number.integer) : Value::float64(number.real);
  return Value::int64(static_cast<int64_t>(number.real));
}

}  // namespace

ScanOutcome<std::vector<uint8_t>> update_numbers(const WriteTarget& target, std::span<const int64_t> ids,
                                                 std::string_view column, std::span<const Number> values) {
  std::optional<std::vector<uint8_t>> found;
  const auto make = [&](const KeyedTable& table) -> Result<TableChange> {
    TableChange change{.changes = {.schema = table.snapshot()->schema()}};
    const std::optional<size_t> position = table.schema().column_index(column);
    if (!position || !TRY(takes_numbers(table, *position))) return change;
    change.facts.names_column = [column](std::string_view name) { return name == column; };

    RowIds rows;
    std::vector<Value> cells;
    std::unordered_map<RowId, size_t> places;
    const bool is_integer = info(table.schema().columns[*position].type).storage == StorageClass::Int64;
    found.emplace(ids.size());
    for (size_t i = 0; i < ids.size(); ++i) {
      if (!TRY(table.snapshot()->locate(ids[i]))) continue;
      (*found)[i] = true;
      Value cell = is_integer ? to_integer(values[i]) : Value::float64(values[i].real);
      const auto [place, is_new] = places.try_emplace(ids[i], rows.size());
      if (!is_new) {
        cells[place->second] = std::move(cell);
        continue;
      }
      rows.push_back(ids[i]);
      cells.push_back(std::move(cell));
    }
    if (rows.empty()) return change;
    ColumnBatch batch{std::ssize(rows)};
    batch.columns.push_back({std::string(column), std::move(cells)});
    change.changes.changed.push_back(TRY(coerce_changes(*table.snapshot(), std::move(rows), batch)));
    return change;
  };
  TRY(change_table(target, make));
  return found;
}

Result<QueryOutput> run(const statement::Update& update, Execution& execution) {
  const auto make = [&](const KeyedTable& table) -> Result<TableChange> {
    const SetList assignments = TRY(SetList::bind(update.assignments, table.snapshot(), update.table, false));
    TableChange change{.changes = {.schema = table.snapshot()->schema()}};
    for (FoundRows& found :
         TRY(find_rows(table, update.table, update.where_clause, assignments.stored_fields(), execution))) {
      if (found.ids.empty()) continue;
      CellChanges changed = TRY(assignments.apply(std::move(found.ids), found.cells, nullptr));
      change.changes.changed.push_back(TRY(without_recoding(*table.snapshot(), std::move(changed))));
    }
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
    CellChanges changed = TRY(
        differences(*snapshot, TRY(coerce_changes(*snapshot, {id}, cells, {.exact = true, .nan_is_missing = true}))));
    if (!changed.columns.empty()) change.changes.changed.push_back(std::move(changed));
    return change;
  };
  return TRY(change_table(target, make)).rows > 0;
}

}  // namespace corvane
