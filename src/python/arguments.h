// Makes methods, and functions of the module, from plain functions and their text signatures:
//
//   nb::object retrieve(CorvStorage& self, int64_t id);
//   method<retrieve>("retrieve($self, id)")
//
// nanobind's own functions have no text signature, so `inspect.signature` would know nothing of them.
#pragma once

#include <nanobind/stl/optional.h>
#include <nanobind/stl/pair.h>
#include <nanobind/stl/string.h>
#include <nanobind/stl/string_view.h>
#include <nanobind/stl/vector.h>

#include "python/errors.h"

namespace corvane {

class CorvStorage;
class ScheduledHandle;

// Give the C++ object that a Python object of these classes holds.
void read_self(PyObject* self, CorvStorage*& out);
void read_self(PyObject* self, ScheduledHandle*& out);

// TypeError: `object` is not of the kind `expected`.
[[noreturn]] void raise_wrong_type(nb::handle object, std::string_view expected);

// Reading an argument. A view lives as long as its object.
void read(nb::handle object, bool& out);
void read(nb::handle object, int64_t& out);
void read(nb::handle object, uint64_t& out);
void read(nb::handle object, uint16_t& out);
void read(nb::handle object, double& out);
void read(nb::handle object, std::string_view& out);
void read(nb::handle object, std::string& out);

// A path as text, from a str or an object like `pathlib.Path`.
struct PathText : std::string {};
void read(nb::handle object, PathText& out);

// A dict from str, in its order.
template <class T>
struct EntriesOf : std::vector<std::pair<std::string, T>> {
  using Value = T;
};

template <class T>
T read(nb::handle object) {
  if constexpr (std::is_same_v<T, nb::dict>) {
    if (!PyDict_Check(object.ptr())) raise_wrong_type(object, "PyDict");
    return nb::borrow<nb::dict>(object);
  } else if constexpr (std::is_same_v<T, nb::bytes>) {
    if (!PyBytes_Check(object.ptr())) raise_wrong_type(object, "PyBytes");
    return nb::borrow<nb::bytes>(object);
  } else if constexpr (std::is_same_v<T, nb::list>) {
    if (!PyList_Check(object.ptr())) raise_wrong_type(object, "PyList");
    return nb::borrow<nb::list>(object);
  } else if constexpr (requires { typename T::Value; }) {
    T entries;
    for (const auto [key, value] : read<nb::dict>(object)) {
      entries.emplace_back(read<std::string>(key), read<typename T::Value>(value));
    }
    return entries;
  } else if constexpr (requires(T optional) { optional.has_value(); }) {
    return object.is_none() ? T() : T(read<typename T::value_type>(object));
  } else if constexpr (requires(T list) { list.emplace_back(); }) {
    if (PyUnicode_Check(object.ptr())) raise(PyExc_TypeError, "expected a sequence of items, not a str");
    if (!PySequence_Check(object.ptr())) raise_wrong_type(object, "Sequence");
    T items;
    for (nb::handle item : object) items.push_back(read<typename T::value_type>(item));
    return items;
  } else {
    T value;
    read(object, value);
    return value;
  }
}

// The parameters of a text such as "query($self, where_clause, limit=None)".
class Signature {
 public:
  Signature(std::string_view text, std::string_view description);

  const char* name() const { return name_.c_str(); }
  const char* docstring() const { return docstring_.c_str(); }

  // Gives each parameter its argument or its default. `keywords` is a tuple of names, or null; their values follow the
  // positional arguments.
  void match(PyObject* const* arguments, size_t positional, PyObject* keywords, std::span<PyObject*> out) const;
  // `match` for a tuple of positional arguments and a dict of keywords, or null.
  void match(PyObject* positional, PyObject* keywords, std::span<PyObject*> out) const;

  template <class T>
  T argument(size_t parameter, PyObject* object) const {
    try {
      return read<T>(object);
    } catch (const nb::python_error& error) {
      raise_naming(parameter, error);
    }
  }

 private:
  struct Parameter {
    std::string name;
    PyObject* default_value;  // null when it is required; never released, like the class itself
  };

  [[noreturn]] void raise_naming(size_t parameter, const nb::python_error& error) const;

  std::string name_;
  std::string docstring_;
  std::vector<Parameter> parameters_;
};

namespace detail {

// `Self` is the class of a method, or nothing.
template <auto function, class Return, class Self, class... Parameters>
struct Call {
  static inline const Signature* signature;

  static PyObject* call(PyObject* self, PyObject* const* arguments, Py_ssize_t positional, PyObject* keywords) {
    return call_guarded([&] {
      std::array<PyObject*, sizeof...(Parameters)> objects;
      signature->match(arguments, positional, keywords, objects);
      return convert_and_call(self, objects, std::index_sequence_for<Parameters...>());
    });
  }

  template <size_t... positions>
  static nb::object convert_and_call([[maybe_unused]] PyObject* self, [[maybe_unused]] std::span<PyObject*> objects,
                                     std::index_sequence<positions...>) {
    // Braces read the arguments from left to right.
    std::tuple<std::remove_cvref_t<Parameters>...> values{
        signature->argument<std::remove_cvref_t<Parameters>>(positions, objects[positions])...};
    const auto run = [&] {
      if constexpr (std::is_void_v<Self>) {
        return function(std::move(std::get<positions>(values))...);
      } else {
        Self* object;
        read_self(self, object);
        return function(*object, std::move(std::get<positions>(values))...);
      }
    };
    if constexpr (std::is_void_v<Return>) {
      return run(), nb::none();
    } else if constexpr (std::is_base_of_v<nb::object, Return>) {
      return run();
    } else {
      return nb::cast(run());
    }
  }
};

template <auto function, class = decltype(function)>
struct Method;

template <auto function, class Return, class... Parameters>
struct Method<function, Return (*)(Parameters...)> : Call<function, Return, void, Parameters...> {};

template <auto function, class Return, class Self, class... Parameters>
requires requires(Self* self) { read_self(nullptr, self); }
struct Method<function, Return (*)(Self&, Parameters...)> : Call<function, Return, Self, Parameters...> {};

}  // namespace detail

using Methods = std::vector<PyMethodDef>;

// Once for each function.
template <auto function>
PyMethodDef method(std::string_view text, std::string_view description = "") {
  using Entry = detail::Method<function>;
  Entry::signature = new Signature(text, description);
  return {Entry::signature->name(), reinterpret_cast<PyCFunction>(reinterpret_cast<void (*)()>(Entry::call)),
          METH_FASTCALL | METH_KEYWORDS, Entry::signature->docstring()};
}

// What each file of `bindings/` adds to the class and to the module.
Methods database_methods();
Methods table_methods();
Methods store_methods();
Methods row_methods();
Methods filtered_read_methods();
Methods blob_methods();
Methods sql_methods();
Methods text_search_methods();
Methods temp_table_methods();
Methods vector_methods();
Methods scheduler_functions();
Methods server_functions();

}  // namespace corvane
