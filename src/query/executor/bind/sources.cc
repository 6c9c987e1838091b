// The table of sources.
#include "data/external_types.h"
#include "query/ast/tree_walk.h"
#include "query/executor/bind/binding.h"
#include "query/executor/bind/cte.h"
#include "query/executor/bind/nearest_rows.h"
#include "query/executor/context/table_names.h"
#include "query/executor/files/file_source.h"

namespace corvane {
namespace {

// The body of a view sees nothing of the statement around it.
Result<BoundQuery> bind_view(const SqlStatement& body, const Binding& mention) {
  Binding binding = TRY(mention.deeper(measure(&body).depth));
  binding.execution.common_tables = nullptr;
  binding.outer = nullptr;
  return bind_query(body, binding);
}

Result<BoundQuery> bind_file(const FileSpec& spec, const Binding& binding) {
  FileSource source = TRY(open_file(spec, binding.execution, binding.file_needs));
  // Parquet's lists of floats are text. A distance would have to read each number from it, so it has them packed.
  std::vector<TypePtr> types = binding.file_types;
  if (spec.format == FileFormat::Parquet) types.push_back(packed_list_type());
  source.file = source.file->read_as(types);
  const ExternalFile& file = *source.file;
  const auto type_of = [&](int column) { return file.schema()->field(column)->type(); };
  BoundQuery bound{.file = source.file};
  for (const int column : source.columns) {
    const std::optional<int> packed = file.column_as(column, packed_list_type());
    const bool is_packed = packed && !type_of(*packed)->Equals(*type_of(column));
    bound.columns.push_back({.name = file.schema()->field(column)->name(),
                             .type = logical_type(type_of(column)),
                             .column = column,
                             .packed = is_packed ? *packed : -1});
  }
  bound.rows = scanned(file.schema(), [source, &context = binding.context()](ScanRequest request) -> Result<SourcePtr> {
    return counted(TRY(source.scan(std::move(request))), context);
  });
  return bound;
}

}  // namespace

Result<BoundQuery> bind_named_source(std::string_view name, const Binding& binding) {
  if (std::optional<BoundQuery> entry = TRY(bind_common_table(name, binding))) return std::move(*entry);
  NamedSource source = TRY(resolve_source(name, binding.execution));
  if (source.view) return bind_view(*source.view, binding);
  if (source.temporary) note_route(binding.context(), "cte_batch");
  BoundQuery table =
      with_columns_of(*source.snapshot->arrow_schema(), scanned(source.snapshot, source.table, &binding.context()));
  table.table = std::move(source.table);
  table.snapshot = std::move(source.snapshot);
  table.columns[0].nullable = false;  // `_id`
  return table;
}

Result<BoundQuery> bind_source(const FromItem& source, const Binding& binding) {
  using Bound = Result<BoundQuery>;
  return source.visit(Overloaded{
      [&](const from::Table& table) { return bind_named_source(table.table, binding); },
      [&](const from::Subquery& derived) { return bind_query(*derived.stmt, binding); },
      [&](const from::TableFunction& function) -> Bound {
        note_route(binding.context(), "table_function");
        return bind_file(TRY(file_of(function)), binding);
      },
      [&](const from::DirectFile& direct) -> Bound {
        note_route(binding.context(), "direct_file");
        return bind_file(TRY(table_function_for_file(direct.file)), binding);
      },
      [&](const from::TopkDistance& search) -> Bound {
        note_route(binding.context(), "topk_distance");
        return bind_nearest_rows(search, binding);
      },
      [](const auto&) -> Bound { return invalid_input("LATERAL VIEW requires a base FROM source"); },
  });
}

}  // namespace corvane
