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

// `text` from `begin` up to the end of the statement, without quotes around it.
std::string name_behind(const ClientStatement& statement, size_t token) {
  const TokenRange rest = TokenRange(statement.tokens).subspan(token);
  if (rest.size() == 2 && (rest[0].kind == TokenKind::Identifier || rest[0].kind == TokenKind::StringLit))
    return rest[0].unescaped();
  const size_t begin = rest[0].start;
  return std::string(trim(statement.text.substr(begin, rest.back().start - begin)));
}

QueryOutput one_row(std::string_view column, std::string_view value) {
  const SchemaPtr schema = arrow::schema({arrow::field(std::string(column), arrow::utf8(), false)});
  return QueryOutput::of_rows(schema, {{Value::string(std::string(value))}}).value();
}

struct Setting {
  std::string_view name, column, value;
};

constexpr Setting kSettings[] = {
    {"transaction isolation level", "transaction_isolation", "read committed"},
    {"server_version", "server_version", "15.0"},
    {"standard_conforming_strings", "standard_conforming_strings", "on"},
    {"search_path", "search_path", "public"},
};

QueryOutput show_setting(std::string_view name) {
  const std::string lower = ascii_lower(name);
  const auto found =
      std::ranges::find_if(kSettings, [&](const Setting& setting) { return lower.contains(setting.name); });
  return found == std::end(kSettings) ? one_row("setting", "") : one_row(found->column, found->value);
}

bool begins_listing(const Token& token) {
  return token.kind == TokenKind::ColumnsKw || token.kind == TokenKind::Eof || token.is_word("tables") ||
         token.is_word("databases") || token.is_word("columns") || token.is_word("fts");
}

bool is_begin(const Tokens& tokens) {
  return tokens[0].kind == TokenKind::Begin || (tokens[0].is_word("start") && tokens[1].kind == TokenKind::Transaction);
}

bool is_read_only(TokenRange options) {
  return std::ranges::adjacent_find(options, [](const Token& first, const Token& second) {
           return first.kind == TokenKind::Read && second.is_word("only");
         }) != options.end();
}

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

std::optional<Isolation> isolation_named_in(const ClientStatement& statement) {
  const Tokens& tokens = statement.tokens;
  if (!is_begin(tokens) && tokens[0].kind != TokenKind::Set) return std::nullopt;
  const auto has = [&](std::string_view word) {
    return std::ranges::any_of(tokens, [&](const Token& token) { return token.is_word(word); });
  };
  if (!has("isolation")) return std::nullopt;
  return has("serializable") ? Isolation::Serializable : has("repeatable") ? Isolation::OneState : Isolation::Newest;
}

Result<ClientCommand> parse_command(const ClientStatement& statement, std::span<const Value> parameters) {
  using enum TokenKind;
  const Tokens& tokens = statement.tokens;
  const Token &first = tokens[0], &second = tokens[1];
  const TokenRange rest = TokenRange(tokens).subspan(1);
  const bool is_meta_command = is_sign(first, '\\') && second.is_word("c") && rest.size() > 1;
  if (is_meta_command || first.is_word("use")) return command::Use{name_behind(statement, is_meta_command ? 2 : 1)};
  if (first.is_word("deallocate")) {
    const std::string name = name_behind(statement, second.is_word("prepare") ? 2 : 1);
    return command::Deallocate{equals_ignoring_case(name, "all") ? std::nullopt : std::optional(name)};
  }
  if (first.kind == Set && !second.is_word("variable") && second.kind != Eof) {
    return QueryOutput(arrow::schema({arrow::field("result", arrow::utf8())}), {});
  }
  if (first.is_word("show") && !begins_listing(second)) return show_setting(name_behind(statement, 1));
  if (is_begin(tokens)) return SqlStatement(statement::BeginTransaction{is_read_only(rest)});
  if (first.kind == End || first.kind == Commit) return SqlStatement(statement::Commit{});
  const auto is_to = [](const Token& token) { return token.kind == To; };
  if (first.is_word("abort")) return SqlStatement(statement::Rollback{});
  if (first.kind == Rollback && std::ranges::none_of(rest, is_to)) return SqlStatement(statement::Rollback{});

  return TRY(parse_sql(statement, parameters));
}

}  // namespace corvane
