// What tests want to know of text indexes.
#include "storage/engine/fts_index.h"
#include "testing.h"

namespace corvane {
namespace {

const TestingFunctions functions([](nb::module_& module) {
  module.def("fts_build_count", &fts_build_count, "How many text indexes this process has built from rows.");
});

}  // namespace
}  // namespace corvane
