#include "python/values.h"

#include "base/bytes.h"
#include "data/text_value.h"

namespace corvane {
namespace {

// Trying a protocol on an object may fail; the next one is tried then. An interrupt or a lack of memory is no answer.
void forget_error() {
  if (!PyErr_ExceptionMatches(PyExc_Exception) || PyErr_ExceptionMatches(PyExc_MemoryError)) nb::raise_python_error();
  PyErr_Clear();
}

nb::object attempt(PyObject* result) {
  if (!result) forget_error();
  return nb::steal(result);
}

std::optional<double> float_of(nb::handle object) {
  const double number = PyFloat_AsDouble(object.ptr());
  if (number == -1.0 && PyErr_Occurred()) return forget_error(), std::nullopt;
  return number;
}

std::string bytes_of(nb::handle bytes) {
  return {PyBytes_AS_STRING(bytes.ptr()), static_cast<size_t>(PyBytes_GET_SIZE(bytes.ptr()))};
}

// `integer` is the `int` that `object` stands for.
Value integer_value(nb::handle object, nb::handle integer) {
  int overflow;
  const int64_t number = PyLong_AsLongLongAndOverflow(integer.ptr(), &overflow);
  if (!overflow) return Value::int64(number);
  const nb::object text = attempt(PyObject_Str(object.ptr()));
  raise(PyExc_ValueError, "integer ", text.is_valid() ? text_of(text) : "<integer>",
        " is out of range for a Corvane INT64 column (supported range is ", INT64_MIN, "..=", INT64_MAX,
        "); store it as a string, or pass an explicit float when a lossy numeric value is acceptable");
}

std::optional<Value> number_value(nb::handle object) {
  if (is_boolean(object)) return Value::boolean(PyObject_IsTrue(object.ptr()) == 1);
  if (!PyNumber_Check(object.ptr())) return std::nullopt;
  if (!PyFloat_Check(object.ptr()) && PyIndex_Check(object.ptr())) {
    const nb::object integer = attempt(PyNumber_Index(object.ptr()));
    if (integer.is_valid()) return integer_value(object, integer);
  }
  const auto number = float_of(object);
  if (number && Py_TYPE(object.ptr())->tp_name == std::string_view("decimal.Decimal")) {
    const nb::object text = attempt(PyObject_Str(object.ptr()));
    if (text.is_valid()) return written_number(text_of(text), *number);
  }
  return number ? std::optional(Value::float64(*number)) : std::nullopt;
}

// Calls `add` for the items of a sequence until it returns false, and returns whether it never has.
bool add_items(nb::handle sequence, auto add) {
  PyObject* const items = sequence.ptr();
  if (PyList_Check(items) || PyTuple_Check(items)) {
    for (Py_ssize_t i = 0; i < PySequence_Fast_GET_SIZE(items); ++i) {
      if (!add(nb::handle(PySequence_Fast_GET_ITEM(items, i)))) return false;
    }
    return true;
  }
  // By its length, since iterating over an object that answers to every index never ends.
  Py_ssize_t left = PySequence_Size(items);
  if (left < 0) return forget_error(), false;
  const nb::object iterator = attempt(PyObject_GetIter(items));
  if (!iterator.is_valid()) return false;
  for (; left > 0; --left) {
    const nb::object item = nb::steal(PyIter_Next(iterator.ptr()));
    if (!item.is_valid() && PyErr_Occurred()) return forget_error(), false;
    if (!item.is_valid()) return true;
    if (!add(nb::handle(item))) return false;
  }
  return true;
}

std::optional<std::string> bytes_of_sequence(nb::handle object) {
  std::string bytes;
  const bool are_bytes = add_items(object, [&](nb::handle item) {
    const nb::object owned = nb::borrow(item), integer = attempt(PyNumber_Index(owned.ptr()));
    int overflow;
    const long byte = integer.is_valid() ? PyLong_AsLongAndOverflow(integer.ptr(), &overflow) : -1;
    bytes += static_cast<char>(byte);
    return byte >= 0 && byte <= UINT8_MAX;
  });
  return are_bytes ? std::optional(std::move(bytes)) : std::nullopt;
}

// The bytes in which the object keeps its items, row by row.
std::optional<std::string> bytes_in_memory(nb::handle object) {
  Py_buffer view;
  if (PyObject_GetBuffer(object.ptr(), &view, PyBUF_FULL_RO) != 0) return forget_error(), std::nullopt;
  const std::unique_ptr<Py_buffer, void (*)(Py_buffer*)> release(&view, PyBuffer_Release);
  if (view.format && std::string_view(view.format).contains('O')) return std::nullopt;  // addresses of objects
  std::string bytes(view.len, '\0');
  if (PyBuffer_ToContiguous(bytes.data(), &view, view.len, 'C') != 0) return forget_error(), std::nullopt;
  return bytes;
}

// Whether the object holds bytes and no numbers. NumPy's `void` would also read as a number if its bytes are digits.
bool is_raw(nb::handle object) {
  PyObject* plain = object.ptr();
  return PyByteArray_Check(plain) || Py_TYPE(plain)->tp_name == std::string_view("numpy.void") ||
         (PyMemoryView_Check(plain) && PyMemoryView_GET_BUFFER(plain)->itemsize == 1);
}

// An array of unsigned integers of one byte.
bool is_array_of_bytes(nb::handle object) {
  if (!is_ndarray(object)) return false;
  Py_buffer view;
  if (PyObject_GetBuffer(object.ptr(), &view, PyBUF_FULL_RO) != 0) return forget_error(), false;
  const bool has_bytes = view.format && view.format == std::string_view("B");
  PyBuffer_Release(&view);
  return has_bytes;
}

std::optional<Value> sequence_value(nb::handle object, Sequences sequences) {
  if (sequences == Sequences::BytesOrVectors) {
    if (is_array_of_bytes(object)) return Value::binary(bytes_in_memory(object).value());
    sequences = Sequences::Vectors;
  }
  const bool is_array = is_ndarray(object), may_be_any = sequences <= Sequences::UncheckedVectors;
  if (sequences >= Sequences::Bytes) {
    std::optional<std::string> bytes;
    if (sequences == Sequences::OwnBytes) bytes = bytes_in_memory(object);
    if (!bytes) bytes = bytes_of_sequence(object);
    if (bytes) return Value::binary(std::move(*bytes));
    if (sequences == Sequences::OwnBytes) return std::nullopt;
  }
  std::optional<std::string> floats;
  if (is_array) floats = floats_of_array(object);
  if (!floats && may_be_any) floats = floats_of_sequence(object);
  if (!floats) return std::nullopt;
  if (sequences == Sequences::Vectors && (floats->empty() || !all_finite(*floats))) {
    raise(PyExc_ValueError, "vector must be non-empty and contain only finite values");
  }
  return Value::fixed_list(std::move(*floats));
}

}  // namespace

std::string class_name(nb::handle object) {
  const nb::object name = attempt(PyType_GetName(Py_TYPE(object.ptr())));
  return name.is_valid() ? std::string(text_of(name)) : "unknown";
}

bool is_boolean(nb::handle object) {
  const std::string_view type = Py_TYPE(object.ptr())->tp_name;
  return PyBool_Check(object.ptr()) || type == "numpy.bool" || type == "numpy.bool_";
}

bool is_ndarray(nb::handle object) {
  const std::string_view type = Py_TYPE(object.ptr())->tp_name;
  return type == "ndarray" || type.ends_with(".ndarray");
}

std::optional<std::string> floats_of_array(nb::handle object) {
  // What are 32-bit floats already is copied once, and without a call into Python.
  if (Py_buffer view; PyObject_GetBuffer(object.ptr(), &view, PyBUF_C_CONTIGUOUS | PyBUF_FORMAT) == 0) {
    std::optional<std::string> floats;
    if (view.format && view.format == std::string_view("f"))
      floats.emplace(static_cast<const char*>(view.buf), view.len);
    PyBuffer_Release(&view);
    if (floats) return floats;
  } else {
    forget_error();
  }
  nb::object step = attempt(PyObject_CallMethod(object.ptr(), "flatten", nullptr));
  if (step.is_valid()) step = attempt(PyObject_CallMethod(step.ptr(), "astype", "s", "float32"));
  if (step.is_valid()) step = attempt(PyObject_CallMethod(step.ptr(), "tobytes", nullptr));
  if (!step.is_valid() || !PyBytes_Check(step.ptr()) || PyBytes_GET_SIZE(step.ptr()) % sizeof(float)) return {};
  return bytes_of(step);
}

std::optional<std::string> floats_of_sequence(nb::handle object) {
  std::string floats;
  const bool are_numbers = add_items(object, [&](nb::handle item) {
    const auto number = PyFloat_CheckExact(item.ptr()) ? PyFloat_AS_DOUBLE(item.ptr()) : float_of(nb::borrow(item));
    const auto narrow = static_cast<float>(number.value_or(0));
    floats.append(reinterpret_cast<const char*>(&narrow), sizeof narrow);
    return number.has_value();
  });
  return are_numbers ? std::optional(std::move(floats)) : std::nullopt;
}

bool all_finite(std::string_view floats) {
  constexpr uint32_t kExponent = 0x7F80'0000;
  uint32_t not_finite = 0;
  for (size_t at = 0; at < floats.size(); at += sizeof(float)) {
    not_finite |= (load<uint32_t>(floats.data() + at) & kExponent) == kExponent;
  }
  return !not_finite;
}

void raise_unsupported(nb::handle object, std::string_view place) {
  raise(PyExc_ValueError, "unsupported Python value of type '", class_name(object),
        "' for a Corvane column; convert it explicitly or pass None to store NULL", place);
}

std::optional<Value> supported_value(nb::handle object, FunctionRef<Sequences()> sequences) {
  PyObject* plain = object.ptr();
  if (plain == Py_None) return Value();
  if (PyLong_CheckExact(plain)) return integer_value(object, object);
  if (PyFloat_CheckExact(plain)) return Value::float64(PyFloat_AS_DOUBLE(plain));
  // Before the protocols of numbers: NumPy's texts have a `__float__`, and "007" is to stay "007".
  if (PyUnicode_Check(plain)) return Value::string(std::string(text_of(object)));
  if (PyBytes_Check(plain)) return Value::binary(bytes_of(object));
  if (is_raw(object)) {
    if (auto bytes = bytes_in_memory(object)) return Value::binary(std::move(*bytes));
  }

  if (auto number = number_value(object)) return number;
  return PySequence_Check(plain) ? sequence_value(object, sequences()) : std::nullopt;
}

Value value_of(nb::handle object, FunctionRef<Sequences()> sequences) {
  std::optional<Value> value = supported_value(object, sequences);
  if (!value) raise_unsupported(object);
  return std::move(*value);
}

}  // namespace corvane
