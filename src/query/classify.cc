#include "query/classify.h"

#include "query/lexer.h"

namespace corvane {
namespace {

constexpr std::pair<std::string_view, std::string_view> kFamilyByFirstWord[] = {
    {"BEGIN", "transaction"},   {"COMMIT", "transaction"}, {"ROLLBACK", "transaction"}, {"SAVEPOINT", "transaction"},
    {"RELEASE", "transaction"}, {"SET", "session"},        {"RESET", "session"},        {"CREATE", "write"},
    {"DROP", "write"},          {"ALTER", "write"},        {"INSERT", "write"},         {"UPDATE", "write"},
    {"DELETE", "write"},        {"TRUNCATE", "write"},     {"COPY", "write"},           {"SHOW", "write"},
    {"PRAGMA", "write"},        {"REINDEX", "write"},
};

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
  for (const auto& [word, family] : kFamilyByFirstWord) {
    if (equals_ignoring_case(first->text(), word)) return family;
  }
  return "read";
}

const SqlStatement& behind_with(const SqlStatement& statement) {
  const auto* entry = statement.get_if<statement::Cte>();
  return entry ? behind_with(*entry->main) : statement;
}

bool is_star(const SelectColumn& item) {
  return item.is<item::All>() || item.is<item::AllExclude>() || item.is<item::AllReplace>() || item.is<item::Columns>();
}

bool is_query(const SqlStatement& statement) {
  const SqlStatement& main = behind_with(statement);
  return main.is<statement::Select>() || main.is<statement::Union>();
}

}  // namespace corvane
