#include "query/executor/session.h"

#include "data/array_value.h"
#include "data/concatenation.h"
#include "query/executor/bind/query.h"
#include "query/executor/context/statement_state.h"
#include "query/executor/dispatch.h"
#include "query/executor/files/file_source.h"
#include "query/executor/transaction_statements.h"
#include "query/parser/classify.h"
#include "query/parser/statement_cache.h"

namespace corvane {
namespace {

// The statement that acts on the database, behind WITH and EXPLAIN ANALYZE.
const SqlStatement& acting_part(const SqlStatement& statement) {
  const SqlStatement& main = behind_with(statement);
  const auto* explain = main.get_if<statement::Explain>();
  return explain && explain->analyze ? acting_part(*explain->stmt) : main;
}

bool is_plain_scan(const SqlStatement& statement) {
  const auto* query = statement.get_if<statement::Select>();
  if (!query) return false;
  const SelectStatement& select = query->select;
  const auto is_plain = [](const SelectColumn& item) { return item.is<item::All>() || item.is<item::Column>(); };
  return select.from && select.from->is<from::Table>() && std::ranges::all_of(select.columns, is_plain) &&
         select == SelectStatement{.columns = select.columns, .from = select.from, .where_clause = select.where_clause};
}

Result<uint64_t> deliver(BatchSource& rows, QueryContext& context, FunctionRef<Result<Flow>(const BatchPtr&)> consume) {
  uint64_t delivered = 0;
  TRY(for_each_batch(rows, context, [&](const BatchPtr& batch) -> Result<Flow> {
    delivered += batch->num_rows();
    return consume(TRY(exported_as_one(*rows.schema(), {batch})));
  }));
  if (delivered == 0) TRY(consume(TRY(arrow::RecordBatch::MakeEmpty(exported_schema(*rows.schema())))));
  return delivered;
}

}  // namespace

Session::Session(SessionState state) : state_(std::move(state)) {}

Result<QueryOutput> Session::run(FunctionRef<Result<QueryOutput>(Execution&)> body) try {
  QueryContext context;
  StatementState statement;
  Execution execution{state_, state(), context, statement};
  context.variables = execution.state->variables;
  for (;;) {
    Result<QueryOutput> output = body(execution);
    if (output || !statement.may_run_again || !correct_guessed_types(output.error(), execution)) return output;
  }
} catch (...) {
  return from_current_exception();
}

Result<QueryOutput> Session::execute(const SqlStatement& statement) {
  return run([&](Execution& execution) {
    execution.statement.text = &statement;
    return run_in_turn(acting_part(statement), execution, [&] { return execute_statement(statement, execution); });
  });
}

Result<QueryOutput> Session::execute(std::span<const SqlStatement> statements) {
  if (statements.empty()) return invalid_input("No statement to execute");
  for (const SqlStatement& statement : statements.first(statements.size() - 1)) TRY(execute(statement));
  return execute(statements.back());
}

Result<QueryOutput> Session::execute_sql(std::string_view sql) {
  const ParsedStatements statements = TRY(parse_cached(sql));
  return execute(*statements);
}

ScanOutcome<uint64_t> Session::stream(std::string_view sql, FunctionRef<Result<Flow>(const BatchPtr&)> consume) {
  const Result<ParsedStatements> statements = parse_cached(sql);
  if (!statements || (*statements)->size() != 1 || !is_plain_scan((*statements)->front())) return std::nullopt;
  const SqlStatement& query = (*statements)->front();
  const QueryOutput delivered = TRY(run([&](Execution& execution) {
    execution.statement.text = &query;
    return run_in_turn(query, execution, [&]() -> Result<QueryOutput> {
      const SourcePtr rows = TRY(open_query(query, execution));
      const auto pass_on = [&](const BatchPtr& batch) {
        execution.statement.may_run_again = false;  // what has been delivered cannot be taken back
        return consume(batch);
      };
      return QueryOutput::affected(TRY(deliver(*rows, execution.context, pass_on)));
    });
  }));
  return delivered.rows_affected();
}

}  // namespace corvane
