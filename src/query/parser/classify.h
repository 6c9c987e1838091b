// What kind of work a text or a statement is.
#pragma once

#include "query/ast/syntax_tree.h"

namespace corvane {

// "read", "write", "transaction", "session" or "multi", from the tokens alone. It never fails: a text that is no
// statement is "read".
std::string_view classify_query(std::string_view sql);

// A SELECT or a set operation, behind any number of WITH entries.
bool is_query(const SqlStatement& statement);

// `*` in any of its forms, COLUMNS included.
bool is_star(const SelectColumn& item);

// What follows the WITH entries of `statement`; itself when it has none.
const SqlStatement& behind_with(const SqlStatement& statement);

// The statement that acts on the database, behind WITH and EXPLAIN ANALYZE.
const SqlStatement& acting_part(const SqlStatement& statement);

}  // namespace corvane
