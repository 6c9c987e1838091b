#include "query/executor/session.h"

#include "base/cancellation.h"
#include "base/environment.h"
#include "base/idle_memory.h"
#include "base/numbers.h"
#include "base/thread_limit.h"
#include "data/array_value.h"
#include "data/concatenation.h"
#include "data/text_size.h"
#include "query/executor/bind/binding.h"
#include "query/executor/bind/query.h"
#include "query/executor/context/statement_state.h"
#include "query/executor/ddl/create_fts_index.h"
#include "query/executor/dispatch.h"
#include "query/executor/explain/explain.h"
#include "query/executor/files/file_source.h"
#include "query/executor/transaction_statements.h"
#include "query/executor/utility/analyze.h"
#include "query/parser/classify.h"
#include "query/parser/statement_cache.h"
#include "storage/engine/database.h"
#include "storage/engine/idle_tables.h"
#include "storage/engine/temporary_folder.h"
#include "txn/transaction.h"

namespace corvane {
namespace {

bool is_plain_scan(const SqlStatement& statement) {
  const auto* query = statement.get_if<statement::Select>();
  if (!query) return false;
  const SelectStatement& select = query->select;
  const auto is_plain = [](const SelectColumn& item) { return item.is<item::All>() || item.is<item::Column>(); };
  return select.from && select.from->is<from::Table>() && std::ranges::all_of(select.columns, is_plain) &&
         select == SelectStatement{.columns = select.columns, .from = select.from, .where_clause = select.where_clause};
}

// How many threads a query may use, from `CORV_PARALLEL_SCAN`: any number while it is not set, and one when it is no
// number.
size_t query_threads_from_env() {
  const std::optional<std::string> setting = environment_variable("CORV_PARALLEL_SCAN");
  return setting ? std::max<uint64_t>(parse_unsigned(*setting).value_or(1), 1) : SIZE_MAX;
}

Result<uint64_t> deliver(BatchSource& rows, QueryContext& context, FunctionRef<Result<Flow>(const BatchPtr&)> consume) {
  constexpr uint64_t kMostText = 16 << 20;  // each row gets its own
  uint64_t delivered = 0;
  TRY(for_each_batch(rows, context, [&](const BatchPtr& batch) -> Result<Flow> {
    delivered += batch->num_rows();
    Flow flow = Flow::Continue;
    TRY(cut_by_text(batch, kMostText, [&](const BatchPtr& part) -> Status {
      if (flow == Flow::Continue) flow = TRY(consume(TRY(exported_as_one(*rows.schema(), {part}))));
      return {};
    }));
    return flow;
  }));
  if (delivered == 0) TRY(consume(TRY(arrow::RecordBatch::MakeEmpty(exported_schema(*rows.schema())))));
  return delivered;
}

SessionState with_temporary_folder(SessionState state) {
  if (!state.temporary_folder) state.temporary_folder = std::make_shared<TemporaryFolder>(state.root);
  return state;
}

// Outlives the memory of a query.
struct AfterQuery {
  ~AfterQuery() { release_memory_when_idle(); }
};

}  // namespace

Session::Session(SessionState state) : state_(with_temporary_folder(std::move(state))) {}

Result<QueryOutput> Session::run(FunctionRef<Result<QueryOutput>(Execution&)> body) try {
  const AfterQuery after;
  QueryContext context;
  StatementState statement;
  Execution execution{state_, state(), context, statement};
  context.variables = execution.state->variables;
  context.cancelled = execution.state->cancelled;
  const CancelledBy canceller(context.cancelled);
  for (;;) {
    Result<QueryOutput> output = body(execution);
    if (output || !statement.may_run_again) return output;
    if (!open_missing_text_index(execution) && !correct_guesses(output.error(), execution)) return output;
    // It runs again with all tables as they are then. Locks that it took for these are gone.
    statement.sources.clear();
    statement.moment.emplace();
  }
} catch (...) {
  return from_current_exception();
}

Result<QueryOutput> Session::run(const SqlStatement& statement, FunctionRef<Result<QueryOutput>(Execution&)> body) {
  const SqlStatement& acting = acting_part(statement);
  const ThreadLimit limit(is_query(acting) ? query_threads_from_env() : SIZE_MAX);
  return run([&](Execution& execution) {
    execution.statement.tree = &statement;
    return run_in_turn(acting, execution, [&] { return body(execution); });
  });
}

Result<QueryOutput> Session::execute(const SqlStatement& statement) {
  return run(statement, [&](Execution& execution) { return execute_statement(statement, execution); });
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

Result<SchemaPtr> Session::describe(const SqlStatement& statement) {
  const auto bind = [&](Execution& execution) -> Result<QueryOutput> {
    execution.statement.only_described = true;
    return QueryOutput(schema_of(TRY(bind_query(statement, {execution}))), {});
  };
  switch (traits_of(statement).answer) {
    case StatementTraits::Count:
      return QueryOutput::affected(0).schema();
    case StatementTraits::Query:
      return TRY(run(statement, bind)).schema();
    case StatementTraits::Listing:
      return TRY(execute(statement)).schema();
    case StatementTraits::Plan:
      return explain_schema();
    case StatementTraits::Statistics:
      return analyze_schema();
    case StatementTraits::IndexStatus:
      return fts_status_schema();
  }
  std::unreachable();
}

ScanOutcome<uint64_t> Session::stream(std::string_view sql, FunctionRef<Result<Flow>(const BatchPtr&)> consume) {
  const Result<ParsedStatements> seen = parse_cached(sql, ParsedFor::Look);
  if (!seen || (*seen)->size() != 1 || !is_plain_scan((*seen)->front())) return std::nullopt;
  const ParsedStatements statements = TRY(parse_cached(sql));
  const SqlStatement& query = statements->front();
  const QueryOutput delivered = TRY(run(query, [&](Execution& execution) -> Result<QueryOutput> {
    SourcePtr rows = TRY(open_query(query, execution));
    // A view may read a file, and then only the last row shows that no guess about it was wrong.
    if (!execution.statement.files.empty()) rows = source_of(rows->schema(), TRY(collect(*rows, execution.context)));
    const auto pass_on = [&](const BatchPtr& batch) {
      execution.statement.may_run_again = false;  // what has been delivered cannot be taken back
      return consume(batch);
    };
    return QueryOutput::affected(TRY(deliver(*rows, execution.context, pass_on)));
  }));
  return delivered.rows_affected();
}

void Session::drop_temporary_tables() {
  const std::shared_ptr<const SessionState> before = state();
  Transaction* const transaction = before->transaction.get();
  if (transaction && !before->temporary_tables.empty()) {  // else nobody need wait for a statement of another thread
    if (const Result<Transaction::Turn> turn = transaction->take_turn()) {
      for (const auto& [name, path] : before->temporary_tables) transaction->table_cleared(path);
    }
  }
  state_.update([&](SessionState& state) {
    if (state.table && state.temporary_tables.contains(*state.table)) state.table.reset();
    if (state.temp_dir.empty()) state.temporary_tables.clear();
  });
  state()->temporary_folder->remove();
}

SessionState state_for_directory(std::string_view directory) {
  const Path root = root_of((Path(directory) / kServedTable).native());
  watch_idle_tables();
  return {.root = root, .directory = root, .table = std::string(kServedTable)};
}

Result<QueryOutput> execute_apart(SessionState state, std::string_view sql) {
  Session session(std::move(state));
  Result<QueryOutput> output = session.execute_sql(sql);
  if (output && session.state()->transaction) {
    output = invalid_input("The transaction was left open and has been rolled back");
  }
  session.drop_temporary_tables();
  return output;
}

}  // namespace corvane
