// Failures as Python exceptions. Inside `python/` they are thrown; `call_guarded` hands them to the interpreter.
#pragma once

#include <nanobind/nanobind.h>

#include "base/exit.h"
#include "base/result.h"

namespace corvane {

namespace nb = nanobind;

[[noreturn]] void raise_text(PyObject* type, std::string_view message);
[[noreturn]] void raise(PyObject* type, const auto&... pieces) { raise_text(type, concat(pieces...)); }

// What a call was doing decides which exception its failure becomes.
enum class Work : uint8_t {
  Sql,      // RuntimeError
  Storage,  // OSError, but ValueError for a value that does not fit its column
};

[[noreturn]] void raise_error(const Error& error, Work work);

template <class T>
T or_raise(Result<T> result, Work work) {
  if (!result) raise_error(result.error(), work);
  return detail::value_of(result);
}

// Other Python threads go on while it lives.
class InterpreterLockRelease {
 public:
  InterpreterLockRelease();
  ~InterpreterLockRelease();
  InterpreterLockRelease(const InterpreterLockRelease&) = delete;

 private:
  PyThreadState* state_;
  std::optional<ExitDelay> delay_;
};

// Runs `engine_work`, which touches no Python object, while other Python threads go on.
auto without_interpreter_lock(auto&& engine_work) {
  const InterpreterLockRelease released;
  return engine_work();
}

// Runs work that returns a `Result` without the interpreter lock, and raises its error.
auto unlocked(Work work, auto&& engine_work) { return or_raise(without_interpreter_lock(engine_work), work); }

// Takes over a new reference from the C interface; none means that an exception is set.
template <class Object = nb::object>
Object owned(PyObject* object) {
  if (!object) nb::raise_python_error();
  return nb::steal<Object>(object);
}

// Sets the exception that is being handled as the interpreter's.
void set_python_error() noexcept;

// The object that `body` gives as a new reference, or null with an exception set.
PyObject* call_guarded(auto&& body) noexcept {
  try {
    return body().release().ptr();
  } catch (...) {
    set_python_error();
    return nullptr;
  }
}

}  // namespace corvane
