#include "python/results.h"

#include "base/functional.h"
#include "data/array_value.h"
#include "data/distinct_names.h"

namespace corvane {
namespace {

PyObject* new_text(std::string_view text) { return PyUnicode_DecodeUTF8(text.data(), std::ssize(text), "replace"); }

// Lets equal values of a column share one object, as long as that pays.
template <class Key>
class SharedObjects {
 public:
  explicit SharedObjects(int64_t rows) : slots_(rows >= kFewestRows ? kSlots : 0) {}

  // A new reference to the object for `key`, which `make` gives when there is none.
  PyObject* get(Key key, auto make) {
    if (slots_.empty()) return make();
    Slot& slot = slots_[std::hash<Key>()(key) * 0x9E37'79B9'7F4A'7C15 >> (64 - kSlotBits)];
    ++asked_;
    if (slot.object && slot.key == key) return Py_NewRef(slot.object);
    PyObject* object = make();
    slot = {key, object};
    if (++made_ > kSlots && made_ > asked_ / 2) slots_.clear();
    return object;
  }

 private:
  static constexpr int64_t kFewestRows = std::is_integral_v<Key> ? 64 : 32;
  static constexpr int kSlotBits = 12;
  static constexpr size_t kSlots = size_t{1} << kSlotBits;

  struct Slot {
    Key key;
    PyObject* object = nullptr;  // borrowed from the list that is being filled
  };

  Vector<Slot> slots_;
  size_t asked_ = 0;
  size_t made_ = 0;
};

// Fills a list with the values of a column, array after array. The arrays outlive it.
class ListFiller {
 public:
  explicit ListFiller(int64_t rows) : list_(owned<nb::list>(PyList_New(rows))), numbers_(rows), texts_(rows) {}

  nb::list finish() { return std::move(list_); }

  void add(const arrow::Array& array) {
    switch (array.type_id()) {
      case arrow::Type::INT64:
      case arrow::Type::TIMESTAMP:
        return add_numbers<int64_t>(array, PyLong_FromLongLong);
      case arrow::Type::DATE32:
        return add_numbers<int32_t>(array, PyLong_FromLong);
      case arrow::Type::DOUBLE:
        return add_numbers<uint64_t>(array,
                                     [](uint64_t bits) { return PyFloat_FromDouble(std::bit_cast<double>(bits)); });
      case arrow::Type::BOOL:
        return add_rows(array, [&](int64_t row) {
          return PyBool_FromLong(static_cast<const arrow::BooleanArray&>(array).Value(row));
        });
      case arrow::Type::STRING:
        return add_rows(array, [&](int64_t row) { return text_at(array, row); });
      case arrow::Type::DICTIONARY:
        return add_coded_text(static_cast<const arrow::DictionaryArray&>(array));
      default:
        return add_rows(
            array, [&](int64_t row) { return to_python(or_raise(value_at(array, row), Work::Sql)).release().ptr(); });
    }
  }

 private:
  void add_rows(const arrow::Array& array, auto new_object) {
    const bool has_nulls = array.null_count() != 0;
    for (int64_t row = 0; row < array.length(); ++row) {
      PyObject* object = has_nulls && array.IsNull(row) ? Py_NewRef(Py_None) : new_object(row);
      if (!object) nb::raise_python_error();
      PyList_SET_ITEM(list_.ptr(), filled_++, object);
    }
  }

  template <class T>
  void add_numbers(const arrow::Array& array, auto new_number) {
    const std::span<const T> values = values_of<T>(array);
    add_rows(array, [&](int64_t row) { return numbers_.get(values[row], [&] { return new_number(values[row]); }); });
  }

  PyObject* text_at(const arrow::Array& texts, int64_t row) {
    const std::string_view text = static_cast<const arrow::StringArray&>(texts).GetView(row);
    return texts_.get(text, [&] { return new_text(text); });
  }

