#include "python/errors.h"

#include <unistd.h>

#include "base/environment.h"
#include "query/executor/hints.h"

namespace corvane {
namespace {

void set_error(PyObject* type, std::string_view message) {
  // A message may quote bytes of a damaged file.
  const nb::object text = nb::steal(PyUnicode_DecodeUTF8(message.data(), std::ssize(message), "replace"));
  const nb::object error = nb::steal(text.is_valid() ? PyObject_CallOneArg(type, text.ptr()) : nullptr);
  if (!error.is_valid()) return;
  if (const std::string_view hint = hint_for(message, /*for_client=*/false); !hint.empty()) {
    // A traceback shows notes after the message, which itself stays what it is everywhere.
    const std::string note = concat("Hint: ", hint);
    if (!nb::steal(PyObject_CallMethod(error.ptr(), "add_note", "s", note.c_str())).is_valid()) return;
  }
  PyErr_SetObject(type, error.ptr());
}

// For daemon threads, until the process is gone.
[[noreturn]] void stay_here() {
  for (;;) pause();
}

}  // namespace

void raise_text(PyObject* type, std::string_view message) {
  set_error(type, message);
  nb::raise_python_error();
}

void raise_error(const Error& error, Work work) {
  if (work == Work::Sql) raise_text(PyExc_RuntimeError, error.message);
  raise_text(error.kind == ErrorKind::UnfitValue         ? PyExc_ValueError
             : error.kind == ErrorKind::WouldBlock       ? PyExc_BlockingIOError
             : error.kind == ErrorKind::PermissionDenied ? PyExc_PermissionError
                                                         : PyExc_OSError,
             error.message);
}

InterpreterLockRelease::InterpreterLockRelease()
    : state_((copy_environment(), PyEval_SaveThread())), delay_(ExitDelay::begin()) {
  if (!delay_) stay_here();
}

InterpreterLockRelease::~InterpreterLockRelease() {
  delay_.reset();
  if (is_exiting()) stay_here();
  // When the interpreter shuts down, it ends a daemon thread that comes back by unwinding its stack. That would end the
  // process at the first frame which must not throw.
  try {
    PyEval_RestoreThread(state_);
  } catch (...) {
    stay_here();
  }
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
