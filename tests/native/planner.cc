#include "query/planner/rewrites.h"

#include "testing.h"

namespace corvane {
namespace {

const TestingFunctions planner_functions([](nb::module_& module) {
  module.def("set_rewrites", [](bool enabled) { detail::rewrites_enabled = enabled; });
});

}  // namespace
}  // namespace corvane
