// What follows the name of a function: arguments, indexes and OVER, and the calls that have a syntax of their own.
#include "query/ast/tree_calls.h"
#include "query/parser/grammar.h"

namespace corvane {
namespace {

using enum TokenKind;

// The words of a text search: a text, or a client's parameter.
OptionalName accept_words(SqlParser& parser) {
  if (!parser.at(StringLit) && !parser.at(Parameter)) return std::nullopt;
  const Value words = parse_literal_value(parser);
  return words.is_null() ? "" : render_sql_expr(words);
}

// What a session variable holds is only known when the statement runs.
bool accept_variable(SqlParser& parser, std::string_view name, SqlExpr& out) {
  if (!parser.at(Variable)) return false;
  auto& call = out.become<expr::Function>();
  call.name = name;
  call.args.push_back(expr::Variable{std::string(parser.advance().text())});
  return true;
}

template <bool kFuzzy>
void parse_match(SqlParser& parser, SqlExpr& out) {
  parser.expect(LParen);
  if (!accept_variable(parser, kFuzzy ? kFuzzyMatch : kMatch, out)) {
    const OptionalName words = accept_words(parser);
    if (!words) return parser.fail_got("MATCH() requires a string literal");
    out.kind.emplace<expr::FtsMatch>(*words, kFuzzy);
  }
  parser.expect(RParen);
}

void parse_fts_score(SqlParser& parser, SqlExpr& out) {
  parser.expect(LParen);
  if (!accept_variable(parser, kFtsScore, out)) {
    out.become<expr::FtsScore>().query = accept_words(parser);
    if (!parser.at(RParen)) parser.fail_got("FTS_SCORE() accepts no argument or one string literal");
  }
  parser.expect(RParen);
}

void parse_topk_distance(SqlParser& parser, SqlExpr& out) {
  out.kind.emplace<expr::TopkDistance>(parse_topk_arguments(parser));
}

void parse_explode_rename(SqlParser& parser, SqlExpr& out) {
  parser.expect(LParen);
  Box<SqlExpr> inner;
  parse_expr(parser, *inner);
  Names names;
  while (parser.accept(Comma)) {
    if (!parser.at(StringLit)) return parser.fail_got("explode_rename: column names must be string literals");
    names.push_back(parser.advance().unescaped());
  }
  become_explode_rename(parser, std::move(inner), std::move(names), out);
  parser.expect(RParen);
}

using CallRule = void (*)(SqlParser&, SqlExpr&);

[[gnu::noinline]] CallRule special_rule_for(std::string_view name) {
  static constexpr std::pair<std::string_view, CallRule> kRules[] = {
      {kMatch, parse_match<false>},           {kFuzzyMatch, parse_match<true>},         {kFtsScore, parse_fts_score},
      {"topk_distance", parse_topk_distance}, {"explode_rename", parse_explode_rename},
  };
  for (const auto& [word, rule] : kRules) {
    if (equals_ignoring_case(name, word)) return rule;
  }
  return nullptr;
}

// Reads up to the first argument, and says whether that was the `*` of COUNT.
[[gnu::noinline]] bool parse_call_head(SqlParser& parser, std::string_view name, expr::Function& call) {
  call.name = name;
  parser.expect(LParen);
  const bool is_count = equals_ignoring_case(name, "count");
  if (is_count && parser.accept(Star)) return true;
  if (parser.accept(Distinct)) {
    if (!is_count) parser.fail("DISTINCT in expression aggregates is only supported for COUNT");
    call.name = kCountDistinct;
  }
  return false;
}

[[gnu::noinline]] void parse_index(SqlParser& parser, SqlExpr& out) {
  parser.push_down(1);
  parse_expr(parser, *out.kind.emplace<expr::ArrayIndex>(Box<SqlExpr>(std::move(out))).index);
  parser.expect(RBracket);
}

// Of `ARRAY(SELECT …)` and `string_agg(a, ',' ORDER BY b)`, which clients ask for where there is nothing to be listed,
// only the name is read. No function has it.
void skip_arguments(SqlParser& parser, std::string_view form, expr::Function& call) {
  call.name += form;
  for (size_t open = 1; !parser.at(Eof); parser.advance()) {
    open += parser.at(LParen);
    if (parser.at(RParen) && --open == 0) return;
  }
}

void parse_plain_call(SqlParser& parser, std::string_view name, SqlExpr& out) {
  auto& call = out.become<expr::Function>();
  if (parse_call_head(parser, name, call)) return parser.expect(RParen);
  if (parser.is_for_client() && parser.at(Select)) {
    skip_arguments(parser, "(SELECT)", call);
  } else if (!parser.at(RParen)) {
    do {
      parse_expr(parser, call.args.emplace_back());
    } while (parser.accept(Comma));
  }
  if (parser.is_for_client() && parser.accept_word("for")) {  // `substring(s FOR 8)`
    call.args.push_back(expr::Literal{Value::int64(1)});
    parse_expr(parser, call.args.emplace_back());
  }
  if (parser.is_for_client() && parser.at(Order)) skip_arguments(parser, " ORDER BY", call);
  parser.expect(RParen);
  parse_indexes(parser, out);
}

// True for PRECEDING, false for FOLLOWING.
bool parse_direction(SqlParser& parser, std::string_view where) {
  if (parser.accept_word("preceding")) return true;
  if (parser.accept_word("following")) return false;
  const std::string found =
      parser.at(Identifier) ? ascii_lower(parser.current().text()) : parser.current().debug_text();
  parser.fail(concat("Expected PRECEDING or FOLLOWING ", where, ", got ", found));
  return false;
}

FrameBound parse_frame_bound(SqlParser& parser) {
  if (parser.accept_word("current")) {
    if (!parser.accept_word("row")) parser.fail_got("Expected ROW after CURRENT");
    return bound::CurrentRow{};
  }
  if (parser.accept_word("unbounded")) {
    if (parse_direction(parser, "after UNBOUNDED")) return bound::UnboundedPreceding{};
    return bound::UnboundedFollowing{};
  }
  const bool negative = parser.accept(Minus);
  if (negative && !parser.at(IntLit)) parser.fail_got("Expected a number after '-' in window frame bound");
  const int64_t offset = parser.at(IntLit) ? parser.advance().integer * (negative ? -1 : 1) : 0;
  if (parse_direction(parser, "in window frame bound")) return bound::Preceding{offset};
  return bound::Following{offset};
}

[[gnu::noinline]] void parse_frame(SqlParser& parser, WindowFrame& frame) {
  frame.rows = parser.advance().is_word("rows");
  const bool has_end = parser.accept(Between);
  frame.start = parse_frame_bound(parser);
  if (has_end) parser.expect(And);
  frame.end = has_end ? parse_frame_bound(parser) : bound::CurrentRow{};
}

}  // namespace

void parse_indexes(SqlParser& parser, SqlExpr& out) {
  while (parser.accept(LBracket)) parse_index(parser, out);
}

std::optional<AggregateFunction> aggregate_of(TokenKind kind) {
  if (kind < Count || kind > Max) return {};
  return AggregateFunction(static_cast<int>(kind) - static_cast<int>(Count));  // both stand in the same order
}

void parse_function_args(SqlParser& parser, std::string_view name, SqlExpr& out) {
  if (const CallRule rule = special_rule_for(name)) return rule(parser, out);
  parse_plain_call(parser, name, out);
}

void parse_over_clause(SqlParser& parser, SqlExpr& call) {
  auto* function = call.get_if<expr::Function>();
  if (!function) return parser.fail("OVER must follow a function call");
  auto& window = call.kind.emplace<expr::Window>(ascii_upper(function->name), std::vector(std::move(function->args)));
  parser.expect(Over);
  parser.expect(LParen);
  if (parser.accept(Partition)) {
    parser.expect(By);
    window.partition_by = parse_column_name_list(parser);
  }
  if (parser.accept(Order)) parse_order_by_list(parser, window.order_by);
  if (parser.at_word("rows") || parser.at_word("range")) parse_frame(parser, window.frame.emplace());
  parser.expect(RParen);
}

expr::TopkDistance parse_topk_arguments(SqlParser& parser) {
  expr::TopkDistance search{};
  parser.expect(LParen);
  search.col = parse_identifier(parser);
  parser.expect(Comma);
  Box<SqlExpr> query;
  parse_expr(parser, *query);
  if (auto* array = query->get_if<expr::ArrayLiteral>()) {
    search.query = std::move(array->values);
  } else {
    parser.fail("topk_distance: second argument must be an array literal [f1, f2, ...]");
  }
  parser.expect(Comma);
  if (parser.at(IntLit)) {
    search.k = parser.advance().integer;
  } else {
    parser.fail_got("topk_distance: third argument must be integer k");
  }
  parser.expect(Comma);
  if (!parser.at(StringLit)) parser.fail_got("topk_distance: fourth argument must be a metric string");
  search.metric = parser.advance().unescaped();
  parser.expect(RParen);
  return search;
}

void become_explode_rename(SqlParser& parser, Box<SqlExpr> inner, Names names, SqlExpr& out) {
  if (names.size() < 2) parser.fail("explode_rename: requires at least 2 column name arguments");
  out.kind.emplace<expr::ExplodeRename>(std::move(inner), std::move(names));
}

}  // namespace corvane
