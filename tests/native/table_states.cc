// Brings a table into states that no method of `CorvStorage` leads to on purpose.
#include "storage/commit/apply_changes.h"
#include "storage/commit/file_commit.h"
#include "storage/engine/database.h"
#include "storage/on_demand/mmap_scan/scan.h"
#include "testing.h"

namespace corvane {
namespace {

Result<BatchPtr> all_rows(const SnapshotPtr& table) {
  std::vector<int> columns(table->arrow_schema()->num_fields());
  std::iota(columns.begin(), columns.end(), 0);
  const SourcePtr rows = TRY(scan(table, {.columns = columns}));
  return concatenate(rows->schema(), TRY(collect(*rows, QueryContext())));
}

Status compact(WriteScope& scope) {
  if (!scope.snapshot()->has_file()) return {};
  return FileCommit::run(scope, [](FileCommit& commit) { return commit.compact(); });
}

// Gives the rows `targets` the cells of the rows `sources`.
Status copy_cells(WriteScope& scope, const BatchPtr& rows, RowSpan targets, RowSpan sources) {
  CellChanges cells;
  for (const uint32_t row : targets) cells.ids.push_back(values_of<RowId>(*rows->column(0))[row]);
  for (int column = 1; column < rows->num_columns(); ++column) {
    cells.columns.push_back(column - 1);
    cells.values.push_back(TRY(take(rows->column(column), sources)));
  }
  return apply_changes(scope, {.schema = scope.snapshot()->schema(), .changed = {std::move(cells)}}, 0);
}

// Constraints and indexes are passed by: when the scope ends, the table has the rows that it had.
Status make_pending(const Path& path, bool with_deletions) {
  WriteScope scope = TRY(WriteScope::begin(open_table(path), DurabilityLevel::Fast));
  const BatchPtr rows = TRY(all_rows(scope.snapshot()));
  if (rows->num_rows() == 0 || rows->num_columns() == 1) return {};

  Selection changed, neighbours;
  for (uint32_t row = 0; row < rows->num_rows(); row += 2) {
    changed.push_back(row);
    neighbours.push_back((row + 1) % rows->num_rows());
  }
  TRY(copy_cells(scope, rows, changed, neighbours));

  RowIds doubles;
  const auto add_doubles = [&] -> Status {
    const BatchPtr copies = TRY(TRY(take(rows, changed))->RemoveColumn(0));
    const RowId first_id = TRY(scope.reserve_row_ids(changed.size()));
    for (size_t row = 0; row < changed.size(); ++row) doubles.push_back(first_id + row);
    return apply_changes(scope, {.schema = scope.snapshot()->schema(), .new_rows = {copies}}, first_id);
  };
  if (with_deletions) TRY(add_doubles());
  TRY(compact(scope));
  TRY(copy_cells(scope, rows, changed, changed));
  if (!with_deletions) return {};
  TRY(add_doubles());
  return apply_changes(scope, {.schema = scope.snapshot()->schema(), .deleted = doubles}, 0);
}

const TestingFunctions table_states_functions([](nb::module_& module) {
  module.def(
      "compact",
      [](std::string path) {
        const nb::gil_scoped_release released;
        WriteScope scope = or_raise(WriteScope::begin(open_table(path), DurabilityLevel::Fast));
        or_raise(compact(scope));
      },
      "Writes the table file anew, with side file and pending changes folded in.");
  module.def(
      "make_pending", [](std::string path, bool with_deletions) { or_raise(make_pending(path, with_deletions)); },
      "Gives the table file wrong cells, and the right ones as pending changes. Deleted rows use up ids.");
});

}  // namespace
}  // namespace corvane
