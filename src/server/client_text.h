// A client's text, as far as it is no SQL of the engine: several statements in one, and `$1`.
//
//   INSERT INTO t VALUES ($1::VARCHAR, '2024-03-01'::DATE); COMMIT
//
// is two statements. In the first, `$1::VARCHAR` and the date are one token each, which stands for a constant.
// All of this works on tokens, so quotes and comments hide what is in them.
#pragma once

#include "query/ast/syntax_tree.h"
#include "query/parser/lexer.h"
#include "server/parameters.h"

namespace corvane {

// What a token of the kind `Parameter` stands for.
struct ClientConstant {
  size_t parameter = 0;  // from 1; 0 for a literal
  Value literal;
  std::vector<CastTarget> casts;  // as in `'2024-03-01'::date::date`, from the first on
  bool is_list = false;           // as in `= ANY ('{1,2}')`
};

struct ClientStatement {
  std::string_view text;  // of all statements
  Tokens tokens;          // of this one, and `Eof`
  std::vector<ClientConstant> constants;
  std::vector<WireType> types;  // of its parameters, as the first cast behind each says
};

// They point into `text`. `public.t` is `t` there, unless a database has the name of PostgreSQL's schema.
Result<std::vector<ClientStatement>> split_statements(std::string_view text, bool has_public_database);

// The statement of the engine that these tokens are. There are as many `parameters` as the statement has; while it is
// described they are all NULL.
Result<SqlStatement> parse_sql(const ClientStatement& statement, std::span<const Value> parameters);

}  // namespace corvane
