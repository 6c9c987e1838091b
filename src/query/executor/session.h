// One connection to a database: what the Python class and the servers are thin doors onto.
#pragma once

#include "data/stream/batch_source.h"
#include "query/executor/context/execution.h"
#include "query/executor/context/query_output.h"

namespace corvane {

// Threads may share a session; two statements of one open transaction take turns. It rolls back when it ends.
class Session {
 public:
  explicit Session(SessionState state);

  std::shared_ptr<const SessionState> state() const { return state_.state(); }
  // See `CurrentState::update`.
  void update(FunctionRef<void(SessionState&)> change) { state_.update(change); }

  // Runs statements in order, up to the first that fails, and answers as the last one does. CREATE TABLE makes its
  // table the current one; DROP TABLE of the current table leaves none.
  Result<QueryOutput> execute_sql(std::string_view sql);
  Result<QueryOutput> execute(std::span<const SqlStatement> statements);
  Result<QueryOutput> execute(const SqlStatement& statement);

  // The columns that the answer would have. Changes nothing; of a query no row is read, and no subquery is run.
  Result<SchemaPtr> describe(const SqlStatement& statement);

  // Runs `body` as `statement`: in the turn of an open transaction, and with all tables that it names at one moment.
  Result<QueryOutput> run(const SqlStatement& statement, FunctionRef<Result<QueryOutput>(Execution&)> body);
  // The same for callers that have no syntax tree, and so no place in a transaction.
  Result<QueryOutput> run(FunctionRef<Result<QueryOutput>(Execution&)> body);

  // Hands the rows of a plain scan of one table to `consume` as they are read, in at least one batch, and says how many
  // it delivered. Any other text is not run.
  ScanOutcome<uint64_t> stream(std::string_view sql, FunctionRef<Result<Flow>(const BatchPtr&)> consume);

  // For the end of the session: until then their names stay taken.
  void drop_temporary_tables();

 private:
  CurrentState state_;
};

// The table that `default` stands for in a session of a server.
inline constexpr std::string_view kServedTable = "corvane";

// How a server finds the database in `directory`. Touches no file.
SessionState state_for_directory(std::string_view directory);

// Runs a text in a session of its own. Fails if it leaves a transaction open, which is then rolled back.
Result<QueryOutput> execute_apart(SessionState state, std::string_view sql);

}  // namespace corvane
