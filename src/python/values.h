// What a Python object is to the engine.
//
// Reading an object can run Python code (`__float__`, `__index__`, `tobytes`), which may change the container in hand
// or call the database. So whoever reads owns the object meanwhile, and holds no lock.
#pragma once

#include "data/value.h"
#include "python/errors.h"

namespace corvane {

std::string class_name(nb::handle object);
// The UTF-8 of a `str`, for as long as that lives.
inline std::string_view text_of(nb::handle text) {
  PyObject* object = text.ptr();
  if (PyUnicode_IS_COMPACT_ASCII(object)) {
    return {static_cast<const char*>(PyUnicode_DATA(object)), static_cast<size_t>(PyUnicode_GET_LENGTH(object))};
  }
  Py_ssize_t size;
  const char* bytes = PyUnicode_AsUTF8AndSize(object, &size);
  if (!bytes) nb::raise_python_error();
  return {bytes, static_cast<size_t>(size)};
}
// Python's or NumPy's.
bool is_boolean(nb::handle object);
bool is_ndarray(nb::handle object);

// `floats_of_array` and `bytes_of_sequence` return `nullopt` for an object of another kind. The items of an array, or
// of a list or tuple of numbers, as packed 32-bit floats.
std::optional<std::string> floats_of_array(nb::handle object);
std::optional<std::string> floats_of_list(nb::handle object);
// The items of a sequence of integers from 0 to 255.
std::optional<std::string> bytes_of_sequence(nb::handle object);

bool all_finite(std::string_view floats);

[[noreturn]] void raise_unsupported(nb::handle object, std::string_view place = "");

// The storing methods agree on all values but sequences.
enum class Sequences : uint8_t {
  Vectors,           // an array, list or tuple is a vector, not empty and finite; other sequences may be bytes
  UncheckedVectors,  // an array, list or tuple is a vector, whatever it holds
  Bytes,             // any sequence of small integers is bytes; else only an array is a vector
};

// Null, Bool, Int64, Float64, String, Binary or FixedList; nothing for an object of any other kind.
std::optional<Value> supported_value(nb::handle object, Sequences sequences);
// The value of an object; ValueError where `supported_value` has none.
Value value_of(nb::handle object, Sequences sequences);

}  // namespace corvane
