// Queries, for the statements that contain one.
#pragma once

#include "base/functional.h"
#include "query/executor/bind/scope.h"
#include "query/executor/context/execution.h"
#include "query/executor/context/query_output.h"

namespace corvane {

// Binds a SELECT, a set operation or a WITH before one. The source has the names and types of the result, and must not
// outlive the statement.
Result<SourcePtr> open_query(const SqlStatement& query, Execution& execution);

// For an INSERT of the rows. `types_of` returns the types of the columns into which those of the query go. Unless
// `with_ids`, a column `_id` goes nowhere. A column that is nothing but one of a file is read as its type, as
// COPY does, and not as one guessed from its fields.
Result<SourcePtr> open_query_for(const SqlStatement& query, FunctionRef<Result<std::vector<TypePtr>>(Names)> types_of,
                                 bool with_ids, Execution& execution);

// All its rows.
Result<QueryOutput> run_query(const SqlStatement& query, Execution& execution);

// `SELECT * FROM name`: the rows of a table (with `_id`), a view or a WITH entry.
Result<SourcePtr> open_named(std::string_view name, Execution& execution);

// The columns of `schema` at their positions, in a scope whose expressions may hold subqueries.
Scope statement_scope(std::string_view qualifier, const arrow::Schema& schema, Execution& execution);

}  // namespace corvane
