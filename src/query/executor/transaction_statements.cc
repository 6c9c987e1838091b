#include "query/executor/transaction_statements.h"

#include "query/executor/constraints/constraint_set.h"
#include "query/executor/context/table_names.h"
#include "query/parser/classify.h"
#include "storage/engine/database.h"
#include "txn/table_locks.h"

namespace corvane {
namespace {

Result<std::shared_ptr<Transaction>> open_transaction(const Execution& execution, std::string_view statement) {
  if (!execution.state->transaction) return invalid_input(statement, " without active transaction");
  return execution.state->transaction;
}

// The session lets go of its transaction whatever COMMIT or ROLLBACK make of it.
Result<std::shared_ptr<Transaction>> take_transaction(Execution& execution, std::string_view statement) {
  std::shared_ptr<Transaction> transaction = TRY(open_transaction(execution, statement));
  execution.session.update([&](SessionState& state) {
    if (state.transaction == transaction) state.transaction = nullptr;
  });
  return transaction;
}

Result<QueryOutput> run_on_savepoints(Execution& execution, std::string_view statement,
                                      FunctionRef<Status(Transaction&)> step) {
  const std::shared_ptr<Transaction> transaction = TRY(open_transaction(execution, statement));
  const Transaction::Turn turn = TRY(transaction->take_turn());
  TRY(step(*transaction));
  return QueryOutput::affected(0);
}

// Runs a statement that changes the table `node.table`, and tells the transaction what has become of it.
template <class Kind>
Result<QueryOutput> run_table_change(const Kind& node, Transaction& transaction, const SessionState& state,
                                     FunctionRef<Result<QueryOutput>()> handler) {
  using namespace statement;
  constexpr bool kCreates = OneOf<Kind, CreateTable, CreateTableAs>;
  Result<Path> path = resolve_table_path(node.table, state);
  if constexpr (kCreates) {
    if (node.temp) path = temporary_table_path(node.table, state);
  }
  if (!path) return handler();
  const TablePtr table = open_table(*path);
  const bool existed = table->exists().value_or(true);
  Result<QueryOutput> ran = handler();
  if (!ran && transaction.must_store()) {
    TableLocks locks = TRY(transaction.store(state.durability, &ConstraintSet::check_together));
    ran = prefixed(handler(), "The transaction's changes are stored for good, but ");
    transaction.reveal(locks);
  }
  QueryOutput output = TRY(std::move(ran));
  if constexpr (kCreates) {
    if (!existed) transaction.table_created(*path);
  } else if constexpr (OneOf<Kind, DropTable, TruncateTable>) {
    transaction.table_cleared(*path);
  } else if constexpr (std::same_as<Kind, AlterTable>) {
    const auto* rename = node.operation.template get_if<alter::RenameColumn>();
    const auto* drop = node.operation.template get_if<alter::DropColumn>();
    transaction.table_altered(table, rename ? ColumnRename{rename->old_name, rename->new_name}
                                     : drop ? ColumnRename{drop->name}
                                            : ColumnRename());
  } else if constexpr (OneOf<Kind, CreateFtsIndex, DropFtsIndex, AlterFtsIndexDisable, AlterFtsIndexEnable>) {
    transaction.text_index_changed(table);
  } else {
    transaction.table_altered(table);
  }
  return output;
}

std::vector<TablePtr> all_tables(const SessionState& state) {
  std::vector<TablePtr> tables;
  for (const std::string& name : list_databases(state.root)) {
    const Result<Path> directory = database_directory(state.root, name);
    if (!directory) continue;
    for (const std::string& table : list_tables(*directory).value_or(std::vector<std::string>())) {
      tables.push_back(open_table(concat(*directory / sanitized_name(table), kTableExtension)));
    }
  }
  return tables;
}

}  // namespace

Result<QueryOutput> run(const statement::BeginTransaction& begin, Execution& execution) {
  const auto is_open = [](const SessionState& state) { return state.transaction && !state.transaction->has_ended(); };
  bool refused = is_open(*execution.state);
  std::shared_ptr<Transaction> transaction;
  if (!refused) {
    transaction = std::make_shared<Transaction>(begin.read_only);
    // Any other transaction is likely to read less than this look at all tables costs.
    if (begin.read_only || execution.state->had_read_conflict) transaction->keep_all(all_tables(*execution.state));
    execution.session.update([&](SessionState& state) {
      refused = is_open(state);
      if (refused) return;
      state.transaction = transaction;
      state.had_read_conflict = false;
    });
  }
  if (refused) return invalid_input("BEGIN inside an active transaction");
  return QueryOutput::affected(transaction->id());
}

Result<QueryOutput> run(const statement::Commit&, Execution& execution) {
  const std::shared_ptr<Transaction> transaction = TRY(take_transaction(execution, "COMMIT"));
  return QueryOutput::affected(TRY(transaction->commit(execution.state->durability, &ConstraintSet::check_together)));
}

Result<QueryOutput> run(const statement::Rollback&, Execution& execution) {
  TRY(TRY(take_transaction(execution, "ROLLBACK"))->rollback());
  return QueryOutput::affected(0);
}

Result<QueryOutput> run(const statement::Savepoint& savepoint, Execution& execution) {
  return run_on_savepoints(execution, "SAVEPOINT", [&](Transaction& transaction) {
    transaction.set_savepoint(savepoint.name);
    return Status();
  });
}

Result<QueryOutput> run(const statement::ReleaseSavepoint& release, Execution& execution) {
  return run_on_savepoints(execution, "RELEASE SAVEPOINT",
                           [&](Transaction& transaction) { return transaction.release_savepoint(release.name); });
}

Result<QueryOutput> run(const statement::RollbackToSavepoint& rollback, Execution& execution) {
  return run_on_savepoints(execution, "ROLLBACK TO SAVEPOINT",
                           [&](Transaction& transaction) { return transaction.rollback_to_savepoint(rollback.name); });
}

Result<QueryOutput> run_in_turn(const SqlStatement& statement, Execution& execution,
                                FunctionRef<Result<QueryOutput>()> handler) {
  const StatementTraits::Effect effect = traits_of(statement).effect;
  if (!execution.state->transaction || effect == StatementTraits::Controls) return handler();
  const std::shared_ptr<const SessionState> state = execution.state;
  Transaction& transaction = *state->transaction;
  const Transaction::Turn turn = TRY(transaction.take_turn());
  const std::vector<TablePtr> tables = tables_read_by(*execution.statement.tree, *state);
  const Status kept = transaction.keep(tables, true);
  if (!kept && kept.error().kind == ErrorKind::WouldBlock) {
    execution.session.update([](SessionState& next) { next.had_read_conflict = true; });
  }
  if (!kept) return Failure(transaction.explained(kept.error(), tables));
  transaction.note_read(tables);
  if (effect == StatementTraits::WritesAtOnce || effect == StatementTraits::ChangesTable) {
    TRY(transaction.check_writable());
  }
  Result<QueryOutput> output = statement.visit([&](const auto& node) {
    if constexpr (requires { node.table; }) {
      if (effect == StatementTraits::ChangesTable) return run_table_change(node, transaction, *state, handler);
    }
    return handler();
  });
  if (!output) return Failure(transaction.explained(std::move(output).error(), tables));
  return output;
}

}  // namespace corvane
