#include "server/catalog_spelling.h"

#include "base/numbers.h"
#include "query/ast/tree_calls.h"
#include "query/executor/bind/scope.h"
#include "storage/table_paths.h"

namespace corvane {
namespace {

constexpr std::pair<std::string_view, std::string_view> kServerFacts[] = {
    {"version", "PostgreSQL 15.0 (Corvane)"},
    {"current_database", "corvane"},
    {"current_schema", "public"},
    {"current_schemas", "{public}"},
    {"current_catalog", "corvane"},
    {"current_user", "corv"},
    {"session_user", "corv"},
    {"pg_get_userbyid", "corv"},
    {"pg_advisory_unlock_all", ""},  // there are none
    {"current_setting", ""},         // unless it is known
    {"to_regclass", ""},             // unless its table is looked for
};

// From PostgreSQL's spelling to the engine's.
class Respelling {
 public:
  // The statement has no parameters.
  explicit Respelling(ClientStatement statement)
      : statement_(std::move(statement)), at_(statement_.tokens.data()), end_(&statement_.tokens.back()) {}

  ClientStatement run() && {
    while (at_ != end_) step();
    out_.push_back(*end_);
    statement_.tokens = std::move(out_);
    return std::move(statement_);
  }

 private:
  using enum TokenKind;

  // `ahead` tokens further on; the last one from there on.
  const Token& peek(ptrdiff_t ahead) const { return at_[std::min(ahead, end_ - at_)]; }
  bool is_sign(ptrdiff_t ahead, char sign) const {
    return peek(ahead).kind == Unknown && peek(ahead).text()[0] == sign;
  }
  void skip(ptrdiff_t count) { at_ += std::min(count, end_ - at_); }
  void keep(ptrdiff_t count = 1) {
    for (; count > 0 && at_ != end_; --count) out_.push_back(*at_++);
  }
  void put(TokenKind kind) { out_.emplace_back(*at_).kind = kind; }

  // Leaves out the bracket that closes what was opened here, if it has been `replaced`.
  void open(bool replaced) { open_.push_back(replaced); }
  void close() {
    const bool is_replaced = !open_.empty() && open_.back();
    if (!open_.empty()) open_.pop_back();
    is_replaced ? skip(1) : keep();
  }

  // `FROM ((a JOIN b ON …) JOIN c ON …)`: joins are read from left to right anyway.
  void open_joins() {
    ptrdiff_t inside = 0;
    while (peek(inside).kind == LParen) ++inside;
    if (peek(inside).kind != Identifier) return;
    for (; inside > 0; --inside) skip(1), open(true);
  }

  // `pg_catalog.regtype`, `"char"`, `text[]`, `varchar(63)`
  void skip_type() {
    while (peek(1).kind == Dot) skip(2);
    at_ = type_name_at(at_).second;
    while (peek(0).kind == LBracket && peek(1).kind == RBracket) skip(2);
  }

  // The text that a token stands for, or nothing for one that is no constant.
  std::optional<std::string> constant(const Token& token) const {
    if (token.kind == StringLit) return token.unescaped();
    if (token.kind != Parameter) return std::nullopt;
    const Value& value = statement_.constants[token.integer].literal;
    return value.is_null() ? "" : render_sql_expr(value);
  }
  void replace_last(std::string text) {
    out_.back().kind = Parameter;
    out_.back().integer = std::ssize(statement_.constants);
    statement_.constants.push_back({.literal = Value::string(std::move(text))});
  }

  // `'t'::regclass` is the number of a table, unless the text is a number itself.
  bool is_table_name() const {
    const std::optional<std::string> name = constant(peek(0));
    return name && is_sign(1, ':') && is_sign(2, ':') && peek(3).is_word("regclass") && !parse_integer(*name);
  }
  // Puts a search for the table in the place of its name.
  void put_search(const Tokens& search) {
    const std::string name(unquoted(unqualified(*constant(peek(0)))));
    for (const Token& token : std::span(search).first(search.size() - 1)) {
      out_.push_back(token);
      out_.back().start = at_->start;
      if (token.kind == StringLit) replace_last(name);
    }
    skip(1);
  }

  // `'pg/_%' ESCAPE '/'`
  bool change_escape() {
    const bool follows_like = out_.size() > 1 && out_.end()[-2].kind == Like;
    const std::optional<std::string> before = follows_like ? constant(out_.back()) : std::nullopt;
    if (!before || !peek(0).is_word("escape") || peek(1).kind != StringLit) return false;
    const std::string escape = peek(1).unescaped();
    std::string pattern;
    for (const char letter : *before) pattern += escape == std::string_view(&letter, 1) ? '\\' : letter;
    return replace_last(std::move(pattern)), skip(2), true;
  }

  // `FROM current_schema()` becomes `FROM (SELECT current_schema()) current_schema`.
  bool put_fact_as_source() {
    const Token& name = peek(1);
    if (at_->kind != From || name.kind != Identifier || !server_fact(name.text()) || peek(3).kind != RParen)
      return false;
    keep();
    put(LParen);
    put(Select);
    keep(3);
    out_.emplace_back(name).kind = RParen;
    out_.push_back(name);
    return true;
  }

