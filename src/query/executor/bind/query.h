// Queries, for the statements that contain one.
#pragma once

#include "query/executor/bind/binding.h"
#include "query/executor/context/query_output.h"

namespace corvane {

// Binds a SELECT, a set operation or a WITH before one. The source has the names and types of the result, and must not
// outlive the statement.
Result<SourcePtr> open_query(const SqlStatement& query, Execution& execution);
// The same for an INSERT of the rows.
Result<SourcePtr> open_query_for(const SqlStatement& query, Destination destination, Execution& execution);

// All its rows.
Result<QueryOutput> run_query(const SqlStatement& query, Execution& execution);
Result<QueryOutput> run_query(const BoundQuery& query, Execution& execution);

// `SELECT * FROM name`: the rows of a table (with `_id`), a view or a WITH entry.
Result<SourcePtr> open_named(std::string_view name, Execution& execution);

// The columns of `schema` at their positions, in a scope whose expressions may hold subqueries.
Scope statement_scope(std::string_view qualifier, const arrow::Schema& schema, Execution& execution);

}  // namespace corvane
