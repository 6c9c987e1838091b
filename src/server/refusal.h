// Errors that PostgreSQL's clients know by their SQLSTATE.
#pragma once

#include <utility>

#include "base/result.h"

namespace corvane {

enum class SqlState : uint8_t {
  InvalidText,   // bytes that are no value of the parameter's type
  InvalidValue,  // a text that is none
  TooLargeNumber,
  InvalidSetting,
  OpenTransaction,  // which has to end first
  NoTransaction,
  FailedTransaction,  // ROLLBACK has to come first
  ReadOnlyTransaction,
  TooManyStatements,  // none of them has ended in time
  UnknownStatement,
  UnknownPortal,
  UnknownParameter,
  StatementExists,
  ProtocolViolation,
  Unsupported,
  ChangedResult,
  SyntaxError,
  UsedPortal,
  TooManyColumns,
  TooLongRow,
  TooMuchHeld,  // by prepared statements and portals
};

inline constexpr std::string_view kSqlStates[] = {
    "22021", "22P02", "22003", "22023", "25001", "25P01", "25P02", "25006", "53300", "26000", "34000",
    "42P02", "42P05", "08P01", "0A000", "0A000", "42601", "55000", "54011", "54000", "53200",
};

// The kinds of these errors are numbered behind those of the engine.
inline constexpr uint8_t kFirstRefusal = std::to_underlying(ErrorKind::Other) + 1;

constexpr ErrorKind kind_of(SqlState state) {
  return static_cast<ErrorKind>(kFirstRefusal + std::to_underlying(state));
}

Failure refuse(SqlState state, const auto&... pieces) { return fail(kind_of(state), pieces...); }

// By what the engine says of it, at once or at COMMIT. Drivers raise errors of their own for a violated constraint and
// for a conflict, after which programs run the transaction again.
inline constexpr std::pair<std::string_view, std::string_view> kKnownFailures[] = {
    {"UNIQUE constraint violated", "23505"},      {"PRIMARY KEY constraint violated", "23505"},
    {"Duplicate key in unique", "23505"},         {"CHECK constraint violated", "23514"},
    {"FOREIGN KEY constraint violated", "23503"}, {"NOT NULL constraint violated", "23502"},
    {"Write-write conflict: ", "40001"},          {"Read-write conflict: ", "40001"},
};

// Every other failure of a statement in the engine has the same, unless the client itself has cancelled it.
inline std::string_view sqlstate_of(const Error& error) {
  for (const auto& [words, state] : kKnownFailures) {
    if (error.message.contains(words)) return state;
  }
  if (error.kind == ErrorKind::Interrupted) return "57014";
  const uint8_t kind = std::to_underlying(error.kind);
  return kind < kFirstRefusal ? "42000" : kSqlStates[kind - kFirstRefusal];
}

}  // namespace corvane
