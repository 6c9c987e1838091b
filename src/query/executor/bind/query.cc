#include "query/executor/bind/query.h"

#include "query/executor/bind/binding.h"
#include "query/executor/bind/decorrelation.h"
#include "storage/schema.h"

namespace corvane {
namespace {

bool keeps_columns_of_file(const SelectStatement& select) {
  const bool reads_file =
      select.from && (select.from->is<from::DirectFile>() || select.from->is<from::TableFunction>());
  return reads_file && select.joins.empty() && !select.distinct && !select.distinct_on && !has_groups(select);
}

bool is_id(const OutputColumn& column) { return column.name == kIdColumn; }

}  // namespace

Result<SourcePtr> open_query(const SqlStatement& query, Execution& execution) {
  return open(TRY(bind_query(query, {execution})));
}

Result<SourcePtr> open_query_for(const SqlStatement& query, FunctionRef<Result<std::vector<TypePtr>>(Names)> types_of,
                                 Execution& execution) {
  const auto* statement = query.get_if<statement::Select>();
  if (!statement || !keeps_columns_of_file(statement->select)) return open_query(query, execution);

  // Without its clauses, the query tells which of its columns are the file's.
  const SelectStatement bare{.columns = statement->select.columns, .from = statement->select.from};
  Binding binding{execution};
  const int width = TRY(bind_source(*bare.from, binding.inside_source(bare))).columns.size();
  BoundQuery bound = TRY(bind_select(bare, binding));
  std::erase_if(bound.columns, is_id);
  const Result<std::vector<TypePtr>> targets = types_of(schema_of(bound)->field_names());
  if (!targets || targets->size() != bound.columns.size()) return open_query(query, execution);
  std::vector<TypePtr> wanted(width);
  for (size_t index = 0; index < targets->size(); ++index) {
    const int column = bound.columns[index].column;
    if (column < width && !wanted[column]) wanted[column] = (*targets)[index];
  }

  std::vector<TypePtr> types = wanted;
  binding.twin_types = &types;
  bound = TRY(bind_query(query, binding));
  auto target = targets->begin();
  for (OutputColumn& output : bound.columns) {
    if (is_id(output)) continue;
    const int column = output.column;
    if (const TypePtr& type = *target++; column >= width || wanted[column] != type) continue;
    output.type = types[column];
    output.column += width;
  }
  return open(bound);
}

Result<QueryOutput> run_query(const SqlStatement& query, Execution& execution) {
  const SourcePtr rows = TRY(open_query(query, execution));
  KeptRows kept(execution.context);
  return QueryOutput(rows->schema(), TRY(collect(*rows, execution.context, kept)));
}

Result<SourcePtr> open_named(std::string_view name, Execution& execution) {
  return open(TRY(bind_named_source(name, {execution})));
}

Scope statement_scope(std::string_view qualifier, const arrow::Schema& schema, Execution& execution) {
  Scope scope = Binding{execution}.scope();
  const std::string table(unqualified(qualifier));
  for (int index = 0; index < schema.num_fields(); ++index) {
    const arrow::Field& field = *schema.field(index);
    scope.add({std::string(qualifier), field.name(), logical_type(field.type()), index, table});
  }
  return scope;
}

}  // namespace corvane
