// The methods that read, replace and delete rows of the current table. Like the storing methods they work on the table
// as it is, outside the object's transaction.
#include "python/bindings/corv_storage.h"
#include "python/bindings/selection.h"
#include "python/input.h"
#include "python/results.h"
#include "query/executor/dml/delete.h"
#include "query/executor/dml/update.h"
#include "storage/on_demand/mmap_scan/scan.h"

namespace corvane {
namespace {

using Ids = std::vector<int64_t>;

nb::object dict_or_none(const std::optional<Row>& row) { return row ? nb::object(row->to_dict()) : nb::none(); }

nb::dict lists_answer(const QueryOutput& rows) {
  return answer("columns_dict", column_lists(rows), count_rows(rows.batches()));
}

nb::object retrieve(CorvStorage& self, int64_t id) {
  return dict_or_none(
      self.current_table().read([&](const SnapshotPtr& table) { return Row::read(table, id, all_columns(*table)); }));
}

Result<std::optional<Row>> read_projected(const SnapshotPtr& table, int64_t id, const Names& names) {
  std::optional<ColumnList> columns = columns_named(*table, names);
  if (!columns) return std::nullopt;
  return Row::read(table, id, std::move(*columns));
}

nb::object retrieve_projected_row(CorvStorage& self, int64_t id, const Names& names) {
  if (id < 0 || names.empty()) return nb::none();
  return dict_or_none(
      self.current_table().read([&](const SnapshotPtr& table) { return read_projected(table, id, names); }));
}

nb::object retrieve_projected(CorvStorage& self, int64_t id, const Names& names) {
  if (id < 0 || names.empty()) return nb::none();
  const std::optional<Row> row = self.current_table().read([&](const SnapshotPtr& table) {
    return table->buffered_rows() > 0 ? std::nullopt : read_projected(table, id, names);
  });
  return row ? nb::object(answer("columns_dict", row->to_dict())) : nb::none();
}

nb::dict retrieve_many(CorvStorage& self, const Ids& ids) {
  if (ids.empty()) return answer("columns_dict", nb::dict());
  return lists_answer(self.current_table().read(
      [&](const SnapshotPtr& table) { return rows_by_id(*table, row_ids(ids), all_columns(*table)); }));
}

// None unless every row and column is there.
nb::object retrieve_many_projected(CorvStorage& self, const Ids& ids, const Names& names) {
  if (ids.empty() || names.empty()) return nb::none();
  const auto rows = self.current_table().read([&](const SnapshotPtr& table) -> ScanOutcome<QueryOutput> {
    const RowIds wanted = distinct_row_ids(ids);
    const std::optional<ColumnList> columns = columns_named(*table, names);
    if (wanted.empty() || !columns) return std::nullopt;
    QueryOutput found = TRY(rows_by_id(*table, wanted, *columns));
    if (std::cmp_less(count_rows(found.batches()), wanted.size())) return std::nullopt;
    return found;
  });
  return rows ? nb::object(lists_answer(*rows)) : nb::none();
}

nb::list retrieve_all(CorvStorage& self) {
  const auto read_all = [](const SnapshotPtr& table) -> Result<QueryOutput> {
    const SourcePtr rows = TRY(scan(table, {.columns = all_columns(*table)}));
    return QueryOutput(rows->schema(), TRY(collect(*rows, QueryContext())));
  };
  return row_dicts(self.current_table().read(read_all, Work::Sql));
}

// Runs `change`, which answers whether it has found a row.
bool change_by_id(CorvStorage& self, const CalledTable& table, FunctionRef<Result<bool>()> change) {
  const std::weak_ptr<const TableSnapshot> before = table.state().known_snapshot();
  if (!table.run(change)) return false;
  if (table.target().durability != DurabilityLevel::Fast || table.state().in_memory()) return true;
  if (const SnapshotPtr after = table.state().known_snapshot(); after != before.lock()) self.unflushed_state = after;
  return true;
}

bool replace(CorvStorage& self, int64_t id, const nb::dict& row) {
  if (id < 0) return false;
  const CalledTable table = self.current_table();
  const ColumnBatch batch = batch_of_row(row, Sequences::Vectors);
  return change_by_id(self, table, [&] { return replace_row(table.target(), id, batch); });
}

bool delete_ids(CorvStorage& self, std::span<const RowId> ids) {
  const CalledTable table = self.current_table();
  return change_by_id(self, table, [&] -> Result<bool> { return TRY(delete_rows(table.target(), ids)) > 0; });
}

bool delete_one(CorvStorage& self, int64_t id) { return delete_ids(self, std::array{static_cast<RowId>(id)}); }

bool delete_batch(CorvStorage& self, const Ids& ids) { return ids.empty() || delete_ids(self, row_ids(ids)); }

uint64_t run_deletion(CorvStorage& self, const CalledTable& table, FunctionRef<Result<SqlStatement>()> deletion) {
  return table.run([&] -> Result<uint64_t> {
    return TRY(self.session_apart().execute(TRY(deletion()))).rows_affected().value_or(0);
  });
}

uint64_t delete_matching(CorvStorage& self, std::string_view condition) {
  const CalledTable table = self.current_table();
  return run_deletion(self, table, [&] { return delete_where(table.name(), condition); });
}

uint64_t delete_all(CorvStorage& self) {
  const CalledTable table = self.current_table();
  return run_deletion(self, table, [&] -> Result<SqlStatement> { return statement::Delete{table.name()}; });
}

}  // namespace

Methods row_methods() {
  return {
      method<retrieve>("retrieve($self, id)"),
      method<retrieve_projected_row>("retrieve_projected_row($self, id, columns)"),
      method<retrieve_projected>("retrieve_projected($self, id, columns)"),
      method<retrieve_many>("retrieve_many($self, ids)"),
      method<retrieve_many_projected>("retrieve_many_projected($self, ids, columns)"),
      method<retrieve_all>("retrieve_all($self)"),
      method<replace>("replace($self, id, data)"),
      method<delete_one>("delete($self, id)"),
      method<delete_batch>("delete_batch($self, ids)"),
      method<delete_matching>("delete_where($self, where_clause)"),
      method<delete_all>("delete_all($self)"),
  };
}

}  // namespace corvane
