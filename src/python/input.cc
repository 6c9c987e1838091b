#include "python/input.h"

#include "data/array_value.h"
#include "data/text_value.h"
#include "python/arguments.h"

namespace corvane {
namespace {

void check(const arrow::Status& status) {
  if (!status.ok()) [[unlikely]]
    raise_error(from_arrow(status).error(), Work::Storage);
}

// What a sequence is in a column of `type`, if that decides, and else `otherwise`.
Sequences sequences_in(std::optional<ColumnType> type, Sequences otherwise) {
  if (type == ColumnType::Blob) return Sequences::OwnBytes;
  if (type == ColumnType::Binary && otherwise == Sequences::Vectors) return Sequences::BytesOrVectors;
  return type && is_vector(*type) && otherwise == Sequences::Bytes ? Sequences::Arrays : otherwise;
}

// Collects the cells of a column: in an array while they are of one kind, else one by one.
class ColumnBuilder {
 public:
  explicit ColumnBuilder(int64_t expected_rows) : expected_rows_(expected_rows) {}

  int64_t size() const { return size_; }
  // That of the first value.
  ValueKind kind() const { return kind_; }
  size_t vector_bytes() const { return vector_bytes_; }

  // Takes `object` if it is the plain Python form of the array's kind, which most are. Runs no Python code.
  bool append_plain(PyObject* object) {
    if (!array_) return false;
    if (kind_ == ValueKind::Int64 && PyLong_CheckExact(object)) {
      int overflow;
      const int64_t number = PyLong_AsLongLongAndOverflow(object, &overflow);
      if (overflow) return false;
      append_number<arrow::Int64Builder>(number);
    } else if (kind_ == ValueKind::Float64 && PyFloat_CheckExact(object)) {
      append_number<arrow::DoubleBuilder>(PyFloat_AS_DOUBLE(object));
    } else if (kind_ == ValueKind::String && PyUnicode_CheckExact(object)) {
      if (!append_bytes(text_of(object))) return false;
    } else {
      return false;
    }
    ++size_;
    return true;
  }

  void append(Value value) {
    if (kind_ == ValueKind::Null && !value.is_null()) begin_array(value);
    if (array_ && !append_to_array(value)) give_up_array();
    if (!array_ && kind_ != ValueKind::Null) cells_.push_back(std::move(value));
    ++size_;
  }

  InputCells finish() {
    if (array_) return finish_array();
    cells_.resize(size_);
    return std::move(cells_);
  }

 private:
  template <class Builder>
  Builder& array() {
    return static_cast<Builder&>(*array_);
  }

  template <class Builder>
  void append_number(auto number) {
    if (size_ >= expected_rows_) [[unlikely]]
      check(array_->Reserve(1));
    array<Builder>().UnsafeAppend(number);
  }

  // False when the array is full.
  bool append_bytes(std::string_view bytes) {
    auto& builder = array<arrow::BinaryBuilder>();
    if (std::ssize(bytes) > builder.memory_limit() - builder.value_data_length()) return false;
    check(builder.Append(bytes));
    return true;
  }

  void begin_array(const Value& first) {
    kind_ = natural_kind(first);
    if (kind_ == ValueKind::FixedList) vector_bytes_ = first.as_bytes().size();
    const TypePtr type = kind_ == ValueKind::FixedList ? arrow::fixed_size_binary(vector_bytes_)
                         : first.is_decimal()          ? arrow::float64()
                                                       : arrow_type_of(first);
    array_ = or_raise(to_result(arrow::MakeBuilder(type)), Work::Storage);
    check(array_->Reserve(expected_rows_));
    check(array_->AppendNulls(size_));
  }

  bool append_to_array(const Value& value) {
    if (value.is_null()) return check(array_->AppendNull()), true;
    if (value.kind() != kind_) return false;
    switch (kind_) {
      case ValueKind::Bool:
        return append_number<arrow::BooleanBuilder>(value.as_bool()), true;
      case ValueKind::Int64:
        return append_number<arrow::Int64Builder>(value.as_int64()), true;
      case ValueKind::Float64:
        return append_number<arrow::DoubleBuilder>(value.as_float64()), true;
      case ValueKind::FixedList:
        if (value.as_bytes().size() != vector_bytes_) return false;
        return check(array<arrow::FixedSizeBinaryBuilder>().Append(value.as_bytes().data())), true;
      default:
        return append_bytes(value.as_bytes());
    }
  }

