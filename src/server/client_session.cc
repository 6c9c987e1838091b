#include "server/client_session.h"

#include "query/parser/classify.h"
#include "server/refusal.h"
#include "storage/table_paths.h"

namespace corvane {
Status ClientSession::use_database(const std::string& name) {
  TRY(check_open());
  const Path directory = TRY(database_directory(session_.state()->root, name));
  session_.update([&](SessionState& state) {
    state.database = name;
    state.directory = directory;
    state.table = kServedTable;
  });
  return {};
}

Status ClientSession::check_open() const {
  if (status_ != TransactionStatus::Failed) return {};
  return refuse(SqlState::FailedTransaction,
                "current transaction is aborted, commands ignored until end of transaction block");
}

Status ClientSession::begin_in_engine() {
  if (status_ == TransactionStatus::None || session_.state()->transaction) return {};
  TRY(session_.execute(statement::BeginTransaction{read_only_}));
  return {};
}

Result<QueryOutput> ClientSession::end_transaction(const SqlStatement& statement) {
  const bool has_failed = std::exchange(status_, TransactionStatus::None) == TransactionStatus::Failed;
  if (!session_.state()->transaction) return QueryOutput::affected(0);
  if (statement.is<statement::Commit>() && !has_failed) return session_.execute(statement);
  std::ignore = session_.execute(statement::Rollback());  // one that has timed out is rolled back already
  return QueryOutput::affected(0);
}

Result<QueryOutput> ClientSession::execute(const SqlStatement& statement) {
  using namespace statement;
  if (statement.is<Commit, Rollback>()) return end_transaction(statement);
  const auto* rollback = statement.get_if<RollbackToSavepoint>();
  if (!rollback) TRY(check_open());
  if (const auto* begin = statement.get_if<BeginTransaction>()) {
    if (status_ == TransactionStatus::None) read_only_ = begin->read_only;
    status_ = TransactionStatus::Open;
    return QueryOutput::affected(0);
  }
  if (traits_of(acting_part(statement)).effect != StatementTraits::Reads) TRY(begin_in_engine());
  if (statement.is<Savepoint, ReleaseSavepoint>()) return session_.execute(statement);
  if (rollback) {
    TRY(session_.execute(statement));
    status_ = TransactionStatus::Open;
    // The engine's has ended with the rollback, but clients go on to release it.
    return session_.execute(Savepoint{rollback->name});
  }
  const StatementSlots::Slot slot = TRY(slots_.take());
  return session_.execute(statement);
}

Result<SchemaPtr> ClientSession::describe(const SqlStatement& statement) {
  TRY(check_open());
  return session_.describe(statement);
}

std::string command_tag(const SqlStatement& statement, uint64_t rows) {
  const std::string_view tag = traits_of(statement).tag;
  return tag.ends_with(' ') ? concat(tag, rows) : std::string(tag);
}

}  // namespace corvane
