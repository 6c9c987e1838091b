#include "query/parser/classify.h"

#include "base/functional.h"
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

constexpr std::string_view kAffected = "rows_affected", kBuffered = "rows_buffered";

}  // namespace

// clang-format off
StatementTraits traits_of(const SqlStatement& statement) {
  using namespace statement;
  using enum StatementTraits::Effect;
  using enum StatementTraits::OwnRows;
  using enum StatementTraits::Answer;
  using Traits = StatementTraits;
  return statement.visit(Overloaded{
      [](const Cte& entry) { return traits_of(*entry.main); },
      [](const OneOf<Select, Union> auto&) { return Traits{Reads, Ignored, Query, kAffected, ""}; },
      [](const Explain&) { return Traits{Reads, Ignored, Plan, kAffected, ""}; },
      [](const OneOf<ShowTables, ShowDatabases, ShowColumns, ShowFtsIndexes, Describe> auto&) {
        return Traits{Reads, Ignored, Listing, kAffected, ""}; },
      [](const OneOf<SetVariable, ResetVariable> auto&) { return Traits{Reads, Ignored, Count, kAffected, ""}; },

      [](const OneOf<Insert, InsertSelect> auto&) {
        return Traits{ChangesRows, Ignored, Count, kBuffered, "INSERT 0 "}; },
      [](const InsertOnConflict&) { return Traits{ChangesRows, Read, Count, kBuffered, "INSERT 0 "}; },
      [](const Update&) { return Traits{ChangesRows, ReadUnderLock, Count, kBuffered, "UPDATE "}; },
      [](const Delete&) { return Traits{ChangesRows, ReadUnderLock, Count, kBuffered, "DELETE "}; },
      [](const OneOf<CopyToParquet, CopyExport> auto&) { return Traits{WritesBeside, Read, Count, kBuffered, ""}; },
      [](const Reindex&) { return Traits{WritesBeside, Ignored, Count, kAffected, ""}; },
      [](const Pragma&) { return Traits{WritesBeside, Ignored, Listing, kAffected, ""}; },
      [](const AnalyzeTable&) { return Traits{WritesBeside, Ignored, Statistics, kAffected, ""}; },

      [](const OneOf<InsertOverwrite, HiveMultiInsert> auto&) {
        return Traits{WritesAtOnce, ReadUnderLock, Count, kBuffered, "INSERT 0 "}; },
      [](const OneOf<CopyFromParquet, CopyImport> auto&) {
        return Traits{WritesAtOnce, Ignored, Count, kBuffered, ""}; },
      [](const CreateView&) { return Traits{WritesAtOnce, Ignored, Count, kAffected, "CREATE TABLE"}; },
      [](const DropView&) { return Traits{WritesAtOnce, Ignored, Count, kAffected, "DROP TABLE"}; },
      [](const CreateFtsIndex&) { return Traits{ChangesTable, Ignored, IndexStatus, kAffected, "CREATE TABLE"}; },
      [](const DropFtsIndex&) { return Traits{ChangesTable, Ignored, IndexStatus, kAffected, "DROP TABLE"}; },
      [](const OneOf<AlterFtsIndexDisable, AlterFtsIndexEnable> auto&) {
        return Traits{ChangesTable, Ignored, IndexStatus, kAffected, "ALTER TABLE"}; },

      [](const OneOf<CreateTable, CreateTableAs> auto&) {
        return Traits{ChangesTable, Ignored, Count, kAffected, "CREATE TABLE"}; },
      [](const OneOf<DropTable, DropIndex> auto&) {
        return Traits{ChangesTable, Ignored, Count, kAffected, "DROP TABLE"}; },
      [](const AlterTable&) { return Traits{ChangesTable, Ignored, Count, kAffected, "ALTER TABLE"}; },
      [](const TruncateTable&) { return Traits{ChangesTable, Ignored, Count, kBuffered, "TRUNCATE TABLE"}; },
      [](const CreateIndex&) { return Traits{ChangesTable, Ignored, Count, kAffected, "CREATE INDEX"}; },

      [](const BeginTransaction&) { return Traits{Controls, Ignored, Count, "txn_id", "BEGIN"}; },
      [](const Commit&) { return Traits{Controls, Ignored, Count, "rows_applied", "COMMIT"}; },
      [](const OneOf<Rollback, RollbackToSavepoint> auto&) { return Traits{Controls, Ignored, Count, "", "ROLLBACK"}; },
      [](const Savepoint&) { return Traits{Controls, Ignored, Count, "", "SAVEPOINT"}; },
      [](const ReleaseSavepoint&) { return Traits{Controls, Ignored, Count, "", "RELEASE"}; },
  });
}
// clang-format on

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

bool is_query(const SqlStatement& statement) { return traits_of(statement).answer == StatementTraits::Query; }

}  // namespace corvane
