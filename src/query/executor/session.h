// One connection to a database: what the Python class and the servers are thin doors onto.
#pragma once

#include <mutex>

#include "data/batch_source.h"
#include "query/executor/query_output.h"
#include "query/syntax_tree.h"
#include "storage/table_state.h"

namespace corvane {

class CommonTable;
class Transaction;
struct Execution;
struct StatementMemory;

// What a statement needs to know of its session. Each takes the one that holds when it begins.
struct SessionState {
  Path root;             // the directory that holds the named databases
  std::string database;  // empty for the root
  Path directory;        // of that database
  OptionalName table;    // the current table
  DurabilityLevel durability = DurabilityLevel::Fast;
  std::map<std::string, Path> temporary_tables;  // by their names as given
  std::shared_ptr<const Variables> variables;    // by their names in lower case
  std::shared_ptr<Transaction> transaction;      // null when none is open
};

// Threads may share a session; two statements of one open transaction take turns. It rolls back when it ends.
class Session {
 public:
  explicit Session(SessionState state);

  std::shared_ptr<const SessionState> state() const;
  // `change` runs under the session's mutex: it only assigns.
  void update(FunctionRef<void(SessionState&)> change);

  // Runs statements in order, up to the first that fails, and answers as the last one does. CREATE TABLE makes its
  // table the current one; DROP TABLE of the current table leaves none.
  Result<QueryOutput> execute(std::string_view sql);
  Result<QueryOutput> execute(std::span<const SqlStatement> statements);
  Result<QueryOutput> execute(const SqlStatement& statement);

  // Runs `body` as a statement of this session, for callers that have no syntax tree.
  Result<QueryOutput> run(FunctionRef<Result<QueryOutput>(Execution&)> body);

  // Hands the rows of a plain scan of one table to `consume` as they are read, in at least one batch, and says how many
  // it delivered. Any other text is not run.
  ScanOutcome<uint64_t> stream(std::string_view sql, FunctionRef<Result<Flow>(const BatchPtr&)> consume);

 private:
  mutable std::mutex mutex_;
  std::shared_ptr<const SessionState> state_;
};

// One running statement, as seen from one place in its text. Cheap to copy; no copy outlives the statement.
struct Execution {
  Session& session;
  std::shared_ptr<const SessionState> state;
  QueryContext& context;
  StatementMemory& memory;
  std::shared_ptr<CommonTable> common_tables;  // the innermost WITH entry in sight, which leads to the others
};

}  // namespace corvane
