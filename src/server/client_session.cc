#include "server/client_session.h"

#include "query/executor/context/table_names.h"
#include "query/parser/classify.h"
#include "server/refusal.h"
#include "storage/table_paths.h"
#include "txn/transaction.h"

namespace corvane {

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

Status ClientSession::set_at_start(std::string_view name, std::string_view value) {
  TRY(check_setting(name, value));
  const std::optional<ModeChange> change = TRY(mode_setting(ascii_lower(name), value));
  if (change) change->apply_to(modes_.first);
  modes_.present = modes_.next = modes_.first;
  return {};
}

Status ClientSession::set_modes(const command::SetModes& change) {
  TRY(check_open());
  if (change.for_session) {
    change.modes.apply_to(modes_.next);
    if (status_ == TransactionStatus::None) modes_.present = modes_.next;
    return {};
  }
  if (status_ == TransactionStatus::None) {
    return refuse(SqlState::NoTransaction, "SET TRANSACTION can only be used in transaction blocks");
  }
  return begin(change.modes);
}

void ClientSession::reset() {
  session_.update([&](SessionState& state) {
    state.database = first_.database;
    state.directory = first_.directory;
    state.table = first_.table;
    state.variables = first_.variables;
  });
  modes_.next = modes_.first;
  if (status_ == TransactionStatus::None) modes_.present = modes_.next;
}

Status ClientSession::begin_in_engine() {
  if (!session_.state()->transaction) {
    TRY(session_.execute(statement::BeginTransaction{modes_.present.read_only}));
    session_.state()->transaction->note_read(std::exchange(read_, {}));
  }
  if (modes_.present.isolation == Isolation::Serializable) session_.state()->transaction->hold_reads();
  return {};
}

Status ClientSession::begin(const ModeChange& modes) {
  TRY(check_open());
  modes.apply_to(modes_.present);
  status_ = TransactionStatus::Open;
  return modes_.present.isolation <= Isolation::ReadCommitted ? Status() : begin_in_engine();
}

Result<bool> ClientSession::end(const command::End& end) {
  if (end.chains && status_ == TransactionStatus::None) {
    return refuse(SqlState::NoTransaction, "AND CHAIN can only be used in transaction blocks");
  }
  const bool commits = end.commits && status_ != TransactionStatus::Failed;
  read_.clear();
  status_ = TransactionStatus::None;
  const TransactionModes modes = std::exchange(modes_.present, modes_.next);
  if (session_.state()->transaction) {
    if (commits) TRY(session_.execute(statement::Commit()));
    // One that has timed out is rolled back already.
    if (!commits) std::ignore = session_.execute(statement::Rollback());
  }
  if (end.chains) TRY(begin({modes.isolation, modes.read_only}));
  return commits;
}

Status ClientSession::end_group(bool commits) {
  if (status_ == TransactionStatus::None) TRY(end({.commits = commits}));
  return {};
}

Result<QueryOutput> ClientSession::execute(const SqlStatement& statement, bool last) {
  using namespace statement;
  const auto* rollback = statement.get_if<RollbackToSavepoint>();
  if (!rollback) TRY(check_open());
  const StatementTraits::Effect effect = traits_of(acting_part(statement)).effect;
  const bool changes_rows = effect == StatementTraits::ChangesRows;
  if (modes_.present.read_only &&
      (changes_rows || effect == StatementTraits::WritesAtOnce || effect == StatementTraits::ChangesTable)) {
    return refuse(SqlState::ReadOnlyTransaction, "Cannot write in a read-only transaction");
  }
  const bool has_begun = status_ != TransactionStatus::None;
  const bool sees_one_state = modes_.present.isolation > Isolation::ReadCommitted;
  const bool is_grouped = !has_begun && !last && (changes_rows || sees_one_state);
  if (is_grouped || (has_begun && effect != StatementTraits::Reads)) TRY(begin_in_engine());
  if (has_begun && !session_.state()->transaction) {
    for (TablePtr& table : tables_read_by(statement, *session_.state())) {
      if (std::ranges::count(read_, table) == 0) read_.push_back(std::move(table));
    }
  }
  if (statement.is<Savepoint, ReleaseSavepoint>()) return session_.execute(statement);
  if (rollback) {
    TRY(session_.execute(statement));
    if (has_begun) status_ = TransactionStatus::Open;
    // The engine's has ended with the rollback, but clients go on to release it.
    return session_.execute(Savepoint{rollback->name});
  }
  const auto run = [&] { return session_.execute(statement); };
  return slots_.run([&] { return effect == StatementTraits::Reads ? read(run) : run(); });
}

Result<QueryOutput> ClientSession::read(FunctionRef<Result<QueryOutput>()> query) {
  cancelled_.set_abandonable(true);
  Result<QueryOutput> output = query();
  cancelled_.set_abandonable(false);
  return output;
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
