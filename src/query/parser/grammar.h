// The rules of the grammar, as its files call each other. Each begins at the cursor and leaves it behind what it read.
//
// Nodes of the tree are large, so rules fill a blank one where it will stay: that saves moving it, and keeps the
// frames of a recursion 1,000 levels deep small. For the same reason, rules with many locals are not inlined.
#pragma once

#include <initializer_list>

#include "query/parser/token_cursor.h"

namespace corvane {

// parse_words.cc: names and constants

std::string parse_identifier(SqlParser& parser);
// An identifier that has to be `word`. The error stands at the token behind it.
void expect_word(SqlParser& parser, std::string_view word, std::string_view message);
// `t` or `db.t`.
std::string parse_table_name(SqlParser& parser);
Names parse_identifier_list(SqlParser& parser);
// `(a, b, c)`.
Names parse_identifiers_in_parentheses(SqlParser& parser);
// `a`, `t.a`, `db.t.a`. The cursor is at an identifier.
std::string parse_column_ref(SqlParser& parser);
Names parse_column_name_list(SqlParser& parser);
// A token of one of `kinds` as the text of an option.
OptionalName accept_option_value(SqlParser& parser, std::initializer_list<TokenKind> kinds);
// What `parse` reads. Clients that may not bind their values put each in parentheses: `VALUES (('a'), ('7'::INT8))`.
auto parse_enclosed(SqlParser& parser, auto parse) {
  size_t open = 0;
  while (parser.is_for_client() && parser.accept(TokenKind::LParen)) ++open;
  auto value = parse(parser);
  for (; open > 0; --open) parser.expect(TokenKind::RParen);
  return value;
}
bool begins_constant(TokenKind kind);
Value parse_literal_value(SqlParser& parser);

// parse_expression.cc

// Where an expression stands decides whether NOT, IN and IS continue it.
enum class ExpressionPlace : uint8_t {
  Anywhere,
  SelectItem,  // they may be its alias
  Default,     // NOT NULL is the next constraint
};

bool begins_expression(TokenKind kind);
// LEFT, RIGHT, IF, REPLACE, TRUNCATE, EXCLUDE.
bool names_function(TokenKind kind);
void parse_expr(SqlParser& parser, SqlExpr& out, ExpressionPlace place = ExpressionPlace::Anywhere);
void parse_condition(SqlParser& parser, SqlExpr& out);
// Parses the rest of an expression whose first operand the caller has read into `out`, on the innermost `Level`.
void continue_expr(SqlParser& parser, SqlExpr& out, ExpressionPlace place);
void parse_optional_where(SqlParser& parser, std::optional<SqlExpr>& out);

// parse_call.cc

std::optional<AggregateFunction> aggregate_of(TokenKind kind);
// The cursor is behind the name.
void parse_function_args(SqlParser& parser, std::string_view name, SqlExpr& out);
void parse_over_clause(SqlParser& parser, SqlExpr& call);
// `[1]` behind a list, any number of times.
void parse_indexes(SqlParser& parser, SqlExpr& out);
// The cursor is at the parenthesis.
expr::TopkDistance parse_topk_arguments(SqlParser& parser);
void become_explode_rename(SqlParser& parser, Box<SqlExpr> inner, Names names, SqlExpr& out);

// parse_select_list.cc

void parse_select_list(SqlParser& parser, std::vector<SelectColumn>& items);
// Whether a select item must have ended before a token of this kind.
bool follows_select_item(TokenKind kind);

// parse_select.cc

// A SELECT with its set operations, ORDER BY, LIMIT and OFFSET, on the innermost `Level`.
void parse_select_statement(SqlParser& parser, SqlStatement& out);
// One SELECT, without ORDER BY, LIMIT and OFFSET unless `with_order_limit`.
void parse_select(SqlParser& parser, SelectStatement& out, bool with_order_limit);
// From the word BY on.
void parse_order_by_list(SqlParser& parser, std::vector<OrderByClause>& keys);
// Whether an identifier is here, other than the first of two words that begin a clause, such as SORT BY.
bool at_possible_alias(const SqlParser& parser);

// parse_from.cc

// FROM, joins and lateral views.
void parse_sources(SqlParser& parser, SelectStatement& select);

// parse_statement.cc

void parse_statement(SqlParser& parser, SqlStatement& out);
// A statement that only reads.
void parse_query(SqlParser& parser, SqlStatement& out);

// parse_definition.cc; the cursor is behind the first word.

void parse_create(SqlParser& parser, SqlStatement& out);
void parse_drop(SqlParser& parser, SqlStatement& out);
void parse_alter(SqlParser& parser, SqlStatement& out);
void parse_truncate(SqlParser& parser, SqlStatement& out);

// parse_column_definition.cc

std::vector<ColumnDef> parse_column_defs(SqlParser& parser);
DataType parse_data_type(SqlParser& parser);
// The type of `column`. PostgreSQL's clients also write `DOUBLE PRECISION`, and `CHARACTER VARYING(50)`, whose length
// becomes a condition in `check`.
DataType parse_column_type(SqlParser& parser, std::string_view column, OptionalName& check);
// Casts `out` to the type at the cursor. Clients may name one that only PostgreSQL's catalogs have: the cast is then a
// call of a function that there is not, such as `CAST AS regclass`.
void parse_cast_type(SqlParser& parser, SqlExpr& out);

// parse_utility.cc

// False, and nothing is read, when no such statement begins here.
bool parse_utility_statement(SqlParser& parser, SqlStatement& out);

// stack_select.cc

// Puts a UNION ALL of one SELECT for each row in the place of each `SELECT stack(2, 'a', 1, 'b', 2) AS (x, y)`.
Status rewrite_stack_select(std::string_view sql, Tokens& tokens);

}  // namespace corvane
