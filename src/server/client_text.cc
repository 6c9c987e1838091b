#include "server/client_text.h"

#include "data/text_value.h"
#include "query/ast/tree_calls.h"
#include "query/parser/parser.h"
#include "server/refusal.h"

namespace corvane {
namespace {

using TokenRange = std::span<const Token>;

bool is_operator(TokenKind kind) {
  return kind == TokenKind::Star || kind == TokenKind::Unknown || (kind >= TokenKind::Eq && kind <= TokenKind::Percent);
}

bool is_sign(const Token& token, char sign) { return token.kind == TokenKind::Unknown && token.text()[0] == sign; }
bool is_cast(const Token* token) { return is_sign(token[0], ':') && is_sign(token[1], ':'); }

// Keywords of the engine that PostgreSQL doesn't reserve, so that its clients write them as names without quotes. The
// first ones also name functions.
constexpr TokenKind kFreeWords[] = {
    TokenKind::Count,       TokenKind::Sum,    TokenKind::Avg,       TokenKind::Min,     TokenKind::Max,
    TokenKind::If,          TokenKind::Exists, TokenKind::Truncate,  TokenKind::Replace, TokenKind::Exclude,
    TokenKind::ColumnsKw,   TokenKind::Values, TokenKind::Nulls,     TokenKind::First,   TokenKind::Last,
    TokenKind::Between,     TokenKind::Regexp, TokenKind::Over,      TokenKind::Drop,    TokenKind::View,
    TokenKind::Alter,       TokenKind::Add,    TokenKind::Rename,    TokenKind::Index,   TokenKind::Insert,
    TokenKind::Delete,      TokenKind::Update, TokenKind::Begin,     TokenKind::Commit,  TokenKind::Rollback,
    TokenKind::Transaction, TokenKind::Read,   TokenKind::Partition, TokenKind::Explain, TokenKind::Recursive,
    TokenKind::By,          TokenKind::Set,
};
constexpr size_t kFunctionWords = 12;

// Behind which an operand begins, or a name. A call's parentheses stand behind another token.
bool precedes_operand(TokenKind kind) {
  using enum TokenKind;
  constexpr TokenKind kKinds[] = {LParen,  Comma, Select, Distinct, From,   Join, On,   Where, And,   Or,
                                  Between, By,    Having, Set,      Update, Case, When, Then,  Else,  Star,
                                  Eq,      NotEq, Lt,     Le,       Gt,     Ge,   Plus, Minus, Slash, Percent};
  return std::ranges::count(kKinds, kind) > 0;
}

// Whether `word` is a name behind these tokens, as in `t.count`, `(index BIGINT`, `WHERE NOT read` and `ORDER BY first`.
bool is_name(TokenRange before, const Token* word) {
  using enum TokenKind;
  if (word->kind > Recursive || before.empty()) return false;
  const size_t place = std::ranges::find(kFreeWords, word->kind) - std::begin(kFreeWords);
  if (place == std::size(kFreeWords) || word[1].kind == By) return false;
  if (word->kind == If && (word[1].kind == Not || word[1].kind == Exists)) return false;
  const Token* last = &before.back();
  while (last->kind == Not && last != before.data()) --last;
  const auto follows = [&](auto... kinds) { return ((last->kind == kinds) || ...); };
  if (word->kind == Set && follows(Update) && last != before.data()) return false;  // `DO UPDATE SET a = 1`
  if (follows(Dot, As, Into, Table, Column, To, Exists) || last->is_word("references")) return true;
  if (place < kFunctionWords && word[1].kind == LParen) return false;
  return precedes_operand(last->kind);
}

// Takes `schema` away where it stands before a dot.
void drop_schema(Tokens& tokens, std::string_view schema) {
  size_t kept = 0;
  for (size_t i = 0; i < tokens.size(); ++i) {
    if (tokens[i].is_word(schema) && tokens[i + 1].kind == TokenKind::Dot) {
      ++i;
    } else {
      tokens[kept++] = tokens[i];
    }
  }
  tokens.resize(kept);
}

// Whether a table or an alias of the statement may be called so. In `posts.public` it can only be a column.
bool names_public(TokenRange tokens) {
  for (size_t i = 0; i < tokens.size(); ++i) {
    const bool is_column = i > 1 && tokens[i - 1].kind == TokenKind::Dot && !tokens[i - 2].is_word("public");
    if (tokens[i].is_word("public") && tokens.data()[i + 1].kind != TokenKind::Dot && !is_column) return true;
  }
  return false;
}

struct TypeName {
  std::string words;
  std::optional<int64_t> size = {};  // or precision
  int64_t scale = 0;
  const Token* behind = nullptr;
};

// The type that is named at `token`.
TypeName type_name_at(const Token* token) {
  using enum TokenKind;
  const auto follows = [&](std::initializer_list<std::string_view> words) {
    const Token* next = token;
    return std::ranges::all_of(words, [&](std::string_view word) {
      return (next->kind == Identifier || next->kind <= Recursive) && (next++)->is_spelled(word);
    });
  };
  TypeName type{std::string(token->kind == Identifier ? (token++)->text() : "")};
  if (follows({"precision"}) || follows({"varying"})) (type.words += ' ') += (token++)->text();
  // A token that doesn't fit ends the look ahead.
  if (token[0].kind == LParen && token[1].kind == IntLit) {
    const bool has_scale = token[2].kind == Comma && token[3].kind == IntLit;
    const Token* const closing = token + (has_scale ? 4 : 2);
    if (closing->kind == RParen) {
      type.size = token[1].integer;
      if (has_scale) type.scale = token[3].integer;
      token = closing + 1;
    }
  }
  for (const std::string_view with : {"with", "without"}) {
    if (!follows({with, "time", "zone"})) continue;
    type.words += concat(' ', with, " time zone");
    token += 3;
  }
  type.behind = token;
  return type;
}

// Turns `$1`, `$1::type`, `CAST($1 AS type)`, `'text'::type` and the like into tokens that stand for constants.
class ConstantFinder {
 public:
  using enum TokenKind;

