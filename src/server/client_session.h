// The engine's session of one PostgreSQL client, with the transactions that such clients expect.
#pragma once

#include "query/executor/session.h"
#include "server/cancellation.h"
#include "server/client_command.h"
#include "server/statement_slots.h"

namespace corvane {

// As ReadyForQuery reports it.
enum class TransactionStatus : char { None = 'I', Open = 'T', Failed = 'E' };

// BEGIN only marks the session. The engine's transaction begins with the first change or savepoint, or when the client
// asks for one state: until then each query sees the newest state, and the client may idle as long as it likes. After
// an error, statements are refused until the client rolls back.
//
// Without BEGIN, the statements of one group happen together or not at all. A group is what a client sends before it
// waits for the server.
class ClientSession {
 public:
  // A statement ends early when it is `cancelled`.
  ClientSession(const SessionState& state, StatementSlots& slots, Cancellation::Flag& cancelled)
      : first_(state), session_(state), slots_(slots), cancelled_(cancelled) {
    session_.update([&](SessionState& own) { own.cancelled = &cancelled.cancelled(); });
  }
  ~ClientSession();

  TransactionStatus status() const { return status_; }
  // To be called after every error that the client is told of.
  void note_error() {
    if (status_ == TransactionStatus::Open) status_ = TransactionStatus::Failed;
  }

  Status use_database(const std::string& name);
  bool has_public_database() const { return may_exist(session_.state()->root / "public"); }
  const SessionModes& modes() const { return modes_; }
  // A setting that the client has sent before its first statement.
  Status set_at_start(std::string_view name, std::string_view value);
  Status set_modes(const command::SetModes& change);
  // As the session began, but for an open transaction and temporary tables.
  void reset();

  Status begin(const ModeChange& modes);
  // Says whether the transaction was committed.
  Result<bool> end(const command::End& end);
  // Without BEGIN, a statement can be undone until its group ends. Of the group, nothing follows the `last` one.
  Result<QueryOutput> execute(const SqlStatement& statement, bool last);
  Status end_group(bool commits);
  // Whether the end of the group has something to commit.
  bool has_open_group() const { return status_ == TransactionStatus::None && session_.state()->transaction; }
  // Runs what changes nothing: nobody misses it once the client has gone.
  Result<QueryOutput> read(FunctionRef<Result<QueryOutput>()> query);
  // The columns of the answer, without running the statement.
  Result<SchemaPtr> describe(const SqlStatement& statement);
  // Fails in a failed transaction.
  Status check_open() const;

  Session& engine() { return session_; }

 private:
  Status begin_in_engine();

  const SessionState first_;
  Session session_;
  StatementSlots& slots_;
  Cancellation::Flag& cancelled_;
  TransactionStatus status_ = TransactionStatus::None;
  SessionModes modes_;
  std::vector<TablePtr> read_;  // since BEGIN, while the engine has no transaction that would know
};

// What CommandComplete says of a statement that has changed `rows` rows; empty for one that answers with rows.
std::string command_tag(const SqlStatement& statement, uint64_t rows);

}  // namespace corvane
