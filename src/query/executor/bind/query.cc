#include "query/executor/bind/query.h"

#include "query/ast/tree_walk.h"

namespace corvane {
namespace {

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

Result<SourcePtr> open_query_for(const SqlStatement& query, Destination destination, Execution& execution) {
  destination.types_literals = has_long_number(query) || has_untyped_item(query);
  Binding binding{execution};
  binding.destination = &destination;
  return open(TRY(bind_query(query, binding)));
}

Result<QueryOutput> run_query(const SqlStatement& query, Execution& execution) {
  return run_query(TRY(bind_query(query, {execution})), execution);
}

Result<QueryOutput> run_query(const BoundQuery& query, Execution& execution) {
  const SourcePtr rows = TRY(open(query));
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
