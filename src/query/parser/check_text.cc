#include "query/parser/check_text.h"

#include <map>
#include <ranges>

#include "query/ast/tree_walk.h"
#include "query/parser/parser.h"

namespace corvane {
namespace {

constexpr std::string_view kMarker = "__corv_reference";

struct Reference {
  size_t start;      // of its qualifier, if it has one
  size_t name, end;  // with the quotes
  SqlExpr marked;    // the whole condition with `kMarker` for the name
};

bool may_be_name(const Token& token) {
  return token.kind == TokenKind::Identifier ||
         (token.kind <= TokenKind::Recursive && token.kind != TokenKind::Variable);
}

// Only where any name can stand is a word a reference.
std::vector<Reference> references_to(const std::string& check, std::string_view name) {
  const Result<Tokens> tokens = tokenize(check);
  std::vector<Reference> found;
  for (size_t i = 0; tokens && i + 1 < tokens->size(); ++i) {
    const Token& token = (*tokens)[i];
    const TokenKind next = (*tokens)[i + 1].kind;
    if (!may_be_name(token) || token.text() != name || next == TokenKind::LParen || next == TokenKind::Dot) continue;
    const bool is_quoted = check[token.start] == '"' || check[token.start] == '`';
    const size_t size = name.size() + (is_quoted ? 2 : 0);
    Result<SqlExpr> marked = parse_expression(std::string(check).replace(token.start, size, kMarker));
    if (!marked) continue;
    size_t first = i;
    while (first >= 2 && (*tokens)[first - 1].kind == TokenKind::Dot) first -= 2;
    found.push_back({(*tokens)[first].start, token.start, token.start + size, std::move(*marked)});
  }
  return found;
}

// As it has to be written to be read as this name.
std::string as_identifier(std::string_view name) {
  const Result<Tokens> tokens = tokenize(name);
  const bool is_plain = tokens && (*tokens)[0].kind == TokenKind::Identifier && (*tokens)[0].text() == name;
  const char quote = name.contains('"') ? '`' : '"';
  return is_plain ? std::string(name) : concat(quote, name, quote);
}

std::string_view column_in(const SqlExpr& tree) {
  const auto* column = without_parentheses(tree).get_if<expr::Column>();
  return column ? std::string_view(column->name).substr(column->name.rfind('.') + 1) : "";
}

// Whether the marked column is compared with one of `columns`.
bool is_marker_compared(const SqlExpr& tree, const Names& columns) {
  const auto are_compared = [&](std::string_view marked, std::string_view other) {
    return marked == kMarker && std::ranges::count(columns, other) > 0;
  };
  bool found = false;
  if (const auto* binary = tree.get_if<expr::BinaryOp>(); binary && binary->op <= BinaryOperator::Ge) {
    const std::string_view left = column_in(*binary->left), right = column_in(*binary->right);
    found = are_compared(left, right) || are_compared(right, left);
  } else if (const auto* between = tree.get_if<expr::Between>()) {
    const std::string_view column = column_in(expr::Column{between->column});
    found = are_compared(column_in(*between->low), column) || are_compared(column_in(*between->high), column);
  }
  for_each_child(tree, [&](const SqlExpr& child) { found = found || is_marker_compared(child, columns); });
  return found;
}

}  // namespace

std::string with_references_renamed(const std::string& check, std::string_view name, std::string_view new_name) {
  std::string result = check;
  for (const Reference& reference : references_to(check, name) | std::views::reverse) {
    result.replace(reference.name, reference.end - reference.name, as_identifier(new_name));
  }
  return result;
}

std::string with_decimals_compared(const std::string& check, const Names& decimals) {
  std::map<size_t, std::string_view, std::greater<>> inserted;  // from the last place to the first
  for (const std::string& column : decimals) {
    for (const Reference& reference : references_to(check, column)) {
      if (!is_marker_compared(reference.marked, decimals)) continue;
      inserted.emplace(reference.start, "CAST(");
      inserted.emplace(reference.end, " AS DOUBLE)");
    }
  }
  std::string result = check;
  for (const auto& [place, text] : inserted) result.insert(place, text);
  return result;
}

}  // namespace corvane
