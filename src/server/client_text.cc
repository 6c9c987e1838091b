#include "server/client_text.h"

#include "query/parser/parser.h"

namespace corvane {
namespace {

using TokenRange = std::span<const Token>;

bool is_sign(const Token& token, char sign) { return token.kind == TokenKind::Unknown && token.text()[0] == sign; }

// The name of a type that begins at `token`, and the token behind it.
std::pair<std::string, const Token*> type_name_at(const Token* token) {
  using enum TokenKind;
  const auto follows = [&](std::initializer_list<std::string_view> words) {
    const Token* next = token;
    return std::ranges::all_of(words, [&](std::string_view word) {
      return (next->kind == Identifier || next->kind <= Recursive) && (next++)->is_spelled(word);
    });
  };
  std::string name(token->kind == Identifier ? (token++)->text() : "");
  if (follows({"precision"}) || follows({"varying"})) (name += ' ') += (token++)->text();
  // A length, or precision and scale, which no type here has. A token that doesn't fit ends the look ahead.
  if (token[0].kind == LParen && token[1].kind == IntLit) {
    const Token* behind = token + 2;
    if (behind[0].kind == Comma && behind[1].kind == IntLit) behind += 2;
    if (behind->kind == RParen) token = behind + 1;
  }
  for (const std::string_view with : {"with", "without"}) {
    if (!follows({with, "time", "zone"})) continue;
    name += concat(' ', with, " time zone");
    token += 3;
  }
  return {std::move(name), token};
}

// Turns `$1`, `$1::type` and `'text'::type` into tokens that stand for constants.
class ConstantFinder {
 public:
  using enum TokenKind;

  explicit ConstantFinder(ClientStatement& statement) : statement_(statement) {}

  void add(TokenRange tokens) {
    for (const Token* token = tokens.data(); token != tokens.data() + tokens.size();) {
      const bool is_parameter = token->kind == Parameter;
      const bool has_type = is_sign(token[1], ':') && is_sign(token[2], ':');
      if (!is_parameter && !(has_type && token->kind == StringLit)) {
        statement_.tokens.push_back(*token++);
        continue;
      }
      ClientConstant constant;
      const Token* next = token + 1;
      if (is_parameter) {
        constant.parameter = token->integer;
        statement_.parameters = std::max(statement_.parameters, constant.parameter);
      } else {
        constant.literal = Value::untyped(token->unescaped());
      }
      if (has_type) {
        const auto [name, behind] = type_name_at(token + 3);
        constant.type = wire_type_named(name);
        if (constant.type) next = behind;
      }
      if (!is_parameter && !constant.type) {
        statement_.tokens.push_back(*token++);
        continue;
      }
      Token& stand_in = statement_.tokens.emplace_back(*token);
      stand_in.kind = Parameter;
      stand_in.integer = std::ssize(statement_.constants);
      statement_.constants.push_back(std::move(constant));
      token = next;
    }
  }

 private:
  ClientStatement& statement_;
};

// What the tokens of the kind `Parameter` stand for.
Result<std::vector<Value>> constants_of(const ClientStatement& statement, std::span<const Value> parameters) {
  std::vector<Value> values;
  for (const ClientConstant& constant : statement.constants) {
    const Value& value = constant.parameter == 0 ? constant.literal : parameters[constant.parameter - 1];
    values.push_back(constant.type ? TRY(cast_parameter(value, *constant.type)) : value);
  }
  return values;
}

}  // namespace

Result<std::vector<ClientStatement>> split_statements(std::string_view text) {
  using enum TokenKind;
  Tokens tokens = TRY(tokenize_for_client(text));
  // Looking two tokens ahead then needs no care.
  const Token end = tokens.back();
  tokens.insert(tokens.end(), 2, end);
  std::vector<ClientStatement> statements;
  for (size_t begin = 0; tokens[begin].kind != Eof; ++begin) {
    const size_t first = begin;
    while (tokens[begin].kind != Semicolon && tokens[begin].kind != Eof) ++begin;
    if (begin > first) {
      ClientStatement& statement = statements.emplace_back(ClientStatement{text});
      ConstantFinder(statement).add(TokenRange(tokens).subspan(first, begin - first));
      Token& eof = statement.tokens.emplace_back(end);
      eof.start = tokens[begin].start;
    }
    if (tokens[begin].kind == Eof) break;
  }
  return statements;
}

Result<SqlStatement> parse_sql(const ClientStatement& statement, std::span<const Value> parameters) {
  return parse_client_statement(statement.text, statement.tokens, TRY(constants_of(statement, parameters)));
}

}  // namespace corvane
