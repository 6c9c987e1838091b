// The table of sources.
#include <ranges>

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

// Parquet's lists of floats are text. A distance would have to read each number from it, so twins have them packed.
ExternalFilePtr with_packed_lists(const ExternalFile& file) {
  const int width = file.schema()->num_fields();
  const std::vector<TypePtr> wanted(width, packed_list_type());
  ExternalFilePtr twins = file.with_twins(wanted);
  const auto differs = [&](int column) {
    return !twins->schema()->field(width + column)->type()->Equals(*file.schema()->field(column)->type());
  };
  return std::ranges::any_of(std::views::iota(0, width), differs) ? twins : nullptr;
}

Result<BoundQuery> bind_file(const FileSpec& spec, const Binding& binding) {
  ExternalFilePtr file = TRY(open_file(spec, binding.execution, binding.file_needs));
  const SchemaPtr named = file->schema();
  if (binding.twin_types) {
    file = file->with_twins(*binding.twin_types);
    for (int column = 0; column < named->num_fields(); ++column) {
      (*binding.twin_types)[column] = logical_type(file->schema()->field(named->num_fields() + column)->type());
    }
  }
  const ExternalFilePtr packed =
      spec.format == FileFormat::Parquet && !binding.twin_types ? with_packed_lists(*file) : nullptr;
  if (packed) file = packed;
  const auto scanner = [file, &context = binding.context()](ScanRequest request) -> Result<SourcePtr> {
    return counted(TRY(file->scan(std::move(request))), context);
  };
  BoundQuery bound = with_columns_of(*named, scanned(file->schema(), scanner));
  bound.file_columns = named->num_fields();
  for (OutputColumn& column : bound.columns) {
    const int twin = named->num_fields() + column.column;
    if (packed && !file->schema()->field(twin)->type()->Equals(*named->field(column.column)->type())) {
      column.packed = twin;
    }
  }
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
