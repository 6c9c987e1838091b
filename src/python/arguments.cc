#include "python/arguments.h"

#include "base/numbers.h"
#include "python/values.h"

namespace corvane {
namespace {

PyObject* default_of(std::string_view literal) {
  if (literal == "None") return Py_None;
  if (literal == "...") return Py_Ellipsis;  // the function's own default, which the signature leaves out
  if (literal == "False") return Py_False;
  if (const auto number = parse_integer(literal)) return owned(PyLong_FromLongLong(*number)).release().ptr();
  return nb::str(literal.data() + 1, literal.size() - 2).release().ptr();
}

}  // namespace

void raise_wrong_type(nb::handle object, std::string_view expected) {
  raise(PyExc_TypeError, "'", class_name(object), "' object cannot be converted to '", expected, "'");
}

void read(nb::handle object, bool& out) {
  if (!is_boolean(object)) raise_wrong_type(object, "PyBool");
  out = PyObject_IsTrue(object.ptr()) == 1;
}

void read(nb::handle object, int64_t& out) {
  out = PyLong_AsLongLong(object.ptr());
  if (out == -1 && PyErr_Occurred()) nb::raise_python_error();
}

void read(nb::handle object, uint64_t& out) {
  out = PyLong_AsUnsignedLongLong(owned(PyNumber_Index(object.ptr())).ptr());
  if (out == UINT64_MAX && PyErr_Occurred()) nb::raise_python_error();
}

void read(nb::handle object, uint16_t& out) {
  const auto number = read<int64_t>(object);
  if (!std::in_range<uint16_t>(number)) {
    raise(PyExc_OverflowError, "out of range integral type conversion attempted");
  }
  out = static_cast<uint16_t>(number);
}
void read(nb::handle object, double& out) {
  out = PyFloat_AsDouble(object.ptr());
  if (out == -1 && PyErr_Occurred()) nb::raise_python_error();
}

void read(nb::handle object, std::string_view& out) {
  if (!PyUnicode_Check(object.ptr())) raise_wrong_type(object, "PyString");
  out = text_of(object);
}

void read(nb::handle object, std::string& out) { out = read<std::string_view>(object); }

void read(nb::handle object, PathText& out) {
  const bool is_path = PyObject_HasAttrString(object.ptr(), "__fspath__");
  out.assign(read<std::string_view>(is_path ? owned(PyOS_FSPath(object.ptr())) : nb::borrow(object)));
}

Signature::Signature(std::string_view text, std::string_view description)
    : name_(text.substr(0, text.find('('))), docstring_(concat(text, "\n--\n\n", description)) {
  const std::string_view list = text.substr(name_.size() + 1, text.size() - name_.size() - 2);
  for (const auto piece : std::views::split(list, ',')) {
    const std::string_view parameter = trim({piece.begin(), piece.end()});
    if (parameter == "$self") continue;
    const size_t equals = parameter.find('=');
    parameters_.push_back({std::string(parameter.substr(0, equals)),
                           equals == parameter.npos ? nullptr : default_of(parameter.substr(equals + 1))});
  }
}

void Signature::match(PyObject* const* arguments, size_t positional, PyObject* keywords,
                      std::span<PyObject*> out) const {
  if (positional > out.size()) {
    raise(PyExc_TypeError, name_, "() takes at most ", out.size(), " positional arguments but ", positional,
          " were given");
  }
  for (size_t i = 0; i < out.size(); ++i) out[i] = i < positional ? arguments[i] : nullptr;

  for (Py_ssize_t i = 0; keywords && i < PyTuple_GET_SIZE(keywords); ++i) {
    const auto keyword = read<std::string_view>(PyTuple_GET_ITEM(keywords, i));
    const size_t position = std::ranges::find(parameters_, keyword, &Parameter::name) - parameters_.begin();
    if (position == out.size()) raise(PyExc_TypeError, name_, "() got an unexpected keyword argument '", keyword, "'");
    if (out[position]) raise(PyExc_TypeError, name_, "() got multiple values for argument '", keyword, "'");
    out[position] = arguments[positional + i];
  }

  for (size_t i = positional; i < out.size(); ++i) {
    if (!out[i]) out[i] = parameters_[i].default_value;
    if (!out[i]) raise(PyExc_TypeError, name_, "() missing required argument '", parameters_[i].name, "'");
  }
}

void Signature::match(PyObject* positional, PyObject* keywords, std::span<PyObject*> out) const {
  std::vector<PyObject*> arguments;
  for (nb::handle argument : nb::borrow<nb::tuple>(positional)) arguments.push_back(argument.ptr());
  const nb::dict named = keywords ? nb::borrow<nb::dict>(keywords) : nb::dict();
  for (const auto [name, argument] : named) arguments.push_back(argument.ptr());
  match(arguments.data(), PyTuple_GET_SIZE(positional), nb::tuple(named).ptr(), out);
}

void Signature::raise_naming(size_t parameter, const nb::python_error& error) const {
  if (!error.type().is(PyExc_TypeError) && !error.type().is(PyExc_OverflowError)) throw error;
  raise(error.type().ptr(), "argument '", parameters_[parameter].name, "': ", text_of(nb::str(error.value())));
}

}  // namespace corvane
