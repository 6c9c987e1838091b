// What kind of work a text or a statement is.
#pragma once

#include "query/ast/syntax_tree.h"

namespace corvane {

// "read", "write", "transaction", "session" or "multi", from the tokens alone. It never fails: a text that is no
// statement is "read".
std::string_view classify_query(std::string_view sql);

// A SELECT or a set operation, behind any number of WITH entries.
bool is_query(const SqlStatement& statement);

// What others have to know of each kind of statement.
struct StatementTraits {
  enum Effect : uint8_t {
    Reads,         // changes nothing
    WritesBeside,  // other files, settings, or what can be derived from the tables
    ChangesRows,   // which an open transaction keeps until COMMIT
    WritesAtOnce,  // whether a transaction is open or not
    ChangesTable,  // `table` itself, at once; an open transaction has to follow
    Controls,      // begins or ends a transaction or a savepoint
  } effect;
  enum OwnRows : uint8_t { Ignored, Read, ReadUnderLock } own_rows;  // those that `table` has before the statement
  enum Answer : uint8_t { Count, Query, Listing, Plan, Statistics, IndexStatus } answer;
  // What the method `execute` calls the count, if it answers one. Rows are buffered in an open transaction only.
  std::string_view count;
  // What PostgreSQL's clients are told, with the number of rows after a space; empty where they get the answer itself.
  std::string_view tag;
};

// Those of what follows the WITH entries. A kind of statement without any doesn't compile.
StatementTraits traits_of(const SqlStatement& statement);

// What follows the WITH entries of `statement`; itself when it has none.
const SqlStatement& behind_with(const SqlStatement& statement);

// The statement that acts on the database, behind WITH and EXPLAIN ANALYZE.
const SqlStatement& acting_part(const SqlStatement& statement);

}  // namespace corvane
