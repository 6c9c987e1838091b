#include "query/parser/lexer.h"

#include <cmath>

#include "base/numbers.h"
#include "data/value.h"

namespace corvane {
namespace {

using enum TokenKind;

// The keywords, in an open hash table that is filled while compiling.
class KeywordTable {
 public:
  consteval KeywordTable() {
    for (size_t index = 0; index <= static_cast<size_t>(Recursive); ++index) {
      const auto kind = static_cast<TokenKind>(index);
      if (kind != Variable) add(kind == ColumnsKw ? "Columns" : kEnumNames<TokenKind>[index], kind);
    }
    add("Rlike", Regexp);
  }

  TokenKind kind_of(std::string_view word) const {
    if (word.size() < 2) return Identifier;
    for (uint8_t slot = hash(word); !slots_[slot].word.empty(); ++slot) {
      if (equals_ignoring_case(slots_[slot].word, word)) return slots_[slot].kind;
    }
    return Identifier;
  }

 private:
  static constexpr uint8_t hash(std::string_view word) {
    return (word[0] & 31) * 37 + (word[1] & 31) * 11 + (word.back() & 31) * 5 + word.size() * 67;
  }

  consteval void add(std::string_view word, TokenKind kind) {
    uint8_t slot = hash(word);
    while (!slots_[slot].word.empty()) ++slot;
    slots_[slot] = {word, kind};
  }

  struct Slot {
    std::string_view word;
    TokenKind kind = Identifier;
  };
  std::array<Slot, 256> slots_{};
};

constexpr KeywordTable kKeywords;

// The token that a character is by itself, or `Eof`.
constexpr auto kPunctuation = [] {
  std::array<TokenKind, 256> kinds;
  kinds.fill(Eof);
  constexpr std::pair<char, TokenKind> kSigns[] = {
      {'*', Star}, {',', Comma}, {'.', Dot},     {'(', LParen},   {')', RParen},   {';', Semicolon},
      {'=', Eq},   {'+', Plus},  {'%', Percent}, {'[', LBracket}, {']', RBracket},
  };
  for (const auto& [sign, kind] : kSigns) kinds[sign] = kind;
  return kinds;
}();

// The length of a text says little of its tokens when it is one long string.
constexpr size_t kMostTokensReserved = 1 << 22;

// As many as a message of PostgreSQL's protocol can bind.
constexpr int64_t kMostParameters = 65'535;

constexpr bool begins_word(char c) { return is_letter(c) || c == '_'; }
constexpr bool continues_word(char c) { return begins_word(c) || is_digit(c); }
constexpr bool is_blank(char c) { return is_space(c) && c != '\v'; }

// Each `read` takes the offset at which something begins and answers the one behind it.
class Lexer {
 public:
  Lexer(std::string_view sql, bool for_client) : sql_(sql), for_client_(for_client) {}

  Result<Tokens> run() && {
    if (sql_.size() > UINT32_MAX) return parse_error("Statement is too large");
    tokens_.reserve(std::min(sql_.size() / 3 + 8, kMostTokensReserved));
    for (size_t at = 0; at < sql_.size();) at = is_blank(sql_[at]) ? at + 1 : read_token(at);
    if (failure_) return *std::move(failure_);
    add(Eof, sql_.size());
    return std::move(tokens_);
  }

 private:
  char letter(size_t at) const { return at < sql_.size() ? sql_[at] : '\0'; }

  Token& add(TokenKind kind, size_t start, std::string_view text = "") {
    return tokens_.emplace_back(
        Token{.kind = kind, .size = static_cast<uint32_t>(text.size()), .start = start, .characters = text.data()});
  }

  size_t stop(Failure failure) {
    failure_ = std::move(failure);
    return sql_.size();
  }
  size_t stop_at(size_t start, std::string_view message, std::string_view detail = "") {
    return stop(parse_error("Syntax error at byte ", start, ": ", message, detail));
  }

  size_t read_sign(TokenKind kind, size_t start, size_t size = 1) {
    add(kind, start);
    return start + size;
  }

  size_t read_token(size_t start) {
    const char first = sql_[start];
    if (const TokenKind kind = kPunctuation[static_cast<uint8_t>(first)]; kind != Eof) return read_sign(kind, start);
    if (begins_word(first)) return read_word(start);
    if (is_digit(first)) return read_number(start);
    const char second = letter(start + 1);
    switch (first) {
      case '\'':
        return read_string(start);
      case '"':
        return read_quoted_identifier(start, "Unterminated double-quoted identifier");
      case '`':
        return read_quoted_identifier(start, "Unterminated backtick-quoted identifier");
      case '-':
        return second == '-' ? std::min(sql_.find('\n', start), sql_.size()) : read_sign(Minus, start);
      case '/':
        return second == '*' ? read_block_comment(start) : read_sign(Slash, start);
      case '<':
        if (second == '>') return read_sign(NotEq, start, 2);
        return second == '=' ? read_sign(Le, start, 2) : read_sign(Lt, start);
      case '>':
        return second == '=' ? read_sign(Ge, start, 2) : read_sign(Gt, start);
      case '!':
        if (second == '=') return read_sign(NotEq, start, 2);
        break;
      case '$':
        if (begins_word(second)) return start + 1 + add(Variable, start, word_at(start + 1)).size;
        if (for_client_ && is_digit(second)) return read_parameter(start);
        break;
    }
    const Token& unknown = add(Unknown, start, sql_.substr(start, 1));
    return for_client_ ? start + 1 : stop(unexpected_character(unknown));
  }

