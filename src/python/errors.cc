#include "python/errors.h"

namespace corvane {
namespace {

void set_error(PyObject* type, std::string_view message) {
  // A message may quote bytes of a damaged file.
  const nb::object text = nb::steal(PyUnicode_DecodeUTF8(message.data(), std::ssize(message), "replace"));
  if (text.is_valid()) PyErr_SetObject(type, text.ptr());
}

}  // namespace

void raise_text(PyObject* type, std::string_view message) {
  set_error(type, message);
  nb::raise_python_error();
}

void raise_error(const Error& error, Work work) {
  if (work == Work::Sql) raise_text(PyExc_RuntimeError, error.message);
  raise_text(error.kind == ErrorKind::UnfitValue ? PyExc_ValueError : PyExc_OSError, error.message);
}

void set_python_error() noexcept {
  try {
    throw;
  } catch (nb::python_error& error) {
    error.restore();
  } catch (const std::bad_alloc&) {
    PyErr_NoMemory();
  } catch (...) {
    set_error(PyExc_RuntimeError, from_current_exception().error().message);
  }
}

}  // namespace corvane
