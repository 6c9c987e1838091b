// The methods that store new rows. They are settings of one write: how a value is read, what shape the answer has, and
// for which rows and tables the answer is None, which asks the caller to use another method.
#include "data/array_value.h"
#include "data/text_value.h"
#include "python/bindings/corv_storage.h"
#include "python/input.h"
#include "query/executor/dml/insert.h"
#include "storage/commit/apply_changes.h"

namespace corvane {
namespace {

constexpr InsertOptions kOneRow{.coerce = {.add_columns = true, .exact = true, .nan_is_missing = true}};
constexpr InsertOptions kManyRows{
    .coerce = {.add_columns = true, .name_rows = true, .exact = true, .nan_is_missing = true}};
constexpr InsertOptions kWholeColumns{.coerce = kManyRows.coerce, .mode = WriteMode::Unlogged};

Written insert(const CalledTable& table, const ColumnBatch& batch, const InsertOptions& options) {
  return table.run([&] { return insert_rows(table.target(), batch, options); });
}

// The current table, looked up when a call first needs it.
class Destination {
 public:
  explicit Destination(CorvStorage& self) : self_(self) {}
  const CalledTable& table() { return table_ ? *table_ : table_.emplace(self_.current_table()); }
  std::optional<ColumnType> operator()(std::string_view column) { return table().type_of(column); }