  explicit ConstantFinder(ClientStatement& statement) : statement_(statement) {}

  void add(TokenRange tokens, bool drops_public) {
    const bool is_only_schema = drops_public && !names_public(tokens);
    for (const Token* token = tokens.data(); token < tokens.data() + tokens.size();) {
      if (change_list(token)) continue;
      const bool is_qualifier = drops_public && token->is_word("public") && token[1].kind == Dot;
      if (is_qualifier && (is_only_schema || must_be_schema(token))) {
        token += 2;
      } else if (!change_operator(token)) {
        Tokens& kept = statement_.tokens;
        const bool is_free = is_name(kept, token);
        kept.push_back(*token);
        if (is_free) kept.back().kind = Identifier;
        if (is_free && token->kind == By) kept.back().characters = "by";  // an alias `BY` has always been in lower case
        const TokenKind kind = kept.back().kind;
        is_stored_ = kind == Values || kind == Set || (is_stored_ && kind != Where && kind != Select);
        if (std::optional<ClientConstant> constant = read_constant(token)) {
          stand_in(kept.back(), std::move(*constant));
        } else {
          ++token;
        }
      }
    }
  }

 private:
  // Whether a table or a function stands behind `public.`, as in `FROM public.t`, `public.t.a` and `public.t (a)`.
  bool must_be_schema(const Token* token) const {
    constexpr TokenKind kBeforeTable[] = {From, Join, Into, Update, Table, View, Exists};
    if (token[3].kind == Dot || token[3].kind == LParen) return true;
    const Tokens& kept = statement_.tokens;
    return !kept.empty() && std::ranges::count(kBeforeTable, kept.back().kind) > 0;
  }

  void put(const Token& place, TokenKind kind) { statement_.tokens.emplace_back(place).kind = kind; }

  // `= ANY (` becomes `IN (`, and `<> ALL (` becomes `NOT IN (`.
  bool change_list(const Token*& token) {
    const bool is_any = token[0].kind == Eq && (token[1].is_word("any") || token[1].is_word("some"));
    const bool is_none = token[0].kind == NotEq && token[1].kind == All;
    if (!(is_any || is_none) || token[2].kind != LParen) return false;
    if (is_none) put(*token, Not);
    put(*token, In), put(*token, LParen);
    for (token += 3; token->kind == LParen; ++token) statement_.tokens.push_back(*token);
    list_ = statement_.tokens.size();
    return true;
  }

