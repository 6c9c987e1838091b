#include "query/executor/bind/query.h"

#include "query/ast/tree_walk.h"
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

// Whether a literal has more digits than a float holds.
bool has_long_number(const auto& node) {
  if constexpr (std::same_as<decltype(node), const SqlExpr&>) {
    const auto* literal = node.template get_if<expr::Literal>();
    if (literal && literal->value.is_decimal()) return true;
  }
  bool found = false;
  for_each_child(node, [&](const TreeLevel auto& child) { found = found || has_long_number(child); });
  return found;
}

}  // namespace

Result<SourcePtr> open_query(const SqlStatement& query, Execution& execution) {
  return open(TRY(bind_query(query, {execution})));
}

Result<SourcePtr> open_query_for(const SqlStatement& query, FunctionRef<Result<std::vector<TypePtr>>(Names)> types_of,
                                 bool with_ids, Execution& execution) {
  const auto is_dropped = [&](const OutputColumn& column) { return !with_ids && is_id(column); };
  const auto* statement = query.get_if<statement::Select>();
  const bool reads_file = statement && keeps_columns_of_file(statement->select);
  const bool has_digits = has_long_number(query);
  if (!reads_file && !has_digits) return open_query(query, execution);

  // Without its clauses, the query tells which of its columns are the file's.
  SelectStatement bare;
  if (reads_file) bare = {.columns = statement->select.columns, .from = statement->select.from};
  Binding binding{execution};
  BoundQuery bound = TRY(reads_file ? bind_select(bare, binding) : bind_query(query, binding));
  const int width = reads_file ? bound.file_columns : 0;
  Names names = schema_of(bound)->field_names();
  if (!with_ids) std::erase(names, kIdColumn);
  const Result<std::vector<TypePtr>> targets = types_of(names);
  if (!targets || targets->size() != names.size()) return open_query(query, execution);
  std::vector<TypePtr> wanted(width);
  std::vector<bool> texts;
  for (auto next = targets->begin(); const OutputColumn& output : bound.columns) {
    const TypePtr type = is_dropped(output) ? arrow::null() : *next++;
    const bool is_of_file = output.column < width;
    texts.push_back(!is_of_file && type->id() == arrow::Type::STRING);
    // A file's column may go into several. Its number does for the others, but a text is what was written.
    const bool keeps_spelling = type->id() == arrow::Type::STRING && output.type->id() != arrow::Type::STRING;
    if (is_of_file && !is_dropped(output) && (!wanted[output.column] || keeps_spelling)) wanted[output.column] = type;
  }

  std::vector<TypePtr> types = wanted;
  if (width > 0) binding.twin_types = &types;
  if (has_digits) binding.texts = &texts;
  bound = TRY(bind_query(query, binding));
  auto target = targets->begin();
  for (OutputColumn& output : bound.columns) {
    if (is_dropped(output)) continue;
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
