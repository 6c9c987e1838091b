#include "query/executor/statements.h"

#include "base/unicode.h"
#include "query/classify.h"
#include "query/executor/common_tables.h"
#include "query/executor/query.h"
#include "query/executor/table_names.h"

namespace corvane {
namespace {

Result<QueryOutput> change_variables(Execution& execution, FunctionRef<void(Variables&)> change) {
  execution.session.update([&](SessionState& state) {
    Variables variables = state.variables ? *state.variables : Variables();
    change(variables);
    state.variables = std::make_shared<const Variables>(std::move(variables));
  });
  return QueryOutput::affected(0);
}

template <class Kind>
Result<QueryOutput> dispatch(const Kind& statement, Execution& execution) {
  if constexpr (requires { run(statement, execution); }) {
    return run(statement, execution);
  } else {
    return unsupported("Statement type not supported");
  }
}

Result<QueryOutput> dispatch(const statement::Cte& entry, Execution& execution) {
  Execution inside = with_entry(entry, execution);
  return execute_statement(*entry.main, inside);
}

Result<QueryOutput> dispatch(const statement::SetVariable& set, Execution& execution) {
  return change_variables(execution, [&](Variables& variables) { variables[unicode_lower(set.name)] = set.value; });
}

Result<QueryOutput> dispatch(const statement::ResetVariable& reset, Execution& execution) {
  return change_variables(execution, [&](Variables& variables) { variables.erase(unicode_lower(reset.name)); });
}

Result<QueryOutput> create_and_choose(const auto& create, Execution& execution) {
  QueryOutput output = TRY(run(create, execution));
  execution.session.update([&](SessionState& state) { state.table = create.table; });
  return output;
}

Result<QueryOutput> dispatch(const statement::CreateTable& create, Execution& execution) {
  return create_and_choose(create, execution);
}

Result<QueryOutput> dispatch(const statement::CreateTableAs& create, Execution& execution) {
  return create_and_choose(create, execution);
}

Result<QueryOutput> dispatch(const statement::DropTable& drop, Execution& execution) {
  // As names meant it before: afterwards that of a temporary table leads to the stored one that it hid.
  const OptionalName& current = execution.state->table;
  const bool drops_current = current && same_table(*current, drop.table, *execution.state);
  QueryOutput output = TRY(run(drop, execution));
  if (drops_current) {
    execution.session.update([&](SessionState& state) {
      if (state.table == current) state.table.reset();
    });
  }
  return output;
}

}  // namespace

Result<QueryOutput> execute_statement(const SqlStatement& statement, Execution& execution) {
  if (is_query(statement)) return run_query(statement, execution);
  return statement.visit([&](const auto& kind) { return dispatch(kind, execution); });
}

}  // namespace corvane
