#include "query/parser/token_cursor.h"

#include <numeric>

#include "query/ast/tree_walk.h"

namespace corvane {
namespace {

// clang-format off
constexpr std::string_view kSuggestions[] = {
  "SELECT", "FROM", "WHERE", "AND", "OR", "NOT", "AS", "DISTINCT", "ORDER", "BY", "ASC", "DESC", "LIMIT", "OFFSET",
  "NULLS", "FIRST", "LAST", "LIKE", "IN", "BETWEEN", "IS", "NULL", "GROUP", "HAVING", "COUNT", "SUM", "AVG", "MIN",
  "MAX", "TRUE", "FALSE", "REGEXP", "OVER", "PARTITION", "JOIN", "LEFT", "RIGHT", "FULL", "INNER", "OUTER", "ON",
  "UNION", "ALL", "EXISTS", "CASE", "WHEN", "THEN", "ELSE", "END", "TABLE", "ALTER", "ADD", "COLUMN", "RENAME",
  "TRUNCATE", "INDEX", "UNIQUE", "USING", "INSERT", "INTO", "VALUES", "DELETE", "UPDATE", "SET", "BEGIN", "COMMIT",
  "ROLLBACK", "TRANSACTION", "READ", "WITH", "EXPLAIN", "RECURSIVE", "EXCLUDE", "REPLACE",
};
constexpr std::string_view kClauseKeywords[] = {
  "SELECT", "FROM", "WHERE", "JOIN", "LEFT", "RIGHT", "INNER", "ORDER", "GROUP", "HAVING", "LIMIT", "OFFSET", "UNION",
  "INSERT", "DELETE",
};
// clang-format on
constexpr size_t kLongestKeyword = 11;
constexpr size_t kFarthestSuggestion = 2;
constexpr int kContextCharacters = 16;

// In upper case with one byte for each character, which is enough to compare it with keywords. Of a long word,
// only as much as is too long for any of them.
std::string comparable(std::string_view word) {
  std::string out;
  for (const char byte : word.substr(0, 4 * (kLongestKeyword + kFarthestSuggestion + 1))) {
    if (!is_utf8_continuation(byte)) out += ascii_upper(byte);
  }
  return out;
}

bool is_within_edits(std::string_view word, std::string_view keyword, size_t edits) {
  if (word.size() > keyword.size() + edits || keyword.size() > word.size() + edits) return false;
  std::array<size_t, kLongestKeyword + 1> distances;  // from the word so far to each prefix of the keyword
  std::iota(distances.begin(), distances.end(), 0);
  for (const char letter : word) {
    size_t diagonal = distances[0]++;
    for (size_t i = 1; i <= keyword.size(); ++i) {
      const size_t best = std::min({distances[i] + 1, distances[i - 1] + 1, diagonal + (letter != keyword[i - 1])});
      diagonal = std::exchange(distances[i], best);
    }
  }
  return distances[keyword.size()] <= edits;
}

std::optional<std::string_view> suggest_keyword(const Token& token) {
  if (token.kind != TokenKind::Identifier) return {};
  const std::string word = comparable(token.text());
  for (const std::string_view keyword : kSuggestions) {
    if (word.size() == keyword.size() + 1 && word.starts_with(keyword)) return keyword;
  }
  for (size_t edits = 0; edits <= kFarthestSuggestion; ++edits) {
    for (const std::string_view keyword : kSuggestions) {
      if (is_within_edits(word, keyword, edits)) return keyword;
    }
  }
  return {};
}

std::string text_near(std::string_view sql, size_t position) {
  size_t begin = position;
  size_t end = position;
  for (int characters = 0; characters < kContextCharacters; ++characters) {
    while (begin > 0 && is_utf8_continuation(sql[--begin])) continue;
    while (end < sql.size() && ++end < sql.size() && is_utf8_continuation(sql[end])) continue;
  }
  std::string near(sql.substr(begin, end - begin));
  std::ranges::replace(near, '\n', ' ');
  return near;
}

}  // namespace

std::string_view misspelt_clause_keyword(std::string_view word) {
  if (word.size() < 4) return {};
  const std::string upper = comparable(word);
  const auto found =
      std::ranges::find_if(kClauseKeywords, [&](auto keyword) { return is_within_edits(upper, keyword, 1); });
  return found == std::end(kClauseKeywords) ? std::string_view() : *found;
}

const Token* SqlParser::closing_parenthesis() const {
  size_t open = 0;
  for (const Token* token = current_; token != last_; ++token) {
    open += token->kind == TokenKind::LParen;
    if (token->kind == TokenKind::RParen && --open == 0) return token;
  }
  return nullptr;
}

void SqlParser::fail_with(Failure failure) {
  if (!failure_) failure_ = std::move(failure);
  current_ = last_;
}

void SqlParser::fail(std::string_view message) { fail_with(parse_error(message)); }

void SqlParser::fail_got(std::string_view message) { fail(concat(message, ", got ", current().debug_text())); }

void SqlParser::syntax_error(const Token& token, std::string_view message) {
  if (failure_) return;
  const std::string_view before = sql_.substr(0, token.start);
  const size_t line = std::ranges::count(before, '\n') + 1;
  const size_t column = count_characters(before.substr(before.rfind('\n') + 1)) + 1;
  fail(concat("Syntax error at ", line, ":", column, " (pos ", token.start, "): ", message,
              " (near: ", text_near(sql_, token.start), ")"));
}

void SqlParser::syntax_error_with_suggestion(std::string_view message) {
  const std::optional<std::string_view> keyword = suggest_keyword(current());
  syntax_error(keyword ? concat(message, " (did you mean ", *keyword, "?)") : message);
}

void SqlParser::fail_expecting(TokenKind kind) {
  const std::string_view wanted = kEnumNames<TokenKind>[static_cast<size_t>(kind)];
  syntax_error_with_suggestion(concat("Expected ", wanted, ", got ", current().debug_text()));
}

bool SqlParser::may_add(size_t nodes) {
  if (nodes > kMaxCopiedNodes - copied_nodes_) syntax_error("Statement is too large");
  if (!failure_) copied_nodes_ += nodes;
  return !failure_;
}

SqlExpr SqlParser::copy(const SqlExpr& expression) {
  return !failure_ && may_add(measure(&expression).nodes) ? expression : SqlExpr();
}

}  // namespace corvane
