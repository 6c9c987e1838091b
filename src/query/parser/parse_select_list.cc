// The select list. An item is read as an expression, and its shape then decides the kind of `SelectColumn`.
#include "query/ast/tree_calls.h"
#include "query/ast/tree_walk.h"
#include "query/parser/grammar.h"

namespace corvane {
namespace {

using enum TokenKind;

bool is_alias_keyword(TokenKind kind) {
  constexpr TokenKind kWords[] = {Not, Order, By, Asc, Desc, Nulls, First, Last, In, Is, Null, Group};
  return std::ranges::count(kWords, kind) > 0 || aggregate_of(kind);
}

OptionalName parse_optional_alias(SqlParser& parser, bool after_as) {
  if (after_as ? parser.at(Identifier) : at_possible_alias(parser)) return parse_identifier(parser);
  const bool begins_clause = (parser.at(Order) || parser.at(Group)) && parser.peek(1).kind == By;
  if (is_alias_keyword(parser.kind()) && !begins_clause) return ascii_lower(parser.advance().text());
  return {};
}

OptionalName parse_optional_alias(SqlParser& parser) { return parse_optional_alias(parser, parser.accept(As)); }

[[gnu::noinline]] void parse_star_item(SqlParser& parser, SelectColumn& out) {
  if (parser.accept(Replace)) {
    auto& replacements = out.become<item::AllReplace>().replacements;
    parser.expect(LParen);
    do {
      auto& [expression, name] = replacements.emplace_back();
      parse_expr(parser, expression);
      parser.expect(As);
      name = parse_identifier(parser);
    } while (parser.accept(Comma));
    parser.expect(RParen);
  } else if (parser.accept(Exclude)) {
    parser.expect(LParen);
    out.become<item::AllExclude>().columns = parse_column_name_list(parser);
    parser.expect(RParen);
  }
}

[[gnu::noinline]] void parse_table_star(SqlParser& parser, SelectColumn& out) {
  out.become<item::All>().table = parse_identifier(parser);
  parser.expect(Dot);
  parser.expect(Star);
}

[[gnu::noinline]] void parse_columns_item(SqlParser& parser, SelectColumn& out) {
  parser.expect(LParen);
  if (!parser.at(StringLit)) return parser.syntax_error("COLUMNS requires a string literal pattern");
  out.become<item::Columns>().pattern = parser.advance().unescaped();
  parser.expect(RParen);
}

// `explode(topk_distance(...)) AS (a, b)` is another way to write `explode_rename(topk_distance(...), 'a', 'b')`.
void accept_exploded_names(SqlParser& parser, SqlExpr& expression) {
  auto* call = expression.get_if<expr::Function>();
  if (!call || !parser.at(As) || parser.peek(1).kind != LParen || !equals_ignoring_case(call->name, "explode")) return;
  if (call->args.size() != 1 || !call->args[0].is<expr::TopkDistance>()) return;
  parser.advance();
  become_explode_rename(parser, std::move(call->args[0]), parse_identifiers_in_parentheses(parser), expression);
}

// Reads the alias, and gives the item its kind.
[[gnu::noinline]] void finish_item(SqlParser& parser, SqlExpr& expression, SelectColumn& out) {
  accept_exploded_names(parser, expression);
  const bool has_as = parser.accept(As);
  OptionalName alias = parse_optional_alias(parser, has_as);
  if (auto* column = expression.get_if<expr::Column>()) {
    if (alias) {
      out.kind.emplace<item::ColumnAlias>(std::move(column->name), std::move(*alias));
    } else if (has_as) {
      parser.fail("Expected alias after AS");
    } else {
      out.kind.emplace<item::Column>(std::move(column->name));
    }
  } else if (const expr::Window* window = find_first_window(expression)) {
    for (const OrderByClause& key : window->order_by) {  // the item has its own copy of them
      if (key.expr && (parser.failure() || !parser.may_add(measure(&*key.expr).nodes))) return;
    }
    out.kind.emplace<item::WindowFunction>(window_item(std::move(expression), std::move(alias)));
  } else {
    out.kind.emplace<item::Expression>(std::move(expression), std::move(alias));
  }
}

// An item that is one aggregate and nothing more.
[[gnu::noinline]] void finish_aggregate_item(SqlParser& parser, SqlExpr& call, SelectColumn& out) {
  if (std::optional<item::Aggregate> aggregate = aggregate_item(call)) {
    aggregate->alias = parse_optional_alias(parser);
    out.kind.emplace<item::Aggregate>(*std::move(aggregate));
    return;
  }
  std::string& name = call.get_if<expr::Function>()->name;
  name = ascii_upper(name);
  finish_item(parser, call, out);
}

// An aggregate that begins an item takes one argument at most, and `*` for every function.
[[gnu::noinline]] void parse_leading_aggregate(SqlParser& parser, expr::Function& call) {
  const bool is_count = parser.at(Count);
  call.name = ascii_lower(parser.advance().text());
  parser.expect(LParen);
  if (parser.accept(Distinct)) {
    if (parser.at(Star)) parser.syntax_error("COUNT(DISTINCT *) is not supported");
    if (!is_count) parser.syntax_error("DISTINCT is only supported for COUNT");
    call.name = kCountDistinct;
  }
  if (!parser.accept(Star) && !(is_count && parser.at(RParen))) parse_expr(parser, call.args.emplace_back());
  parser.expect(RParen);
  if (!parser.at(Over) || call.args.empty()) return;
  if (!call.args[0].is<expr::Column>() && !(is_count && call.args[0].is<expr::Literal>())) {
    parser.fail("Complex aggregate arguments in window functions are not supported");
  }
}

[[gnu::noinline]] void parse_leading_keyword_call(SqlParser& parser, SqlExpr& out) {
  const std::string name = ascii_upper(parser.advance().text());
  if (!parser.at(LParen)) return parser.syntax_error("Expected '(' after function name");
  parse_function_args(parser, name, out);
}

void parse_expression_item(SqlParser& parser, SelectColumn& out) {
  SqlExpr expression;
  if (const bool is_aggregate = aggregate_of(parser.kind()).has_value();
      is_aggregate || names_function(parser.kind())) {
    const SqlParser::Level level(parser);
    if (is_aggregate) {
      parse_leading_aggregate(parser, expression.become<expr::Function>());
    } else {
      parse_leading_keyword_call(parser, expression);
    }
    const Token* behind_call = &parser.current();
    continue_expr(parser, expression, ExpressionPlace::SelectItem);
    if (is_aggregate && &parser.current() == behind_call) return finish_aggregate_item(parser, expression, out);
  } else {
    parse_expr(parser, expression, ExpressionPlace::SelectItem);
  }
  finish_item(parser, expression, out);
}

}  // namespace

bool follows_select_item(TokenKind kind) {
  constexpr TokenKind kFollowers[] = {Comma,  From,  Where,     Group,  Having, Order,     Limit, Offset,
                                      Insert, Union, Intersect, Except, RParen, Semicolon, Eof};
  return std::ranges::count(kFollowers, kind) > 0;
}

void parse_select_list(SqlParser& parser, std::vector<SelectColumn>& items) {
  items.reserve(2);
  do {
    if (parser.accept(Star)) {
      parse_star_item(parser, items.emplace_back());
    } else if (parser.accept(ColumnsKw)) {
      parse_columns_item(parser, items.emplace_back());
    } else if (parser.at(Identifier) && parser.peek(1).kind == Dot && parser.peek(2).kind == Star) {
      parse_table_star(parser, items.emplace_back());
    } else if (begins_expression(parser.kind())) {
      parse_expression_item(parser, items.emplace_back());
    } else {
      break;  // a comma may end the list
    }
  } while (parser.accept(Comma));
  if (items.empty()) parser.syntax_error("Expected column list after SELECT");
}

}  // namespace corvane
