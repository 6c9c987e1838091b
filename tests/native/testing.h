// The module `corvane._testing`: what tests and benchmarks need of the engine and `CorvStorage` does not offer.
#pragma once

#include <nanobind/nanobind.h>
#include <nanobind/stl/string.h>

#include "data/arrays.h"

namespace corvane {

namespace nb = nanobind;

// A file adds its functions with `const TestingFunctions its_functions([](nb::module_& module) { module.def(...); });`
struct TestingFunctions {
  explicit TestingFunctions(void (*define)(nb::module_&));
};

// The value, or a RuntimeError.
template <class T>
T or_raise(Result<T> result) {
  if (!result) throw std::runtime_error(result.error().message);
  return detail::value_of(result);
}

// From anything with `__arrow_c_stream__`.
std::pair<SchemaPtr, Batches> import_table(nb::handle table);

}  // namespace corvane