  void add_coded_text(const arrow::DictionaryArray& array) {
    const arrow::Array& entries = *array.dictionary();
    const std::span<const uint32_t> keys = values_of<uint32_t>(array);
    const auto new_entry = [&](uint32_t key) {
      return entries.IsNull(key) ? Py_NewRef(Py_None) : text_at(entries, key);
    };
    if (entries.length() > array.length()) return add_rows(array, [&](int64_t row) { return new_entry(keys[row]); });
    Vector<PyObject*> made(entries.length());  // borrowed from the list
    add_rows(array, [&](int64_t row) {
      PyObject*& object = made[keys[row]];
      return object ? Py_NewRef(object) : object = new_entry(keys[row]);
    });
  }

  nb::list list_;
  Py_ssize_t filled_ = 0;
  SharedObjects<uint64_t> numbers_;
  SharedObjects<std::string_view> texts_;
};

nb::list column_list(const Batches& batches, int column) {
  ListFiller filler(count_rows(batches));
  for (const BatchPtr& batch : batches) filler.add(*batch->column(column));
  return filler.finish();
}

}  // namespace

nb::object to_python(std::string_view text) { return owned(new_text(text)); }

nb::object to_python(const Value& value) {
  return std::visit(
      Overloaded{
          [](std::monostate) { return nb::borrow(Py_None); },
          [](bool truth) { return owned(PyBool_FromLong(truth)); },
          [](int64_t number) { return owned(PyLong_FromLongLong(number)); },
          [](uint64_t number) { return owned(PyLong_FromUnsignedLongLong(number)); },
          [](double number) { return owned(PyFloat_FromDouble(number)); },
          [&](const std::string& bytes) {
            const bool is_text = value.kind() == ValueKind::String || value.kind() == ValueKind::Json;
            return owned(is_text ? new_text(bytes) : PyBytes_FromStringAndSize(bytes.data(), std::ssize(bytes)));
          },
          [](const std::vector<Value>& items) -> nb::object {
            nb::list list;
            for (const Value& item : items) list.append(to_python(item));
            return list;
          },
      },
      value.payload());
}

nb::dict column_lists(const QueryOutput& output) {
  const Batches batches = output.batches();
  const arrow::Schema& schema = *output.schema();
  const std::vector<std::string> names = distinct_names(schema.field_names());
  nb::dict lists;
  for (int column = 0; column < schema.num_fields(); ++column) {
    lists[to_python(names[column])] = column_list(batches, column);
  }
  return lists;
}

nb::list row_dicts(const QueryOutput& output) {
  const nb::dict lists = column_lists(output);
  const int64_t count = count_rows(output.batches());
  // A copy of a dict that has all the keys never has to grow.
  nb::dict model;
  for (const auto [name, list] : lists) model[name] = nb::none();
  nb::list rows;
  for (int64_t row = 0; row < count; ++row) {
    const nb::object dict = owned(PyDict_Copy(model.ptr()));
    PyObject *name, *list;
    for (Py_ssize_t position = 0; PyDict_Next(lists.ptr(), &position, &name, &list);) {
      if (PyDict_SetItem(dict.ptr(), name, PyList_GET_ITEM(list, row)) != 0) nb::raise_python_error();
    }
    rows.append(dict);
  }
  return rows;
}

nb::dict answer(const char* key, nb::handle content, uint64_t rows_affected) {
  static PyObject* const rows_affected_key = PyUnicode_InternFromString("rows_affected");
  nb::dict dict;
  dict[key] = content;
  dict[rows_affected_key] = rows_affected;
  return dict;
}

nb::dict empty_answer() {
  nb::dict dict;
  dict["columns"] = nb::list();
  dict["rows"] = nb::list();
  dict["rows_affected"] = 0;
  return dict;
}

nb::dict count_answer(std::string_view name, uint64_t count) {
  nb::list row;
  row.append(count);
  nb::dict dict = empty_answer();
  nb::borrow<nb::list>(dict["columns"]).append(to_python(name));
  nb::borrow<nb::list>(dict["rows"]).append(row);
  return dict;
}

}  // namespace corvane
