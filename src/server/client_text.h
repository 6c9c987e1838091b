// A client's text, as far as it is no SQL of the engine: several statements in one, `$1`, and commands of PostgreSQL.
//
//   INSERT INTO t VALUES ($1::VARCHAR, '2024-03-01'::DATE); COMMIT
//
// is two statements. In the first, `$1::VARCHAR` and the date are one token each, which stands for a constant.
// All of this works on tokens, so quotes and comments hide what is in them.
#pragma once

#include "query/ast/syntax_tree.h"
#include "query/executor/context/execution.h"
#include "query/executor/context/query_output.h"
#include "query/parser/lexer.h"
#include "server/parameters.h"

namespace corvane {

// What a token of the kind `Parameter` stands for.
struct ClientConstant {
  size_t parameter = 0;  // from 1; 0 for a literal
  Value literal;
  std::optional<WireType> type;  // behind `::`
};

struct ClientStatement {
  std::string_view text;  // of all statements
  Tokens tokens;          // of this one, and `Eof`
  std::vector<ClientConstant> constants;
  size_t parameters = 0;  // the highest number of one
};

// They point into `text`.
Result<std::vector<ClientStatement>> split_statements(std::string_view text);

enum class Isolation : uint8_t {
  Newest,        // READ COMMITTED: each statement sees the newest state
  OneState,      // REPEATABLE READ
  Serializable,  // and COMMIT fails if what was read has changed
};

// What a client asks for as it begins a transaction, behind its BEGIN, or for all that are to come, with
// `SET SESSION CHARACTERISTICS`.
std::optional<Isolation> isolation_named_in(const ClientStatement& statement);

// The statement of the engine that these tokens are. There are as many `parameters` as the statement has; while it is
// described they are all NULL.
Result<SqlStatement> parse_sql(const ClientStatement& statement, std::span<const Value> parameters);

namespace command {
struct Use {
  std::string database;  // the name as given; empty or "default" for the data directory itself
};
struct Deallocate {
  std::optional<std::string> statement;  // absent for ALL
};
}  // namespace command

// A command that the connection carries out, the answer to one that changes nothing, or a statement of the engine.
using ClientCommand = std::variant<command::Use, command::Deallocate, QueryOutput, SqlStatement>;

Result<ClientCommand> parse_command(const ClientStatement& statement, std::span<const Value> parameters);

}  // namespace corvane
