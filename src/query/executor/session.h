// One connection to a database: what the Python class and the servers are thin doors onto.
#pragma once

#include "data/batch_source.h"
#include "query/executor/query_output.h"
#include "query/syntax_tree.h"
#include "storage/table_state.h"

namespace corvane {

class Transaction;

// What a statement needs to know of its session. Each takes the one that holds when it begins.
struct SessionState {
  Path root;             // the directory that holds the named databases
  std::string database;  // empty for the root
  Path directory;        // of that database
  OptionalName table;    // the current table
  DurabilityLevel durability = DurabilityLevel::Fast;
  std::map<std::string, Path> temporary_tables;
  std::shared_ptr<const Variables> variables;
  std::shared_ptr<Transaction> transaction;  // null when none is open
};

// Threads may share a session; two statements of one open transaction take turns. It rolls back when it ends.
class Session {
 public:
  explicit Session(SessionState state);

  std::shared_ptr<const SessionState> state() const;
  void update(FunctionRef<void(SessionState&)> change);

  // Runs the statements of a text and answers as the last one does.
  Result<QueryOutput> execute(std::string_view sql);
  Result<QueryOutput> execute(const SqlStatement& statement);
};

// One running statement. Every handler has the form `Result<QueryOutput> run(const statement::Kind&, Execution&)`.
struct Execution {
  Session& session;
  std::shared_ptr<const SessionState> state;
  QueryContext& context;
};

}  // namespace corvane
