// The engine's session of one PostgreSQL client, with the transactions that such clients expect.
#pragma once

#include "query/executor/session.h"
#include "server/statement_slots.h"

namespace corvane {

// As ReadyForQuery reports it.
enum class TransactionStatus : char { None = 'I', Open = 'T', Failed = 'E' };

// BEGIN only marks the session. The engine's transaction begins with the first change or savepoint, or when the client
// asks for one state: until then each query sees the newest state, and the client may idle as long as it likes. After
// an error, statements are refused until the client rolls back.
class ClientSession {
 public:
  // A statement ends early when `cancelled` becomes true.
  ClientSession(const SessionState& state, StatementSlots& slots, const std::atomic<bool>& cancelled)
      : session_(state), slots_(slots) {
    session_.update([&](SessionState& own) { own.cancelled = &cancelled; });
  }
  ~ClientSession();

  TransactionStatus status() const { return status_; }
  // To be called after every error that the client is told of.
  void note_error() {
    if (status_ == TransactionStatus::Open) status_ = TransactionStatus::Failed;
  }

  Status use_database(const std::string& name);
  Result<QueryOutput> execute(const SqlStatement& statement);
  // The columns of the answer, without running the statement.
  Result<SchemaPtr> describe(const SqlStatement& statement);
  // Fails in a failed transaction.
  Status check_open() const;

  // Begins the engine's transaction if the client is in one of its own.
  Status begin_in_engine();

  Result<StatementSlots::Slot> take_slot() { return slots_.take(); }
  Session& engine() { return session_; }

 private:
  Result<QueryOutput> end_transaction(const SqlStatement& statement);

  Session session_;
  StatementSlots& slots_;
  TransactionStatus status_ = TransactionStatus::None;
  bool read_only_ = false;
};

// What CommandComplete says of a statement that has changed `rows` rows; empty for one that answers with rows.
std::string command_tag(const SqlStatement& statement, uint64_t rows);

}  // namespace corvane
