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

void read(nb::handle object, Number& out) {
  if (PyIndex_Check(object.ptr())) {
    int overflow = 0;
    const int64_t integer = PyLong_AsLongLongAndOverflow(owned(PyNumber_Index(object.ptr())).ptr(), &overflow);
    if (!overflow) out.integer = integer;
  }
  out.real = PyFloat_AsDouble(object.ptr());
  if (out.real == -1 && PyErr_Occurred()) nb::raise_python_error();
}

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
  const ColumnBatch batch = batch_of_row(row, Sequences::Vectors, [&](auto column) { return table.type_of(column); });
  return change_by_id(self, table, [&] { return replace_row(table.target(), id, batch); });
}

bool delete_ids(CorvStorage& self, std::span<const RowId> ids) {
  const CalledTable table = self.current_table();
  return change_by_id(self, table, [&] -> Result<bool> { return TRY(delete_rows(table.target(), ids)) > 0; });
}

bool delete_one(CorvStorage& self, int64_t id) { return delete_ids(self, std::array{static_cast<RowId>(id)}); }

bool delete_batch(CorvStorage& self, const Ids& ids) { return ids.empty() || delete_ids(self, row_ids(ids)); }

std::optional<std::vector<uint8_t>> set_numbers(CorvStorage& self, const Ids& ids, std::string_view column,
                                                std::span<const Number> values) {
  if (column == kIdColumn || std::ranges::any_of(ids, [](int64_t id) { return id < 0; })) return std::nullopt;
  const CalledTable table = self.current_table();
  return table.run([&] { return update_numbers(table.target(), ids, column, values); });
}

nb::object update_number(CorvStorage& self, int64_t id, std::string_view column, const Number& value) {
  const auto found = set_numbers(self, {id}, column, {&value, 1});
  return found ? nb::object(nb::int_(int{(*found)[0]})) : nb::none();
}

nb::object update_number_batch(CorvStorage& self, const Ids& ids, std::string_view column,
                               const std::vector<Number>& values) {
  if (ids.size() != values.size()) raise(PyExc_ValueError, "ids and values must have the same length");
  if (ids.empty()) return nb::list();
  const auto found = set_numbers(self, ids, column, values);
  if (!found) return nb::none();
  nb::list counts;
  for (const uint8_t count : *found) counts.append(int{count});
  return counts;
}

constexpr std::string_view kUpdateBatchText =
    "Batch numeric update for many `_id` rows in a single pass.\n\n"
    "Uses the in-place mmap writer when the row group layout allows it, and\n"
    "otherwise records all rows in the DeltaStore with one persistence call,\n"
    "avoiding the per-statement SQL executor cost for bulk backfills.\n\n"
    "Returns `None` when the fast path cannot serve the batch as a whole\n"
    "(for example constraints, indexes, or a non-numeric column); callers\n"
    "must then fall back to per-statement execution. Otherwise returns one\n"
    "entry per input id: `Some(affected)` when handled, or `None` for an\n"
    "individual row that needs the general UPDATE path.";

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
      method<update_number>("update_numeric_by_id_inplace($self, id, column, value)"),
      method<update_number_batch>("update_numeric_by_id_batch($self, ids, column, values)", kUpdateBatchText),
      method<delete_one>("delete($self, id)"),
      method<delete_batch>("delete_batch($self, ids)"),
      method<delete_matching>("delete_where($self, where_clause)"),
      method<delete_all>("delete_all($self)"),
  };
}

}  // namespace corvane
