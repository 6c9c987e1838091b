#include "query/parser/classify.h"

#include "query/parser/lexer.h"

namespace corvane {
namespace {

// What has to come behind the first word.
enum class Rest : uint8_t { Anything, Something, Nothing, NothingOrTo };

struct Opening {
  std::string_view word, family;
  Rest rest = Rest::Anything;
};

constexpr Opening kOpenings[] = {
    {"BEGIN", "transaction"},
    {"COMMIT", "transaction", Rest::Nothing},
    {"ROLLBACK", "transaction", Rest::NothingOrTo},
    {"SAVEPOINT", "transaction", Rest::Something},
    {"RELEASE", "transaction"},
    {"SET", "session", Rest::Something},
    {"RESET", "session", Rest::Something},
    {"CREATE", "write", Rest::Something},
    {"DROP", "write", Rest::Something},
    {"ALTER", "write", Rest::Something},
    {"INSERT", "write"},
    {"UPDATE", "write"},
    {"DELETE", "write"},
    {"TRUNCATE", "write"},
    {"COPY", "write", Rest::Something},
    {"SHOW", "write", Rest::Something},
    {"PRAGMA", "write"},
    {"REINDEX", "write"},
};

bool begins(Rest rest, const Token& second) {
  if (second.kind == TokenKind::Eof || second.kind == TokenKind::Semicolon) return rest != Rest::Something;
  return rest == Rest::NothingOrTo ? second.kind == TokenKind::To : rest != Rest::Nothing;
}

bool is_word(const Token& token) {
  return token.kind == TokenKind::Identifier ||
         (token.kind <= TokenKind::Recursive && token.kind != TokenKind::Variable);
}

}  // namespace

std::string_view classify_query(std::string_view sql) {
  const Result<Tokens> tokens = tokenize(sql);
  if (!tokens) return "read";
  const Token* first = nullptr;
  bool ended = false;
  for (const Token& token : *tokens) {
    if (token.kind == TokenKind::Eof) break;
    if (token.kind == TokenKind::Semicolon) {
      ended = first != nullptr;
    } else if (ended) {
      return "multi";
    } else if (!first) {
      first = &token;
    }
  }
  if (!first || !is_word(*first)) return "read";
  for (const auto& [word, family, rest] : kOpenings) {
    if (equals_ignoring_case(first->text(), word) && begins(rest, first[1])) return family;
  }
  return "read";
}

const SqlStatement& behind_with(const SqlStatement& statement) {
  const auto* entry = statement.get_if<statement::Cte>();
  return entry ? behind_with(*entry->main) : statement;
}

const SqlStatement& acting_part(const SqlStatement& statement) {
  const SqlStatement& main = behind_with(statement);
  const auto* explain = main.get_if<statement::Explain>();
  return explain && explain->analyze ? acting_part(*explain->stmt) : main;
}

bool is_star(const SelectColumn& item) {
  return item.is<item::All>() || item.is<item::AllExclude>() || item.is<item::AllReplace>() || item.is<item::Columns>();
}

bool is_query(const SqlStatement& statement) {
  const SqlStatement& main = behind_with(statement);
  return main.is<statement::Select>() || main.is<statement::Union>();
}

}  // namespace corvane