  ArrayPtr finish_array() {
    ArrayPtr finished;
    check(std::exchange(array_, nullptr)->Finish(&finished));
    if (kind_ != ValueKind::FixedList) return finished;
    return arrow::ExtensionType::WrapArray(arrow_type_of(ColumnType::Float32Vector, vector_bytes_ / sizeof(float)),
                                           finished);
  }

  void give_up_array() {
    const ArrayPtr collected = finish_array();
    cells_.reserve(expected_rows_);
    for (int64_t row = 0; row < size_; ++row) cells_.push_back(or_raise(value_at(*collected, row), Work::Storage));
  }

  int64_t expected_rows_;
  int64_t size_ = 0;
  ValueKind kind_ = ValueKind::Null;
  size_t vector_bytes_ = 0;
  std::unique_ptr<arrow::ArrayBuilder> array_;
  std::vector<Value> cells_;
};

// The columns that a list of dicts has shown so far.
class RowCollector {
 public:
  RowCollector(int64_t expected_rows, Sequences sequences, TypeOfColumn type_of)
      : expected_rows_(expected_rows), sequences_(sequences), type_of_(type_of) {}

  void add(const nb::dict& row) {
    size_t next = 0;
    for_each_entry(row, [&](nb::handle key, nb::handle value) {
      // Most rows have the very keys of the first, in its order.
      const size_t position = next < columns_.size() && columns_[next].key.is(key) ? next : find_column(key, next);
      next = position + 1;
      Column& column = columns_[position];
      if (column.name == kIdColumn) return pass_over_id(value);
      if (column.cells.size() > row_count_) raise(PyExc_ValueError, "Column '", column.name, "' is given twice");
      fill_omitted(column);
      if (column.cells.append_plain(value.ptr())) return;
      column.cells.append(value_of(value, [&] {
        if (!column.sequences) column.sequences = sequences_in(type_of_(column.name), sequences_);
        return *column.sequences;
      }));
    });
    ++row_count_;
  }

  ColumnBatch finish() {
    ColumnBatch batch{row_count_};
    for (Column& column : columns_) {
      if (column.name == kIdColumn) continue;
      fill_omitted(column);
      batch.columns.push_back({std::string(column.name), column.cells.finish(), std::move(column.omitted)});
    }
    return batch;
  }

 private:
  struct Column {
    nb::object key;
    std::string_view name;  // of `key`
    ColumnBuilder cells;
    Selection omitted = {};
    std::optional<Sequences> sequences = {};  // once one has been met
  };

  size_t find_column(nb::handle key, size_t likely) {
    const auto name = read<std::string_view>(key);
    if (likely < columns_.size() && columns_[likely].name == name) return likely;
    const auto [entry, is_new] = positions_.try_emplace(name, columns_.size());
    if (is_new) columns_.push_back({nb::borrow(key), name, ColumnBuilder(expected_rows_)});
    return entry->second;
  }

  void fill_omitted(Column& column) const {
    while (column.cells.size() < row_count_) {
      column.omitted.push_back(column.cells.size());
      column.cells.append({});
    }
  }

