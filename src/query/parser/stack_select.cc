// `SELECT stack(2, 'a', 1, 'b', 2.5) AS (name, value)` is short for
// `SELECT 'a' AS name, CAST(1 AS DOUBLE) AS value UNION ALL SELECT 'b' AS name, CAST(2.5 AS DOUBLE) AS value`.
// What follows, such as FROM and WHERE, belongs to each of these SELECTs; ORDER BY and LIMIT to all of them.
// The tokens are spliced, not the text, so strings and comments stay what they are and positions stay true.
#include "query/ast/tree_walk.h"
#include "query/parser/grammar.h"

namespace corvane {
namespace {

using enum TokenKind;
using TokenSpan = std::span<const Token>;

constexpr size_t kHeadTokens = 5;  // SELECT stack ( 2 ,

// `Eof` ends the comparison before it can pass the last token.
bool begins_stack_select(const Token* token) {
  return token[0].kind == Select && token[1].is_word("stack") && token[2].kind == LParen && token[3].kind == IntLit &&
         token[4].kind == Comma;
}

// For each opening parenthesis the index of the closing one, or 0.
Vector<size_t> pair_parentheses(TokenSpan tokens) {
  Vector<size_t> closing(tokens.size());
  Vector<size_t> open;
  for (size_t index = 0; index < tokens.size(); ++index) {
    if (tokens[index].kind == LParen) open.push_back(index);
    if (tokens[index].kind != RParen || open.empty()) continue;
    closing[open.back()] = index;
    open.pop_back();
  }
  return closing;
}

std::vector<TokenSpan> split_top_level_commas(TokenSpan tokens) {
  std::vector<TokenSpan> pieces;
  ptrdiff_t depth = 0;
  auto begin = tokens.begin();
  for (auto token = begin; token != tokens.end(); ++token) {
    depth += (token->kind == LParen || token->kind == LBracket) - (token->kind == RParen || token->kind == RBracket);
    if (token->kind == Comma && depth == 0) pieces.emplace_back(std::exchange(begin, token + 1), token);
  }
  pieces.emplace_back(begin, tokens.end());
  return pieces;
}

// The first token that belongs to no single SELECT, from `begin` on.
size_t end_of_select(TokenSpan tokens, const Vector<size_t>& closing, size_t begin) {
  constexpr std::array kEnds = {Order, Limit, Offset, Union, Intersect, Except, RParen, Semicolon, Eof};
  size_t end = begin;
  for (; std::ranges::count(kEnds, tokens[end].kind) == 0; end = std::max(end, closing[end]) + 1) {
    if (tokens[end].kind == LParen && closing[end] == 0) return begin;  // the parser will say so
  }
  return end;
}

// Whether a column holds only numbers, a float among them.
bool needs_cast(const std::vector<TokenSpan>& values, size_t column, size_t columns) {
  bool has_float = false;
  for (size_t index = column; index < values.size(); index += columns) {
    TokenSpan value = values[index];
    if (!value.empty() && value[0].kind == Minus) value = value.subspan(1);
    if (value.size() != 1 || (value[0].kind != IntLit && value[0].kind != FloatLit)) return false;
    has_float |= value[0].kind == FloatLit;
  }
  return has_float;
}

void append_rows(const std::vector<TokenSpan>& values, const std::vector<TokenSpan>& names, TokenSpan clauses,
                 Tokens& out) {
  std::vector<bool> cast;
  for (size_t column = 0; column < names.size(); ++column) cast.push_back(needs_cast(values, column, names.size()));

  for (size_t index = 0; index < values.size(); ++index) {
    const TokenSpan value = values[index];
    // An empty value still points at the comma or parenthesis behind it.
    const auto add = [&, start = value.data()->start](std::initializer_list<TokenKind> kinds) {
      for (const TokenKind kind : kinds) {
        const std::string_view text = kind == Identifier ? "DOUBLE" : "";
        out.push_back(
            {.kind = kind, .size = static_cast<uint32_t>(text.size()), .start = start, .characters = text.data()});
      }
    };
    const size_t column = index % names.size();
    if (index > 0 && column == 0) {
      out.insert(out.end(), clauses.begin(), clauses.end());
      add({Union, All});
    }
    add({column == 0 ? Select : Comma});
    if (cast[column]) add({Cast, LParen});
    out.insert(out.end(), value.begin(), value.end());
    if (cast[column]) add({As, Identifier, RParen});
    add({As});
    out.push_back(names[column].front());
  }
  out.insert(out.end(), clauses.begin(), clauses.end());
}

Status splice(SqlParser& parser, uint64_t rows, TokenSpan value_tokens, TokenSpan name_tokens, TokenSpan clauses,
              Tokens& out) {
  const std::vector<TokenSpan> values = split_top_level_commas(value_tokens);
  const std::vector<TokenSpan> names = split_top_level_commas(name_tokens);
  uint64_t wanted;
  if (__builtin_mul_overflow(rows, names.size(), &wanted)) wanted = UINT64_MAX;
  if (values.size() != wanted) {
    return parse_error("STACK expected ", wanted, " values for ", rows, " rows and ", names.size(), " columns, got ",
                       values.size());
  }
  size_t name_bytes = 0;
  for (const TokenSpan name : names) {
    if (name.size() != 1) parser.syntax_error(*name.data(), "Expected identifier");
    name_bytes += name.data()->size;
  }
  if (rows * (name_bytes / kBytesPerNode + clauses.size()) > kMaxCopiedNodes)
    parser.syntax_error(name_tokens[0], "Statement is too large");
  if (parser.failure()) return *parser.failure();
  append_rows(values, names, clauses, out);
  return {};
}

// Appends the tokens from `begin` to `end`, rewritten.
Status rewrite(SqlParser& parser, TokenSpan tokens, const Vector<size_t>& closing, size_t begin, size_t end,
               size_t depth, Tokens& out) {
  if (depth > kMaxTreeDepth) return parse_error("Statement is nested too deeply");
  for (size_t index = begin; index < end; ++index) {
    const size_t values_end = begins_stack_select(&tokens[index]) ? closing[index + 2] : 0;
    const size_t names_end = values_end != 0 && tokens[values_end + 1].kind == As ? closing[values_end + 2] : 0;
    if (names_end == 0) {
      out.push_back(tokens[index]);
      continue;
    }
    const size_t select_end = end_of_select(tokens, closing, names_end + 1);
    Tokens clauses;
    TRY(rewrite(parser, tokens, closing, names_end + 1, select_end, depth + 1, clauses));
    TRY(splice(parser, tokens[index + 3].integer, tokens.subspan(index + kHeadTokens, values_end - index - kHeadTokens),
               tokens.subspan(values_end + 3, names_end - values_end - 3), clauses, out));
    index = select_end - 1;
  }
  return {};
}

}  // namespace

Status rewrite_stack_select(std::string_view sql, Tokens& tokens) {
  if (std::ranges::none_of(tokens, [](const Token& token) { return begins_stack_select(&token); })) return {};

  SqlParser parser(sql, tokens);
  Tokens out;
  TRY(rewrite(parser, tokens, pair_parentheses(tokens), 0, tokens.size(), 0, out));
  tokens = std::move(out);
  return {};
}

}  // namespace corvane
