// What a Python object is to the engine.
//
// Reading an object can run Python code (`__float__`, `__index__`, `tobytes`), which may change the container in hand
// or call the database. So whoever reads owns the object meanwhile, and holds no lock.
#pragma once

#include "base/functional.h"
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

// The items of an array, or of another sequence of numbers, as packed 32-bit floats. `nullopt` for any other object.
std::optional<std::string> floats_of_array(nb::handle object);
std::optional<std::string> floats_of_sequence(nb::handle object);

bool all_finite(std::string_view floats);

[[noreturn]] void raise_unsupported(nb::handle object, std::string_view place = "");

// What a sequence of numbers is, such as a list, an array or a column of a frame. Its numbers alone don't tell.
enum class Sequences : uint8_t {
  BytesOrVectors,    // the bytes of an array of bytes, else as for `Vectors`
  Vectors,           // a vector, not empty and finite
  UncheckedVectors,  // a vector, whatever it holds
  Arrays,            // a vector if it is an array, else nothing
  Bytes,             // bytes if all are integers from 0 to 255, else as for `Arrays`
  OwnBytes,          // the bytes of an array as they lie in memory; else bytes or nothing
};

// Null, Bool, Int64, Float64, String, Binary or FixedList; nothing for an object of any other kind. `sequences` is only
// called for a sequence.
std::optional<Value> supported_value(nb::handle object, FunctionRef<Sequences()> sequences);
// The value of an object; ValueError where `supported_value` has none.
Value value_of(nb::handle object, FunctionRef<Sequences()> sequences);

}  // namespace corvane
