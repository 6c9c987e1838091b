#include "testing.h"

#include <arrow/c/bridge.h>

namespace corvane {
namespace {

auto& definitions() {
  static std::vector<void (*)(nb::module_&)> all;
  return all;
}

}  // namespace

TestingFunctions::TestingFunctions(void (*define)(nb::module_&)) { definitions().push_back(define); }

std::pair<SchemaPtr, Batches> import_table(nb::handle table) {
  const auto capsule = nb::cast<nb::capsule>(table.attr("__arrow_c_stream__")());
  const auto reader =
      or_raise(to_result(arrow::ImportRecordBatchReader(static_cast<ArrowArrayStream*>(capsule.data()))));
  return {reader->schema(), or_raise(to_result(reader->ToRecordBatches()))};
}

}  // namespace corvane

NB_MODULE(_testing, module) {
  for (const auto define : corvane::definitions()) define(module);
}