  // PostgreSQL's own operators become tokens as the parser has them.
  bool change_operator(const Token*& token) {
    if (is_cast(token) && token[2].kind == Identifier) {
      const bool is_text = token[2].is_word("varchar") || token[2].is_word("char");
      put(token[2], ToType);
      token = type_name_at(token + 2).behind;
      for (; token[0].kind == LBracket && token[1].kind == RBracket; token += 2) {
        Token& type = statement_.tokens.back();  // which is then `text[]`
        type.size = statement_.text.data() + token[1].start + 1 - type.characters;
      }
      const bool has_length = token[-3].kind == LParen;  // to which the parser cuts a text
      if (is_text && has_length) statement_.tokens.insert(statement_.tokens.end(), token - 3, token);
      return true;
    }
    // `~` and `!~` are REGEXP, `~~` is LIKE, and a star makes letter case not count.
    const bool negated = is_sign(token[0], '!');
    if (is_sign(token[negated], '~')) {
      if (negated) put(*token, Not);
      token += negated;
      const bool is_like = is_sign(token[1], '~');
      const bool ignores_case = token[1 + is_like].kind == Star;
      put(*token, !is_like ? Regexp : ignores_case ? ILike : Like);
      if (ignores_case && !is_like) {
        constexpr std::string_view kOption = "(?i)";
        put(*token, StringLit);
        statement_.tokens.back().characters = kOption.data();
        statement_.tokens.back().size = kOption.size();
        put(*token, Concat);
      }
      return token += 1 + is_like + ignores_case, true;
    }
    if (is_sign(token[0], '|') && is_sign(token[1], '|')) return put(*token, Concat), token += 2, true;
    if (token->is_word("ilike")) return put(*token, ILike), ++token, true;
    // `OPERATOR(pg_catalog.~)`
    if (token[0].is_word("operator") && token[1].kind == LParen && is_operator(token[2].kind)) {
      token += 2;
      if (!change_operator(token)) statement_.tokens.push_back(*token++);
      return token += token->kind == RParen, true;
    }
    // All texts are in this order.
    const bool is_order = token[0].is_word("collate") && (token[1].is_word("c") || token[1].is_word("default"));
    return is_order && (token += 2, true);
  }

  std::optional<Value> literal_at(const Token* token) const {
    switch (token->kind) {
      case StringLit:
        return Value::untyped(token->unescaped());
      case IntLit:
        return Value::int64(token->integer);
      case FloatLit:
        return written_number(trim(statement_.text.substr(token->start, token[1].start - token->start)), token->real);
      case True:
      case False:
        return Value::boolean(token->kind == True);
      case Null:
        return Value();
      default:
        return std::nullopt;
    }
  }

  // Casts the constant to the type that stands at `token`, and moves `token` behind it. Returns false where the statement
  // itself must cast.
  bool accept_type(ClientConstant& constant, const Token*& token) const {
    const TypeName name = type_name_at(token);
    std::optional<WireType> type = wire_type_named(name.words);
    const bool is_list = name.behind[0].kind == LBracket && name.behind[1].kind == RBracket;
    if (type && is_list) type = list_type_of(*type);
    // Behind the cast that a driver has written, the statement may have its own. A list can only become another.
    const bool was_list = !constant.casts.empty() && item_type_of(constant.casts.back().type);
    if (!type || (was_list && !is_list)) return false;
    constant.casts.push_back({*type, name.size, name.scale, /*drops_fraction=*/!is_stored_});
    token = name.behind + (is_list ? 2 : 0);
    return true;
  }

  void accept_casts(ClientConstant& constant, const Token*& token) const {
    while (is_cast(token)) {
      const Token* type = token + 2;
      if (!accept_type(constant, type)) return;
      token = type;
    }
  }

  // Moves `token` behind the constant that it begins, if it begins one. Only parameters and lists need no type.
  std::optional<ClientConstant> read_constant(const Token*& token) {
    const Tokens& kept = statement_.tokens;  // up to `token`
    ClientConstant constant{.is_list = kept.size() == list_ + 1};
    if (constant.is_list && token->is_word("current_schemas") && token[3].kind == RParen) {
      constant.literal = Value::untyped("{public}");  // the one list that a function makes
      token += 4;
      return constant;
    }
    const TokenKind before = kept.size() > 1 ? kept[kept.size() - 2].kind : Eof;
    if (token->is_word("array") && token[1].kind == LBracket) {
      const bool is_read_by_parser = before == LParen && kept.size() > 2 && kept[kept.size() - 3].kind == In;
      return is_read_by_parser ? std::nullopt : read_array(token, constant);
    }
    const bool is_call = token[0].kind == Cast && token[1].kind == LParen && token[2].kind != Eof;
    // `(-5)::bigint`, where these are no parentheses of a call.
    const bool is_enclosed = token->kind == LParen && precedes_operand(before);
    const Token* written = token + (is_call ? 2 : is_enclosed);
    const bool is_negative = written != token && written->kind == Minus;  // as psycopg2 writes -5
    written += is_negative;
    const Token* next = written + 1;
    accept_casts(constant, next);
    if (is_call && (next->kind != As || !accept_type(constant, ++next))) return std::nullopt;
    if (is_call || is_enclosed) {
      if ((next++)->kind != RParen) return std::nullopt;
      if (is_enclosed && !is_cast(next)) return std::nullopt;
      accept_casts(constant, next);
    }
    if (written->kind == Parameter && !is_negative) {
      constant.parameter = written->integer;
      std::vector<WireType>& types = statement_.types;
      types.resize(std::max(types.size(), constant.parameter), WireType::Unknown);
      WireType& type = types[constant.parameter - 1];
      if (type == WireType::Unknown && !constant.casts.empty()) type = constant.casts.front().type;
    } else {
      const bool is_typed = !constant.casts.empty();
      std::optional<Value> literal = is_typed || constant.is_list ? literal_at(written) : std::nullopt;
      if (literal && is_negative) literal = negated(*literal);
      if (!literal) return std::nullopt;
      constant.literal = *std::move(literal);
    }
    token = next;
    return constant;
  }

