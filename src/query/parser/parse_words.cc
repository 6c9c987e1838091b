// The small rules that all others share: names, lists of names and constants.
#include <charconv>

#include "data/text_value.h"
#include "query/ast/tree_calls.h"
#include "query/parser/grammar.h"

namespace corvane {
namespace {

using enum TokenKind;

// `[1, -2.5]` as packed 32-bit floats.
Value parse_float_array(SqlParser& parser) {
  std::string bytes;
  while (!parser.accept(RBracket)) {
    const bool negative = parser.accept(Minus);
    if (!parser.at(IntLit) && !parser.at(FloatLit)) {
      parser.fail_got("Expected number in array literal");
      break;
    }
    const Token& token = parser.advance();
    const float size = token.kind == IntLit ? static_cast<float>(token.integer) : static_cast<float>(token.real);
    const float element = negative ? -size : size;
    bytes.append(reinterpret_cast<const char*>(&element), sizeof element);
    parser.accept(Comma);
  }
  return Value::binary(std::move(bytes));
}

// The number that has just been read.
Value float_value(const SqlParser& parser, const Token& token) {
  constexpr size_t kShortNumber = 16;  // 15 digits and a point
  const size_t room = parser.current().start - token.start;
  if (!parser.keeps_digits() || room <= kShortNumber) return Value::float64(token.real);
  std::string written(parser.sql().substr(token.start, room));
  std::erase(written, '_');
  double number;
  written.resize(std::from_chars(written.data(), written.data() + written.size(), number).ptr - written.data());
  return written_number(written, token.real);
}

}  // namespace

std::string parse_identifier(SqlParser& parser) {
  if (parser.at(Identifier)) return std::string(parser.advance().text());
  parser.syntax_error("Expected identifier");
  return {};
}

void expect_word(SqlParser& parser, std::string_view word, std::string_view message) {
  if (!equals_ignoring_case(parse_identifier(parser), word)) parser.syntax_error(message);
}

std::string parse_table_name(SqlParser& parser) {
  std::string name = parse_identifier(parser);
  if (parser.accept(Dot)) (name += '.') += parse_identifier(parser);
  return name;
}

Names parse_identifier_list(SqlParser& parser) {
  Names names;
  do {
    names.push_back(parse_identifier(parser));
  } while (parser.accept(Comma));
  return names;
}

Names parse_identifiers_in_parentheses(SqlParser& parser) {
  parser.expect(LParen);
  Names names = parse_identifier_list(parser);
  parser.expect(RParen);
  return names;
}

std::string parse_column_ref(SqlParser& parser) {
  std::string name(parser.advance().text());
  while (parser.accept(Dot)) {
    if (!parser.at(Identifier)) parser.fail("Expected identifier after '.'");
    (name += '.') += parser.advance().text();
  }
  return name;
}

Names parse_column_name_list(SqlParser& parser) {
  Names names;
  do {
    if (!parser.at(Identifier)) parser.fail("Expected column name");
    names.push_back(parse_column_ref(parser));
  } while (parser.accept(Comma));
  return names;
}

OptionalName accept_option_value(SqlParser& parser, std::initializer_list<TokenKind> kinds) {
  if (parser.accept(On)) return "on";  // as in HEADER ON
  if (std::ranges::count(kinds, parser.kind()) == 0) return {};
  return parser.at(Identifier) ? parse_identifier(parser) : render_sql_expr(parse_literal_value(parser));
}

bool begins_constant(TokenKind kind) {
  return kind == Null || kind == True || kind == False || kind == StringLit || kind == IntLit || kind == FloatLit ||
         kind == Minus || kind == LBracket || kind == Parameter;
}

Value parse_literal_value(SqlParser& parser) {
  if (!begins_constant(parser.kind())) parser.fail_got("Expected literal value");
  const Token& token = parser.advance();
  switch (token.kind) {
    case True:
    case False:
      return Value::boolean(token.kind == True);
    case IntLit:
      return Value::int64(token.integer);
    case FloatLit:
      return float_value(parser, token);
    case StringLit:
      return parser.is_for_client() ? Value::untyped(token.unescaped()) : Value::string(token.unescaped());
    case Parameter:
      return parser.parameter(token);
    case LBracket:
      return parse_float_array(parser);
    case Minus:
      if (parser.accept(LeastInt)) return Value::int64(INT64_MIN);
      if (parser.at(IntLit) || parser.at(FloatLit)) return *negated(parse_literal_value(parser));
      if (parser.is_for_client() && parser.at(Minus) &&
          (parser.peek(1).kind == IntLit || parser.peek(1).kind == FloatLit)) {
        return parser.advance(), parse_literal_value(parser);  // as psycopg2 binds -5 behind a sign
      }
      if (parser.at(Parameter)) {  // as in a client's `-2.0::float`
        const Value& given = parser.parameter(parser.current());
        if (given.is_null()) return parser.advance(), given;  // or it is described
        if (const auto number = negated(given)) return parser.advance(), *number;
      }
      parser.fail_got("Expected number after '-'");
      return {};
    default:
      return {};
  }
}

}  // namespace corvane