  int64_t expected_rows_;
  Sequences sequences_;
  TypeOfColumn type_of_;
  int64_t row_count_ = 0;
  std::vector<Column> columns_;
  std::unordered_map<std::string_view, size_t> positions_;
};

// An array, list or tuple as the next vector of a column.
Value vector_cell(nb::handle item, std::string_view name, const ColumnBuilder& column) {
  const auto refuse = [&](const auto&... why) { raise(PyExc_ValueError, "Vector column '", name, "' ", why...); };
  const bool is_array = is_ndarray(item);
  std::optional<std::string> floats = is_array ? floats_of_array(item) : floats_of_sequence(item);
  if (!floats) refuse("contains a non-numeric value");
  if (floats->empty() || !all_finite(*floats)) {
    refuse("must contain ", is_array          ? "non-empty finite vectors"
                            : floats->empty() ? "non-empty vectors"
                                              : "only finite values");
  }
  if (column.kind() == ValueKind::FixedList && floats->size() != column.vector_bytes()) {
    refuse("row ", column.size(), " has dimension ", floats->size() / sizeof(float), ", expected ",
           column.vector_bytes() / sizeof(float));
  }
  return Value::fixed_list(std::move(*floats));
}

Value column_cell(nb::handle item, std::string_view name, const ColumnBuilder& column,
                  FunctionRef<std::optional<ColumnType>()> type) {
  const auto sequences = [&] {
    const std::optional<ColumnType> known = type();
    const bool holds_bytes = column.kind() == ValueKind::Binary && !(known && is_vector(*known));
    return sequences_in(known, holds_bytes ? Sequences::Bytes : Sequences::Vectors);
  };
  const bool may_be_vector = PyList_Check(item.ptr()) || PyTuple_Check(item.ptr()) || is_ndarray(item);
  if (may_be_vector && sequences() == Sequences::Vectors) return vector_cell(item, name, column);
  std::optional<Value> value = supported_value(item, sequences);
  if (!value) raise_unsupported(item, concat(" (column '", name, "', row ", column.size(), ")"));
  return std::move(*value);
}

InputCells cells_of_list(const nb::list& list, std::string_view name, int64_t rows, TypeOfColumn type_of) {
  ColumnBuilder column(rows);
  std::optional<std::optional<ColumnType>> type;  // once it matters
  const auto known_type = [&] { return type ? *type : type.emplace(type_of(name)); };
  while (PyList_GET_SIZE(list.ptr()) == rows && column.size() < rows) {
    PyObject* item = PyList_GET_ITEM(list.ptr(), column.size());
    if (!column.append_plain(item)) column.append(column_cell(nb::borrow(item), name, column, known_type));
  }
  if (PyList_GET_SIZE(list.ptr()) != rows) raise(PyExc_RuntimeError, "list changed size during iteration");
  return column.finish();
}

}  // namespace

void for_each_entry(const nb::dict& dict, FunctionRef<void(nb::handle, nb::handle)> visit) {
  const Py_ssize_t size = PyDict_GET_SIZE(dict.ptr());
  PyObject *key, *value;
  for (Py_ssize_t position = 0, visited = 0; PyDict_Next(dict.ptr(), &position, &key, &value); ++visited) {
    if (visited == size) raise(PyExc_RuntimeError, "dictionary keys changed during iteration");
    visit(nb::borrow(key), nb::borrow(value));
    if (PyDict_GET_SIZE(dict.ptr()) != size) raise(PyExc_RuntimeError, "dictionary changed size during iteration");
  }
}

void pass_over_id(nb::handle id) {
  if (id.is_none() || PyIndex_Check(id.ptr())) return;
  raise(PyExc_ValueError,
        "The key '_id' numbers the rows of a table, and can't keep other values; give them another key");
}

ColumnBatch batch_of_row(const nb::dict& row, Sequences sequences, TypeOfColumn type_of) {
  ColumnBatch batch{1};
  batch.columns.reserve(row.size());
  for_each_entry(row, [&](nb::handle key, nb::handle value) {
    const auto name = read<std::string_view>(key);
    if (name == kIdColumn) return pass_over_id(value);
    std::vector<Value> cells;
    cells.push_back(value_of(value, [&] { return sequences_in(type_of(name), sequences); }));
    batch.columns.push_back({std::string(name), std::move(cells)});
  });
  return batch;
}

ColumnBatch batch_of_rows(const nb::list& rows, Sequences sequences, TypeOfColumn type_of) {
  const Py_ssize_t count = PyList_GET_SIZE(rows.ptr());
  RowCollector collector(count, sequences, type_of);
  for (Py_ssize_t row = 0; row < count; ++row) {
    collector.add(read<nb::dict>(PyList_GET_ITEM(rows.ptr(), row)));
    if (PyList_GET_SIZE(rows.ptr()) != count) raise(PyExc_RuntimeError, "list changed size during iteration");
  }
  return collector.finish();
}

ColumnBatch batch_of_columns(const nb::dict& columns, TypeOfColumn type_of) {
  ColumnBatch batch;
  std::vector<nb::list> lists;
  for_each_entry(columns, [&](nb::handle key, nb::handle list) {
    const auto name = read<std::string_view>(key);
    if (name == kIdColumn && PyList_Check(list.ptr())) {
      for (const nb::handle id : nb::borrow<nb::list>(list)) pass_over_id(id);
    }
    if (name == kIdColumn) return;
    if (!PyList_Check(list.ptr())) raise(PyExc_ValueError, "Column '", name, "' must be a list");
    batch.columns.push_back({std::string(name)});
    lists.push_back(nb::borrow<nb::list>(list));
  });
  if (!lists.empty()) batch.row_count = lists.front().size();
  for (size_t i = 0; i < lists.size(); ++i) {
    if (std::cmp_equal(lists[i].size(), batch.row_count)) continue;
    raise(PyExc_ValueError, "All columns must have the same length: '", batch.columns[i].name, "' has ",
          lists[i].size(), " rows, expected ", batch.row_count);
  }
  for (size_t i = 0; i < lists.size(); ++i) {
    batch.columns[i].cells = cells_of_list(lists[i], batch.columns[i].name, batch.row_count, type_of);
  }
  return batch;
}

}  // namespace corvane
