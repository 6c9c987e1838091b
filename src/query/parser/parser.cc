#include "query/parser/parser.h"

#include "query/parser/grammar.h"

namespace corvane {
namespace {

using enum TokenKind;

template <class Tree>
Result<Tree> parse_tokens(std::string_view sql, Tokens tokens, std::span<const Value> parameters,
                          void (*rule)(SqlParser&, Tree&), bool for_client = false) {
  TRY(rewrite_stack_select(sql, tokens));
  SqlParser parser(sql, tokens, parameters, for_client);
  Tree tree;
  rule(parser, tree);
  if (parser.failure()) return *parser.failure();
  return tree;
}

template <class Tree>
Result<Tree> parse_text(std::string_view sql, void (*rule)(SqlParser&, Tree&)) {
  return parse_tokens(sql, TRY(tokenize(sql)), {}, rule);
}

// Whether a token follows the semicolons.
bool skip_semicolons(SqlParser& parser) {
  while (parser.accept(Semicolon)) continue;
  return !parser.at(Eof);
}

void refuse_rest(SqlParser& parser, std::string_view whole) {
  parser.syntax_error_with_suggestion(concat("Unexpected token ", parser.current().debug_text(), " after ", whole));
}

void parse_only_statement(SqlParser& parser, SqlStatement& statement) {
  parse_statement(parser, statement);
  if (skip_semicolons(parser)) refuse_rest(parser, "statement");
}

}  // namespace

Result<std::vector<SqlStatement>> parse_statements(std::string_view sql) {
  return parse_text<std::vector<SqlStatement>>(sql, [](SqlParser& parser, std::vector<SqlStatement>& statements) {
    while (skip_semicolons(parser)) {
      parser.begin_statement();
      parse_statement(parser, statements.emplace_back());
    }
  });
}

Result<SqlStatement> parse_client_statement(std::string_view sql, Tokens tokens, std::span<const Value> parameters) {
  const auto unknown = std::ranges::find(tokens, Unknown, &Token::kind);
  if (unknown != tokens.end()) return unexpected_character(*unknown);
  return parse_tokens<SqlStatement>(sql, std::move(tokens), parameters, parse_only_statement, /*for_client=*/true);
}

Result<SqlExpr> parse_expression(std::string_view sql) {
  return parse_text<SqlExpr>(sql, [](SqlParser& parser, SqlExpr& expression) {
    parser.set_check();
    parse_expr(parser, expression);
    if (!parser.at(Eof)) refuse_rest(parser, "expression");
  });
}

}  // namespace corvane
