// Transactions as a session has them: their statements, and what any statement does while one is open.
#pragma once

#include "query/executor/context/execution.h"
#include "query/executor/context/query_output.h"

namespace corvane {

// BEGIN, COMMIT and ROLLBACK set and clear `SessionState::transaction`. Without one, all but BEGIN are errors.
Result<QueryOutput> run(const statement::BeginTransaction& begin, Execution& execution);
Result<QueryOutput> run(const statement::Commit& commit, Execution& execution);
Result<QueryOutput> run(const statement::Rollback& rollback, Execution& execution);
Result<QueryOutput> run(const statement::Savepoint& savepoint, Execution& execution);
Result<QueryOutput> run(const statement::ReleaseSavepoint& release, Execution& execution);
Result<QueryOutput> run(const statement::RollbackToSavepoint& rollback, Execution& execution);

// Stands around each statement of a session, though not around those nested in one. Without an open transaction it
// only calls `handler`. With one it takes the transaction's turn, and afterwards shows it anew a table that the
// statement has created, dropped, altered or emptied.
Result<QueryOutput> run_in_turn(const SqlStatement& statement, Execution& execution,
                                FunctionRef<Result<QueryOutput>()> handler);

}  // namespace corvane
