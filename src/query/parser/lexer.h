// SQL text to tokens.
#pragma once

#include <string>
#include <string_view>

#include "base/memory.h"
#include "base/result.h"
#include "query/ast/tree_node.h"

namespace corvane {

// Messages show these names. Up to `Recursive`, and but for `Variable`, they are the keywords; other words that the
// grammar knows (SHOW, COPY, ROWS) are identifiers, and so stay free as names. Only clients write `ILike`, `Concat` (`||`)
// and `ToType`, which is the name of the type in `x::text`.
// clang-format off
TREE_ENUM(TokenKind,
  Select, From, Where, And, Or, Not, As, Distinct, Order, By, Asc, Desc, Limit, Offset, Nulls, First, Last, Like, In,
  Between, Is, Null, Group, Having, Count, Sum, Avg, Min, Max, True, False, Regexp, Over, Partition, Join, Left, Right,
  Full, Inner, Outer, Cross, On, Union, Intersect, Except, All, Exists, Cast, Case, When, Then, Else, End, Create, Drop,
  View, Table, Alter, Add, Column, Rename, To, If, Truncate, Index, Unique, Using, Insert, Into, Values, Delete, Update,
  Set, Variable, Begin, Commit, Rollback, Transaction, Read, Exclude, Replace, ColumnsKw, With, Explain, Recursive,
  Star, Comma, Dot, LParen, RParen, Semicolon, Eq, NotEq, Lt, Le, Gt, Ge, Plus, Minus, Slash, Percent, LBracket,
  RBracket, ILike, Concat, ToType, Identifier, StringLit, IntLit, LeastInt, FloatLit, Parameter, Unknown, Eof)
// clang-format on

// It points into the SQL text, which must outlive it.
struct Token {
  // Of an identifier, a variable, a string or a keyword: the characters as written, without quotes or dollar sign.
  std::string_view text() const { return {characters, size}; }
  // `text()` with the doubled quotes and escapes of a string undone.
  std::string unescaped() const;
  // Whether this is an identifier spelled `word`, in any case.
  bool is_word(std::string_view word) const { return kind == TokenKind::Identifier && is_spelled(word); }
  bool is_spelled(std::string_view word) const;
  // `Comma`, `Identifier("a")`, `IntLit(42)`.
  std::string debug_text() const;

  TokenKind kind;
  bool has_doubled_quote;
  bool has_escapes;  // of a client's `E'a\\b'`
  uint32_t size;
  size_t start;  // in bytes
  union {
    const char* characters;
    int64_t integer;  // IntLit, Parameter
    double real;      // FloatLit
  };
};

using Tokens = Vector<Token>;

// The last token, and no other, is `Eof`.
Result<Tokens> tokenize(std::string_view sql);

// The same for the text of a client, who may write more than the engine's own SQL: `$1` is a `Parameter`, `E'a\\b'` a
// string, and a character that begins no token is an `Unknown` one.
Result<Tokens> tokenize_for_client(std::string_view sql);

// The error for a character that begins no token of the engine's SQL.
Failure unexpected_character(const Token& unknown);

// The error of a text that is no SQL.
Failure parse_error(const auto&... pieces) { return invalid_input("Query parse error: ", pieces...); }

}  // namespace corvane
