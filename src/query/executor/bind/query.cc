#include "query/executor/bind/query.h"

#include "query/executor/bind/binding.h"
#include "query/executor/context/statement_state.h"

namespace corvane {

Result<SourcePtr> open_query(const SqlStatement& query, Execution& execution) {
  return open(TRY(bind_query(query, {execution})));
}

Result<QueryOutput> run_query(const SqlStatement& query, Execution& execution) {
  const SourcePtr rows = TRY(open_query(query, execution));
  // Any other answer is about as large as the tables that it comes from; that of a join may be their product.
  MemoryReservation reservation(execution.context.budget);
  Batches batches = TRY(collect(*rows, execution.context, {}, execution.statement.joins ? &reservation : nullptr));
  return QueryOutput(rows->schema(), std::move(batches));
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