  // `ARRAY[0.5, -1]`, as psycopg2 writes a list.
  std::optional<ClientConstant> read_array(const Token*& token, ClientConstant constant) const {
    std::vector<Value> numbers;
    const Token* next = token + 1;
    do {
      const bool is_negative = (++next)->kind == Minus;
      next += is_negative;
      if (next->kind != IntLit && next->kind != FloatLit) return std::nullopt;
      const Value number = *literal_at(next++);
      numbers.push_back(is_negative ? *negated(number) : number);
    } while (next->kind == Comma);
    if (next->kind != RBracket) return std::nullopt;
    constant.literal = Value::array(std::move(numbers));
    accept_casts(constant, ++next);
    if (next[0].kind == RParen && next[1].kind == LBracket) return std::nullopt;  // `(ARRAY[1, 2])[1]`
    token = next;
    return constant;
  }

  void stand_in(Token& token, ClientConstant constant) {
    token.kind = Parameter;
    token.integer = std::ssize(statement_.constants);
    statement_.constants.push_back(std::move(constant));
  }

  ClientStatement& statement_;
  size_t list_ = SIZE_MAX;  // behind this place stands a constant that is one
  bool is_stored_ = false;  // what VALUES or SET gives, where PostgreSQL would round a number
};

// A list of texts, as clients write one that has no type.
Result<Value> list_of(const Value& text) {
  const Result<Value> list = value_of_text(render_sql_expr(text), *list_type_of(WireType::Text));
  if (!list) return refuse(SqlState::SyntaxError, "malformed array literal: \"", render_sql_expr(text), '"');
  return list;
}

// A list that nothing is compared with can only be a vector.
Result<Value> vector_of(const Value& list) {
  std::string text = render_sql_expr(list);
  if (parse_vector_text(text)) return Value::untyped(std::move(text));
  return refuse(SqlState::SyntaxError, "a list can stand behind = ANY or <> ALL, or be a vector of numbers");
}

Result<Value> value_of(const ClientConstant& constant, const Value& given) {
  Value value = given;
  for (const CastTarget& target : constant.casts) value = TRY(cast_parameter(value, target));
  if (value.is_null()) return value;
  if (constant.is_list && value.kind() != ValueKind::Array) return list_of(value);
  if (!constant.is_list && value.kind() == ValueKind::Array) return vector_of(value);
  return value;
}

// What the tokens of the kind `Parameter` stand for.
Result<std::vector<Value>> constants_of(const ClientStatement& statement, std::span<const Value> parameters) {
  std::vector<Value> values;
  for (const ClientConstant& constant : statement.constants) {
    const bool is_literal = constant.parameter == 0;
    values.push_back(TRY(value_of(constant, is_literal ? constant.literal : parameters[constant.parameter - 1])));
  }
  return values;
}

}  // namespace

Result<std::vector<ClientStatement>> split_statements(std::string_view text, bool has_public_database) {
  using enum TokenKind;
  if (!is_valid_utf8(text)) return refuse(SqlState::InvalidText, "invalid byte sequence for encoding \"UTF8\"");
  Tokens tokens = TRY(tokenize_for_client(text));
  drop_schema(tokens, "pg_catalog");
  // Looking two tokens ahead then needs no care.
  const Token end = tokens.back();
  tokens.insert(tokens.end(), 2, end);
  std::vector<ClientStatement> statements;
  for (size_t begin = 0; tokens[begin].kind != Eof; ++begin) {
    const size_t first = begin;
    while (tokens[begin].kind != Semicolon && tokens[begin].kind != Eof) ++begin;
    if (begin > first) {
      ClientStatement& statement = statements.emplace_back(ClientStatement{text});
      const TokenRange own = TokenRange(tokens).subspan(first, begin - first);
      ConstantFinder(statement).add(own, !has_public_database);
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