  size_t read_parameter(size_t start) {
    size_t end = start + 1;
    while (is_digit(letter(end))) ++end;
    const std::optional<int64_t> number = parse_integer(sql_.substr(start + 1, end - start - 1));
    if (!number || *number < 1 || *number > kMostParameters) return stop_at(start, "Invalid number of a parameter");
    add(Parameter, start).integer = *number;
    return end;
  }

  std::string_view word_at(size_t start) const {
    size_t end = start + 1;
    while (continues_word(letter(end))) ++end;
    return {sql_.data() + start, end - start};
  }

  size_t read_word(size_t start) {
    const std::string_view word = word_at(start);
    add(kKeywords.kind_of(word), start, word);
    return start + word.size();
  }

  size_t read_block_comment(size_t start) {
    const size_t end = sql_.find("*/", start + 2);
    return end == sql_.npos ? stop(parse_error("Unterminated block comment /* ... */")) : end + 2;
  }

  size_t read_quoted_identifier(size_t start, std::string_view unterminated) {
    const size_t end = sql_.find(sql_[start], start + 1);
    if (end == sql_.npos) return stop_at(start, unterminated);
    add(Identifier, start, sql_.substr(start + 1, end - start - 1));
    return end + 1;
  }

  size_t read_string(size_t start) {
    const size_t first_quote = sql_.find('\'', start + 1);
    size_t end = first_quote;
    while (end != sql_.npos && letter(end + 1) == '\'') end = sql_.find('\'', end + 2);
    if (end == sql_.npos) return stop_at(start, "Unterminated string literal");
    add(StringLit, start, sql_.substr(start + 1, end - start - 1)).has_doubled_quote = end != first_quote;
    return end + 1;
  }

  size_t read_digits(size_t at) const {
    while (is_digit(letter(at)) || (letter(at) == '_' && is_digit(letter(at + 1)))) ++at;
    return at;
  }

  size_t read_number(size_t start) {
    const size_t whole_end = read_digits(start);
    size_t end = letter(whole_end) == '.' ? read_digits(whole_end + 1) : whole_end;
    if (ascii_lower(letter(end)) == 'e') {
      const size_t exponent = end + 1 + (letter(end + 1) == '+' || letter(end + 1) == '-');
      if (is_digit(letter(exponent))) end = read_digits(exponent);
    }

    const std::string_view written = sql_.substr(start, end - start);
    std::string_view digits = written;
    if (std::ranges::count(written, '_') > 0) {
      std::erase(scratch_ = written, '_');
      digits = scratch_;
    }
    if (end == whole_end) {
      const std::optional<int64_t> integer = parse_integer(digits);
      if (digits == "9223372036854775808" && !tokens_.empty() && tokens_.back().kind == Minus) {
        add(LeastInt, start);
        return end;
      }
      if (!integer) return stop_at(start, "Invalid number: ", written);
      add(IntLit, start).integer = *integer;
    } else {
      const std::optional<double> real = parse_float(digits);
      if (!real || std::isinf(*real)) return stop_at(start, "Invalid number: ", written);
      add(FloatLit, start).real = *real;
    }
    return end;
  }

  std::string_view sql_;
  const bool for_client_;
  Tokens tokens_;
  std::string scratch_;
  std::optional<Failure> failure_;
};

}  // namespace

std::string Token::unescaped() const {
  if (!has_doubled_quote) return std::string(text());
  std::string out;
  for (size_t at = 0; at < size; at += characters[at] == '\'' ? 2 : 1) out += characters[at];
  return out;
}

bool Token::is_spelled(std::string_view word) const { return equals_ignoring_case(text(), word); }

std::string Token::debug_text() const {
  std::string out(kEnumNames<TokenKind>[static_cast<size_t>(kind)]);
  if (kind == IntLit) {
    append_integer(out += '(', integer);
  } else if (kind == FloatLit) {
    append_float(out += '(', real, FloatStyle::Debug);
  } else if (kind == Identifier || kind == StringLit || kind == Variable || kind == Unknown) {
    append_debug_string(out += '(', unescaped());
  } else {
    return out;
  }
  return out += ')';
}

Result<Tokens> tokenize(std::string_view sql) { return Lexer(sql, /*for_client=*/false).run(); }

Result<Tokens> tokenize_for_client(std::string_view sql) { return Lexer(sql, /*for_client=*/true).run(); }

Failure unexpected_character(const Token& unknown) {
  std::string shown;  // a lone byte above 127 would make the message invalid UTF-8
  append_utf8(shown, static_cast<uint8_t>(unknown.text()[0]));
  return parse_error("Syntax error at byte ", unknown.start, ": Unexpected character: ", shown);
}

}  // namespace corvane
