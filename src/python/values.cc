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
        " is out of range for an Corvane INT64 column (supported range is ", INT64_MIN, "..=", INT64_MAX,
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

std::optional<Value> sequence_value(nb::handle object, Sequences sequences) {
  if (sequences == Sequences::Bytes) {
    if (auto bytes = bytes_of_sequence(object)) return Value::binary(std::move(*bytes));
  }
  std::optional<std::string> floats;
  if (is_ndarray(object)) floats = floats_of_array(object);
  if (!floats && sequences != Sequences::Bytes) floats = floats_of_list(object);
  if (floats) {
    if (sequences == Sequences::Vectors && (floats->empty() || !all_finite(*floats))) {
      raise(PyExc_ValueError, "vector must be non-empty and contain only finite values");
    }
    return Value::fixed_list(std::move(*floats));
  }
  if (sequences == Sequences::Vectors) {
    if (auto bytes = bytes_of_sequence(object)) return Value::binary(std::move(*bytes));
  }
  return std::nullopt;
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

std::optional<std::string> floats_of_list(nb::handle object) {
  PyObject* list = object.ptr();
  if (!PyList_Check(list) && !PyTuple_Check(list)) return std::nullopt;
  std::string floats;
  floats.reserve(PySequence_Fast_GET_SIZE(list) * sizeof(float));
  for (Py_ssize_t i = 0; i < PySequence_Fast_GET_SIZE(list); ++i) {
    PyObject* item = PySequence_Fast_GET_ITEM(list, i);
    const auto number = PyFloat_CheckExact(item) ? PyFloat_AS_DOUBLE(item) : float_of(nb::borrow(item));
    if (!number) return std::nullopt;
    const auto narrow = static_cast<float>(*number);
    floats.append(reinterpret_cast<const char*>(&narrow), sizeof narrow);
  }
  return floats;
}

std::optional<std::string> bytes_of_sequence(nb::handle object) {
  PyObject* sequence = object.ptr();
  if (PyByteArray_Check(sequence)) return std::string(PyByteArray_AS_STRING(sequence), PyByteArray_GET_SIZE(sequence));
  if (PyUnicode_Check(sequence) || !PySequence_Check(sequence)) return std::nullopt;
  // By its length, since iterating over an object that answers to every index never ends.
  const Py_ssize_t size = PySequence_Size(sequence);
  if (size < 0) return forget_error(), std::nullopt;
  std::string bytes;
  for (Py_ssize_t i = 0; i < size; ++i) {
    nb::object item = attempt(PySequence_GetItem(sequence, i));
    if (item.is_valid()) item = attempt(PyNumber_Index(item.ptr()));
    int overflow;
    const long byte = item.is_valid() ? PyLong_AsLongAndOverflow(item.ptr(), &overflow) : -1;
    if (byte < 0 || byte > UINT8_MAX) return std::nullopt;
    bytes += static_cast<char>(byte);
  }
  return bytes;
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
        "' for an Corvane column; convert it explicitly or pass None to store NULL", place);
}

std::optional<Value> supported_value(nb::handle object, Sequences sequences) {
  PyObject* plain = object.ptr();
  if (plain == Py_None) return Value();
  if (PyLong_CheckExact(plain)) return integer_value(object, object);
  if (PyFloat_CheckExact(plain)) return Value::float64(PyFloat_AS_DOUBLE(plain));
  // Before the protocols of numbers: NumPy's texts have a `__float__`, and "007" is to stay "007".
  if (PyUnicode_Check(plain)) return Value::string(std::string(text_of(object)));
  if (PyBytes_Check(plain)) return Value::binary(bytes_of(object));

  if (auto number = number_value(object)) return number;
  return sequence_value(object, sequences);
}

Value value_of(nb::handle object, Sequences sequences) {
  std::optional<Value> value = supported_value(object, sequences);
  if (!value) raise_unsupported(object);
  return std::move(*value);
}

}  // namespace corvane
