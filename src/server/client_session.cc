#include "server/client_session.h"

#include "query/parser/classify.h"
#include "server/refusal.h"
#include "storage/table_paths.h"

namespace corvane {
namespace {

template <class... Kinds>
bool is_any(const SqlStatement& statement) {
  return (statement.is<Kinds>() || ...);
}

bool only_reads(const SqlStatement& statement) {
  using namespace statement;
  if (const auto* explain = statement.get_if<Explain>()) return !explain->analyze || only_reads(*explain->stmt);
  return is_query(statement) ||
         is_any<ShowTables, ShowDatabases, ShowColumns, ShowFtsIndexes, Describe, SetVariable, ResetVariable>(
             statement);
}

}  // namespace

ClientSession::~ClientSession() {
  try {
    session_.drop_temporary_tables();
  } catch (const std::bad_alloc&) {
    // Their files stay behind, which costs only space.
  }
}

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
  if (is_any<Commit, Rollback>(statement)) return end_transaction(statement);
  const auto* rollback = statement.get_if<RollbackToSavepoint>();
  if (!rollback) TRY(check_open());
  if (const auto* begin = statement.get_if<BeginTransaction>()) {
    if (status_ == TransactionStatus::None) read_only_ = begin->read_only;
    status_ = TransactionStatus::Open;
    return QueryOutput::affected(0);
  }
  if (!only_reads(statement)) TRY(begin_in_engine());
  if (is_any<Savepoint, ReleaseSavepoint>(statement)) return session_.execute(statement);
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

std::string command_tag(const SqlStatement& whole, uint64_t rows) {
  using namespace statement;
  const SqlStatement& statement = behind_with(whole);
  if (is_any<Insert, InsertOnConflict, InsertSelect, InsertOverwrite, HiveMultiInsert>(statement)) {
    return concat("INSERT 0 ", rows);
  }
  if (statement.is<Delete>()) return concat("DELETE ", rows);
  if (statement.is<Update>()) return concat("UPDATE ", rows);
  if (statement.is<CreateIndex>()) return "CREATE INDEX";
  if (is_any<CreateTable, CreateTableAs, CreateView, CreateFtsIndex>(statement)) return "CREATE TABLE";
  if (is_any<DropTable, DropView, DropIndex, DropFtsIndex>(statement)) return "DROP TABLE";
  if (is_any<AlterTable, AlterFtsIndexDisable, AlterFtsIndexEnable>(statement)) return "ALTER TABLE";
  if (statement.is<TruncateTable>()) return "TRUNCATE TABLE";
  if (statement.is<BeginTransaction>()) return "BEGIN";
  if (statement.is<Commit>()) return "COMMIT";
  if (is_any<Rollback, RollbackToSavepoint>(statement)) return "ROLLBACK";
  if (statement.is<Savepoint>()) return "SAVEPOINT";
  if (statement.is<ReleaseSavepoint>()) return "RELEASE";
  return "";
}

}  // namespace corvane
