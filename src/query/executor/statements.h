// The dispatcher, and the handler of each kind of statement. A handler takes the locks that it needs.
#pragma once

#include "query/executor/session.h"

namespace corvane {

Result<QueryOutput> execute_statement(const SqlStatement& statement, Execution& execution);

// Definitions.
Result<QueryOutput> run(const statement::CreateTable&, Execution&);
Result<QueryOutput> run(const statement::CreateTableAs&, Execution&);
Result<QueryOutput> run(const statement::DropTable&, Execution&);
Result<QueryOutput> run(const statement::AlterTable&, Execution&);
Result<QueryOutput> run(const statement::TruncateTable&, Execution&);
Result<QueryOutput> run(const statement::CreateView&, Execution&);
Result<QueryOutput> run(const statement::DropView&, Execution&);
Result<QueryOutput> run(const statement::CreateIndex&, Execution&);
Result<QueryOutput> run(const statement::DropIndex&, Execution&);
Result<QueryOutput> run(const statement::Reindex&, Execution&);

// Changes of rows.
Result<QueryOutput> run(const statement::Insert&, Execution&);
Result<QueryOutput> run(const statement::InsertOnConflict&, Execution&);
Result<QueryOutput> run(const statement::InsertSelect&, Execution&);
Result<QueryOutput> run(const statement::InsertOverwrite&, Execution&);
Result<QueryOutput> run(const statement::HiveMultiInsert&, Execution&);
Result<QueryOutput> run(const statement::Update&, Execution&);
Result<QueryOutput> run(const statement::Delete&, Execution&);

// Files.
Result<QueryOutput> run(const statement::CopyImport&, Execution&);
Result<QueryOutput> run(const statement::CopyFromParquet&, Execution&);
Result<QueryOutput> run(const statement::CopyExport&, Execution&);
Result<QueryOutput> run(const statement::CopyToParquet&, Execution&);

// Transactions.
Result<QueryOutput> run(const statement::BeginTransaction&, Execution&);
Result<QueryOutput> run(const statement::Commit&, Execution&);
Result<QueryOutput> run(const statement::Rollback&, Execution&);
Result<QueryOutput> run(const statement::Savepoint&, Execution&);
Result<QueryOutput> run(const statement::ReleaseSavepoint&, Execution&);
Result<QueryOutput> run(const statement::RollbackToSavepoint&, Execution&);

// Questions about the database.
Result<QueryOutput> run(const statement::Explain&, Execution&);
Result<QueryOutput> run(const statement::AnalyzeTable&, Execution&);
Result<QueryOutput> run(const statement::Pragma&, Execution&);
Result<QueryOutput> run(const statement::ShowTables&, Execution&);
Result<QueryOutput> run(const statement::ShowDatabases&, Execution&);
Result<QueryOutput> run(const statement::ShowColumns&, Execution&);
Result<QueryOutput> run(const statement::Describe&, Execution&);

// A kind that has no handler here answers "Statement type not supported".

}  // namespace corvane