  // `ILIKE 'a%'` becomes `REGEXP '(?is)^a.*$'`, and so does LIKE behind `lower(x)`.
  bool put_pattern() {
    const bool is_pattern = ignores_case_ && !out_.empty() && out_.back().kind == Like;
    const std::optional<std::string> pattern = is_pattern ? constant(peek(0)) : std::nullopt;
    if (!pattern) return false;
    const std::string escape = peek(1).is_word("escape") && peek(2).kind == StringLit ? peek(2).unescaped() : "\\";
    std::string regexp = "(?is)^";
    for (size_t at = 0; at < pattern->size(); ++at) {
      const bool is_escaped = escape == pattern->substr(at, 1) && at + 1 < pattern->size();
      const char letter = (*pattern)[at += is_escaped];
      const bool is_plain = is_letter(letter) || is_digit(letter) || static_cast<uint8_t>(letter) > 127;
      regexp += letter == '%' && !is_escaped   ? ".*"
                : letter == '_' && !is_escaped ? "."
                : is_plain                     ? std::string(1, letter)
                                               : std::string{'\\', letter};
    }
    out_.back().kind = Regexp;
    keep();
    replace_last(regexp + '$');
    if (peek(0).is_word("escape")) skip(2);
    ignores_case_ = false;
    return true;
  }

  // The number of tokens in a short call if `||` or ORDER BY stands in it, which the engine lacks; 0 for any other.
  ptrdiff_t size_of_odd_call() const {
    constexpr ptrdiff_t kMostTokens = 100;
    bool is_odd = false;
    ptrdiff_t size = 1, depth = 0;
    do {
      is_odd |= is_sign(size, '|') || peek(size).kind == Order;
      depth += (peek(size).kind == LParen) - (peek(size).kind == RParen);
    } while (++size < kMostTokens && depth > 0);
    return is_odd && depth == 0 ? size : 0;
  }

  void step() {
    const Token& token = *at_;
    if (change_escape() || put_fact_as_source() || put_pattern()) return;
    static const Tokens kNumber = tokenize("(SELECT oid FROM pg_class WHERE relname = 't')").value();
    static const Tokens kName = tokenize("(SELECT relname FROM pg_class WHERE relname = 't')").value();
    if (token.is_word("ilike")) return ignores_case_ = true, put(Like), skip(1);
    if (is_table_name()) return put_search(kNumber);
    if (token.is_word("to_regclass") && constant(peek(2))) return skip(2), put_search(kName), skip(1);
    // The number 0 stands for no function, whose name is a hyphen.
    if ((token.is_word("typreceive") || token.is_word("typsend")) && peek(2).kind == IntLit) {
      return keep(3), replace_last("-");
    }
    if (token.kind == From && peek(1).kind == LParen) return keep(), open_joins();
    // LIKE compares columns alone.
    const bool is_compared = peek(4).kind == Like || (peek(4).kind == Not && peek(5).kind == Like) ||
                             (ignores_case_ && out_.back().kind == Like);
    const bool is_same = (token.is_word("lower") && is_compared) || token.is_word("quote_ident");
    if (is_same && peek(1).kind == LParen && peek(3).kind == RParen) {
      ignores_case_ |= token.is_word("lower");
      return skip(2), open(true);
    }
    if (token.is_word("pg_catalog") && peek(1).kind == Dot) return skip(2);
    // So clients list options, parents and keys of a table, which has none.
    const bool lists = token.is_word("array_to_string") || token.is_word("array_agg");
    if (const ptrdiff_t size = lists ? size_of_odd_call() : 0; size > 0) return put(Null), skip(size);
    const bool is_quoted = token.kind == Identifier && token.characters != statement_.text.data() + token.start;
    if (token.is_word("collate") && !is_quoted) return skip(1), skip_type();
    if (is_sign(0, ':') && is_sign(1, ':')) return skip(2), skip_type();
    if (is_sign(0, '~')) return put(Regexp), skip(1);
    if (is_sign(0, '!') && is_sign(1, '~')) return put(Not), put(Regexp), skip(2);
    if (token.is_word("operator") && peek(1).kind == LParen) {
      // OPERATOR(pg_catalog.~): only the sign inside is left.
      skip(2);
      while (peek(0).kind == Identifier || peek(0).kind == Dot) skip(1);
      return open(true);
    }
    // `CAST(x AS regclass)` and `AS oid`: types that only catalogs have.
    if (token.kind == As && (peek(1).is_word("regclass") || peek(1).is_word("oid")) && peek(2).kind == RParen) {
      keep(2);
      constexpr std::string_view kText = "text";
      out_.back().characters = kText.data();
      out_.back().size = kText.size();
      return;
    }
    // `(current_schemas(true))[1]`: all that is listed is one schema.
    if (token.kind == LBracket && !out_.empty() && out_.back().kind == RParen) {
      while (at_ != end_ && peek(0).kind != RBracket) skip(1);
      return skip(1);
    }
    if (token.kind == RParen || token.kind == RBracket) return close();
    if (token.kind == LParen || token.kind == LBracket) open(false);
    keep();
  }

  ClientStatement statement_;
  const Token* at_;
  const Token* const end_;
  std::vector<bool> open_;
  bool ignores_case_ = false;  // the next LIKE
  Tokens out_;
};

}  // namespace

const std::string_view* server_fact(std::string_view name) {
  for (const auto& [fact, value] : kServerFacts) {
    if (equals_ignoring_case(fact, name)) return &value;
  }
  return nullptr;
}

ClientStatement respell(ClientStatement statement) { return Respelling(std::move(statement)).run(); }

}  // namespace corvane
