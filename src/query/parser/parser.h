// SQL text to syntax tree. Errors are invalid input and begin with "Query parse error: ".
#pragma once

#include "base/result.h"
#include "query/ast/syntax_tree.h"
#include "query/parser/lexer.h"

namespace corvane {

// The statements of a text. Semicolons may stand between them.
Result<std::vector<SqlStatement>> parse_statements(std::string_view sql);

// The statement that `tokens` are, from a client's text `sql`. A `Parameter` stands for the value that its number has
// among `parameters`, wherever a constant may stand.
Result<SqlStatement> parse_client_statement(std::string_view sql, Tokens tokens, std::span<const Value> parameters);

// A text that is one expression and nothing else, such as a stored CHECK.
Result<SqlExpr> parse_expression(std::string_view sql);

}  // namespace corvane
