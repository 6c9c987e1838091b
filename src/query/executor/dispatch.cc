#include "query/executor/dispatch.h"

#include "query/executor/bind/cte.h"
#include "query/executor/bind/query.h"
#include "query/executor/context/table_names.h"
#include "query/executor/ddl/alter_table.h"
#include "query/executor/ddl/create_fts_index.h"
#include "query/executor/ddl/create_index.h"
#include "query/executor/ddl/create_table.h"
#include "query/executor/ddl/create_view.h"
#include "query/executor/ddl/drop_table.h"
#include "query/executor/dml/copy_from.h"
#include "query/executor/dml/copy_to.h"
#include "query/executor/dml/create_table_as.h"
#include "query/executor/dml/delete.h"
#include "query/executor/dml/insert.h"
#include "query/executor/dml/update.h"
#include "query/executor/explain/explain.h"
#include "query/executor/transaction_statements.h"
#include "query/executor/utility/analyze.h"
#include "query/executor/utility/pragma.h"
#include "query/executor/utility/show.h"
#include "query/executor/utility/variables.h"
#include "query/parser/classify.h"

namespace corvane {
namespace {

// Each handler is declared in the header of its statement. A kind that has none doesn't compile.
Result<QueryOutput> dispatch(const auto& statement, Execution& execution) { return run(statement, execution); }

Result<QueryOutput> dispatch(const OneOf<statement::Select, statement::Union> auto&, Execution&) {
  return unsupported("Statement type not supported");  // `execute_statement` runs queries itself
}

Result<QueryOutput> dispatch(const statement::Cte& entry, Execution& execution) {
  Execution inside = with_entry(entry, execution);
  return execute_statement(*entry.main, inside);
}

Result<QueryOutput> dispatch(const statement::Explain& explain, Execution& execution) {
  return run(explain, execution, execute_statement);
}

// A temporary table is not chosen: rows that the program stores next would go with it.
Result<QueryOutput> create_and_choose(const auto& create, Execution& execution) {
  QueryOutput output = TRY(run(create, execution));
  if (!find_temporary_table(create.table, *execution.session.state())) {
    execution.session.update([&](SessionState& state) { state.table = create.table; });
  }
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
