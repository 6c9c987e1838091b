// Arrow tables into the engine, the way that imports take.
#include "storage/engine/database.h"
#include "storage/engine/write_rows.h"
#include "testing.h"

namespace corvane {
namespace {

Status append(const Path& path, BatchSource& rows) {
  WriteScope scope = TRY(WriteScope::begin(open_table(path), DurabilityLevel::Fast));
  const auto accept = [](auto&...) { return Status(); };
  TRY(write_stream(scope, rows, QueryContext(), {.add_columns = true}, accept, accept));
  return {};
}

const TestingFunctions arrow_input_functions([](nb::module_& module) {
  module.def(
      "append_arrow",
      [](std::string path, nb::handle table) {
        const auto [schema, batches] = import_table(table);
        or_raise(append(path, *source_of(schema, batches)));
      },
      "Appends the rows in one streamed write, without a look at constraints.");
});

}  // namespace
}  // namespace corvane