 private:
  CorvStorage& self_;
  std::optional<CalledTable> table_;
};

nb::list new_ids(const Written& written) {
  auto ids = owned<nb::list>(PyList_New(written.rows));
  for (uint64_t row = 0; row < written.rows; ++row) {
    PyList_SET_ITEM(ids.ptr(), row, owned(PyLong_FromLongLong(written.first_id + row)).release().ptr());
  }
  return ids;
}

RowId store(CorvStorage& self, const nb::dict& row) {
  Destination destination(self);
  const ColumnBatch batch = batch_of_row(row, Sequences::Vectors, destination);
  return insert(destination.table(), batch, kOneRow).first_id;
}

nb::list store_one(CorvStorage& self, const nb::dict& row) {
  Destination destination(self);
  const ColumnBatch batch = batch_of_row(row, Sequences::Bytes, destination);
  return batch.columns.empty() ? nb::list() : new_ids(insert(destination.table(), batch, kOneRow));
}

nb::list store_batch(CorvStorage& self, const nb::list& rows) {
  Destination destination(self);
  const ColumnBatch batch = batch_of_rows(rows, Sequences::Vectors, destination);
  return batch.row_count == 0 ? nb::list() : new_ids(insert(destination.table(), batch, kManyRows));
}

nb::list store_columnar(CorvStorage& self, const nb::dict& columns) {
  Destination destination(self);
  const ColumnBatch batch = batch_of_columns(columns, destination);
  return batch.row_count == 0 ? nb::list() : new_ids(insert(destination.table(), batch, kWholeColumns));
}

// Whether a value of `kind` goes into a column of `type` as it is.
bool is_kind_of(ValueKind kind, ColumnType type) {
  switch (info(type).storage) {
    case StorageClass::Bool:
      return kind == ValueKind::Bool;
    case StorageClass::Int64:
      return kind == ValueKind::Int64;
    case StorageClass::Float64:
      return kind == ValueKind::Int64 || kind == ValueKind::Float64;
    case StorageClass::String:
      return kind == ValueKind::String && type != ColumnType::Null;
    default:
      return kind == ValueKind::Binary && type == ColumnType::Binary;
  }
}

// Nothing when `object` is not of the column's kind.
std::optional<Value> buffered_cell(nb::handle object, ColumnType type) {
  if (is_vector(type) || type == ColumnType::Blob || type == ColumnType::Null) return std::nullopt;
  if (object.is_none()) return Value();
  if (info(type).storage == StorageClass::String && !PyUnicode_Check(object.ptr())) raise_unsupported(object);
  try {
    Value value = value_of(object, [] { return Sequences::Bytes; });
    if (is_kind_of(natural_kind(value), type)) return value;
  } catch (const nb::python_error& error) {
    if (!error.type().is(PyExc_ValueError)) throw;
  }
  return std::nullopt;
}

nb::object store_one_memtable(CorvStorage& self, const nb::dict& row) {
  if (row.size() == 0) return nb::list();
  const CalledTable table = self.current_table();
  const FileSchemaPtr schema = table.plain_schema();
  if (!schema) return nb::none();

  ColumnBatch batch{1};
  bool fits = true;
  for_each_entry(row, [&](nb::handle key, nb::handle object) {
    const auto name = read<std::string_view>(key);
    if (name == kIdColumn) return pass_over_id(object);
    if (!fits) return;
    const auto column = schema->column_index(name);
    const auto cell = column ? buffered_cell(object, schema->columns[*column].type) : std::nullopt;
    fits = cell.has_value();
    if (fits) batch.columns.push_back({std::string(name), std::vector{*cell}});
  });
  if (!fits || batch.columns.size() != schema->columns.size()) return nb::none();
  return new_ids(insert(table, batch, {.mode = WriteMode::Buffered}));
}

// Whether `test` holds for the kind of every cell. An array holds cells of one kind, but for its NULLs.
bool all_cells(const InputCells& cells, FunctionRef<bool(ValueKind)> test) {
  if (const auto* values = std::get_if<std::vector<Value>>(&cells)) {
    return std::ranges::all_of(*values, test, natural_kind);
  }
  const arrow::Array& array = *std::get<ArrayPtr>(cells);
  return array.null_count() == 0 && test(or_raise(value_at(array, 0), Work::Storage).kind());
}

constexpr auto kUnknownTypes = [](std::string_view) { return std::optional<ColumnType>(); };

// Stores rows that a record of the side file can hold as they are: a number, text or boolean for every column.
nb::object store_plain_rows(CorvStorage& self, const ColumnBatch& batch, bool sync) {
  const CalledTable table = self.current_table();
  const FileSchemaPtr schema = table.plain_schema();
  if (!schema || schema->columns.size() != batch.columns.size()) return nb::none();
  for (const InputColumn& column : batch.columns) {
    const auto index = schema->column_index(column.name);
    const auto fits = [&](ValueKind kind) {
      return kind != ValueKind::Binary && is_kind_of(kind, schema->columns[*index].type);
    };
    if (!index || !all_cells(column.cells, fits)) return nb::none();
  }
  const Written written = insert(table, batch, {.coerce = {.name_rows = batch.row_count > 1}});
  if (sync) {
    table.read([](const SnapshotPtr& stored) { return prefixed(sync_table(*stored), "Failed to durable-insert: "); });
  }
  return new_ids(written);
}

template <bool kSync>
nb::object store_one_delta(CorvStorage& self, const nb::dict& row) {
  const ColumnBatch batch = batch_of_row(row, Sequences::UncheckedVectors, kUnknownTypes);
  return batch.columns.empty() ? nb::list() : store_plain_rows(self, batch, kSync);
}

nb::object store_rows_delta(CorvStorage& self, const nb::list& rows) {
  for (nb::handle row : rows) {
    if (PyDict_Check(row.ptr()) && PyDict_GET_SIZE(row.ptr()) == 0) return nb::none();
  }
  const ColumnBatch batch = batch_of_rows(rows, Sequences::UncheckedVectors, kUnknownTypes);
  return batch.row_count == 0 ? nb::list() : store_plain_rows(self, batch, false);
}

}  // namespace

Methods store_methods() {
  return {
      method<store>("store($self, data)"),
      method<store_one>("store_one($self, row)"),
      method<store_batch>("store_batch($self, data)"),
      method<store_columnar>("store_columnar($self, columns)"),
      method<store_one_memtable>("store_one_memtable($self, row)"),
      method<store_one_delta<false>>("store_one_delta($self, row)"),
      method<store_one_delta<true>>("store_one_delta_durable($self, row)"),
      method<store_rows_delta>("store_rows_delta($self, rows)"),
  };
}

}  // namespace corvane
