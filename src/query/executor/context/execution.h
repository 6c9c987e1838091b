// What a running statement needs to know of its session and of itself. Handlers of statements take an `Execution`; only
// those who run whole statements need the `Session`.
#pragma once

#include "base/fork.h"
#include "base/functional.h"
#include "data/stream/query_context.h"
#include "query/ast/syntax_tree.h"
#include "storage/table/table_backend.h"
#include "storage/table_paths.h"

namespace corvane {

class CommonTable;
class TemporaryFolder;
class Transaction;
struct StatementState;

// What a statement needs to know of its session. It keeps the state in which it began.
struct SessionState {
  Path root;             // the directory that holds the named databases
  std::string database;  // empty for the root
  Path directory;        // of that database
  OptionalName table;    // the current table
  DurabilityLevel durability = DurabilityLevel::Fast;
  std::map<std::string, Path> temporary_tables;       // by their names as given
  std::shared_ptr<TemporaryFolder> temporary_folder;  // ends with the session
  // In place of that folder: where CREATE TEMP TABLE writes, and whose tables hide stored ones.
  Path temp_dir;
  std::shared_ptr<const Variables> variables;    // by their names in lower case
  std::shared_ptr<Transaction> transaction;      // null when none is open
  bool had_read_conflict = false;                // and begins the transaction again
  const std::atomic<bool>* cancelled = nullptr;  // set by whoever wants the session's statements to stop
};

// The state of a session, which its threads replace as a whole. Safe to call from any thread.
class CurrentState {
 public:
  explicit CurrentState(SessionState state) : state_(std::make_shared<const SessionState>(std::move(state))) {}

  std::shared_ptr<const SessionState> state() const;
  // `change` runs under the mutex: it only assigns.
  void update(FunctionRef<void(SessionState&)> change);

 private:
  mutable ForkSafeMutex mutex_;
  std::shared_ptr<const SessionState> state_;
};

// One running statement, as seen from one place in its text. Cheap to copy; no copy outlives the statement.
struct Execution {
  CurrentState& session;
  std::shared_ptr<const SessionState> state;
  QueryContext& context;
  StatementState& statement;
  std::shared_ptr<CommonTable> common_tables;  // the innermost WITH entry in sight, which leads to the others
};

// The file of the temporary table `name`; nothing when the session has none.
std::optional<Path> find_temporary_table(std::string_view name, const SessionState& state);
// The file that a new temporary table gets.
Result<Path> temporary_table_path(std::string_view name, const SessionState& state);
// The same for one that is about to be created.
Result<TableName> new_temporary_table(std::string_view name, const SessionState& state);

}  // namespace corvane
