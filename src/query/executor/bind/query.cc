#include "query/executor/bind/query.h"

#include "query/executor/bind/binding.h"

namespace corvane {
Result<SourcePtr> open_query(const SqlStatement& query, Execution& execution) {
  return open(TRY(bind_query(query, {execution})));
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
