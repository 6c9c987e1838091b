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

// Whether an item of the select list is a text that takes the type of its place.
bool has_untyped_item(const SqlStatement& query) {
  if (const auto* both = query.get_if<statement::Union>()) {
    return has_untyped_item(*both->compound.left) || has_untyped_item(*both->compound.right);
  }
  const auto* statement = query.get_if<statement::Select>();
  return statement && std::ranges::any_of(statement->select.columns, [](const SelectColumn& item) {
           const auto* computed = item.get_if<item::Expression>();
           const auto* literal = computed ? computed->expr.get_if<expr::Literal>() : nullptr;
           return literal && literal->value.is_untyped();
         });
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
  const bool has_open_literals = has_long_number(query) || has_untyped_item(query);
  if (!reads_file && !has_open_literals) return open_query(query, execution);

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
  std::vector<TypePtr> stored;
  for (auto next = targets->begin(); const OutputColumn& output : bound.columns) {
    const TypePtr type = is_dropped(output) ? arrow::null() : *next++;
    const bool is_of_file = output.column < width;
    stored.push_back(is_of_file ? nullptr : type);
    // A file's column may go into several. Its number does for the others, but a text is what was written.
    const bool keeps_spelling = type->id() == arrow::Type::STRING && output.type->id() != arrow::Type::STRING;
    if (is_of_file && !is_dropped(output) && (!wanted[output.column] || keeps_spelling)) wanted[output.column] = type;
  }

  std::vector<TypePtr> types = wanted;
  if (width > 0) binding.twin_types = &types;
  if (has_open_literals) binding.targets = &stored;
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
