#include "testing.h"

#include <arrow/c/bridge.h>

#include "base/parallel.h"
#include "data/array_value.h"
#include "data/concatenation.h"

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

nb::object export_table(const SchemaPtr& schema, const Batches& batches) {
  Batches pieces(batches.size());
  or_raise(parallel_for(pieces.size(), [&](size_t piece) -> Status {
    pieces[piece] = TRY(exported_as_one(*schema, {batches[piece]}));
    return {};
  }));
  ArrowArrayStream stream;
  const auto reader = or_raise(to_result(arrow::RecordBatchReader::Make(std::move(pieces), exported_schema(*schema))));
  or_raise(to_result(arrow::ExportRecordBatchReader(reader, &stream)));
  const nb::object import_reader = nb::module_::import_("pyarrow").attr("RecordBatchReader").attr("_import_from_c");
  return import_reader(reinterpret_cast<uintptr_t>(&stream)).attr("read_all")();
}

}  // namespace corvane

NB_MODULE(_testing, module) {
  for (const auto define : corvane::definitions()) define(module);
}
