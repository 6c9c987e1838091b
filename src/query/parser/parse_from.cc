// Where the rows of a SELECT come from: FROM, joins and lateral views.
#include "query/parser/grammar.h"

namespace corvane {
namespace {

using enum TokenKind;

enum class Clause : uint8_t { From, Join };

OptionalName parse_alias(SqlParser& parser) {
  if (parser.accept(As) || at_possible_alias(parser)) return parse_identifier(parser);
  return {};
}

// Whether a source must have ended before `next`.
bool follows_source(const Token& next) {
  constexpr TokenKind kJoins[] = {Join, Inner, Cross, Left, Right, Full};
  return follows_select_item(next.kind) || std::ranges::count(kJoins, next.kind) > 0 || next.is_word("lateral") ||
         next.is_word("sort") || next.is_word("distribute");
}

// In `FROM t LIMT 5` the error shall stand at the misspelt word, so that is no alias: the next clause begins after one.
// It does so in `FROM t LEFFT JOIN u`, where an alias has to qualify a column.
bool at_misspelt_keyword(const SqlParser& parser) {
  if (!parser.at(Identifier) || parser.at_quoted_name()) return false;
  const std::string_view word = parser.current().text(), keyword = misspelt_clause_keyword(word);
  if (keyword.empty()) return false;
  const bool may_be_kind_of_join = keyword == "LEFT" || keyword == "RIGHT" || keyword == "INNER";
  if (!may_be_kind_of_join || parser.peek(1).kind != Join) return !follows_source(parser.peek(1));
  for (ptrdiff_t ahead = 2; parser.peek(ahead).kind != Eof; ++ahead) {
    if (parser.peek(ahead).is_word(word) && parser.peek(ahead + 1).kind == Dot) return false;
  }
  return true;
}

OptionalName parse_guarded_alias(SqlParser& parser) {
  return at_misspelt_keyword(parser) ? std::nullopt : parse_alias(parser);
}

[[gnu::noinline]] void parse_derived_table(SqlParser& parser, Clause clause, from::Subquery& out) {
  if (!parser.at(Select)) {
    return clause == Clause::From ? parser.syntax_error("Expected SELECT after FROM (")
                                  : parser.fail("Expected SELECT inside JOIN subquery parentheses");
  }
  parse_query(parser, *out.stmt);
  parser.expect(RParen);
  if (OptionalName alias = parse_alias(parser)) {
    out.alias = *std::move(alias);
  } else {
    parser.fail(clause == Clause::From ? "Derived table in FROM requires an alias" : "JOIN subquery requires an alias");
  }
}

[[gnu::noinline]] void parse_file_function(SqlParser& parser, from::TableFunction& out) {
  const std::string_view name = parser.advance().text();
  out.func = ascii_upper(name);
  parser.expect(LParen);
  if (!parser.at(StringLit)) return parser.fail_got(concat("Expected file path string in ", name, "()"));
  out.file = parser.advance().unescaped();
  while (parser.accept(Comma)) {
    std::string option = parser.accept(ColumnsKw) ? "columns" : ascii_lower(parse_identifier(parser));
    parser.expect(Eq);
    OptionalName value = accept_option_value(parser, {True, False, Identifier, StringLit, IntLit, FloatLit});
    if (!value) return parser.fail_got("Expected option value");
    out.options.emplace_back(std::move(option), *std::move(value));
  }
  parser.expect(RParen);
  out.alias = parse_guarded_alias(parser);
}

[[gnu::noinline]] void parse_topk_source(SqlParser& parser, FromItem& out) {
  auto [column, query, k, metric] = parse_topk_arguments(parser);
  out.kind.emplace<from::TopkDistance>(std::move(column), std::move(query), k, std::move(metric),
                                       parse_guarded_alias(parser));
}

[[gnu::noinline]] void parse_direct_file(SqlParser& parser, from::DirectFile& out) {
  out.file = parser.advance().unescaped();
  out.alias = parse_guarded_alias(parser);
}

[[gnu::noinline]] void parse_table(SqlParser& parser, Clause clause, from::Table& out) {
  out.table = parser.advance().text();
  if (parser.accept(Dot) && parser.at(Identifier)) (out.table += '.') += parser.advance().text();
  if (clause == Clause::Join) {
    out.alias = parse_alias(parser);
  } else if (!parser.at_word("sort") && !parser.at_word("lateral") && !parser.at_word("distribute")) {
    out.alias = parse_guarded_alias(parser);
  }
}

// `FROM current_schema()` is `FROM (SELECT current_schema() AS current_schema) current_schema`.
[[gnu::noinline]] void parse_function_source(SqlParser& parser, from::Subquery& out) {
  const std::string name(parser.current().text());
  SelectStatement select;
  SqlExpr call;
  parse_function_args(parser, parser.advance().text(), call);
  parser.push_down(2);
  select.columns.push_back(item::Expression{std::move(call), name});
  *out.stmt = statement::Select{std::move(select)};
  out.alias = parse_alias(parser).value_or(name);
}

void parse_source(SqlParser& parser, Clause clause, FromItem& out) {
  const SqlParser::Level level(parser);
  if (parser.accept(LParen)) return parse_derived_table(parser, clause, out.become<from::Subquery>());
  if (parser.at(StringLit)) return parse_direct_file(parser, out.become<from::DirectFile>());
  if (!parser.at(Identifier)) {
    return parser.fail(clause == Clause::From ? "Expected table name after FROM" : "Expected table name after JOIN");
  }
  if (parser.peek(1).kind == LParen) {
    if (parser.at_word("read_csv") || parser.at_word("read_json") || parser.at_word("read_parquet")) {
      return parse_file_function(parser, out.become<from::TableFunction>());
    }
    if (clause == Clause::From && parser.accept_word("topk_distance")) return parse_topk_source(parser, out);
    if (parser.is_for_client()) return parse_function_source(parser, out.become<from::Subquery>());
  }
  parse_table(parser, clause, out.become<from::Table>());
}

size_t parentheses_around_joins(const SqlParser& parser) {
  size_t count = 0;
  while (parser.peek(count).kind == LParen) ++count;
  return parser.peek(count).kind == Identifier ? count : 0;
}

std::optional<JoinType> accept_join(SqlParser& parser) {
  const auto join_is = [&](JoinType type) {
    if (type == JoinType::Left || type == JoinType::Right || type == JoinType::Full) parser.accept(Outer);
    parser.expect(Join);
    return type;
  };
  if (parser.accept(Comma)) return JoinType::Cross;
  if (parser.at(Join) || parser.accept(Inner)) return join_is(JoinType::Inner);
  if (parser.accept(Cross)) return join_is(JoinType::Cross);
  if (parser.accept(Right)) return join_is(JoinType::Right);
  if (parser.accept(Full)) return join_is(JoinType::Full);
  if (!parser.accept(Left)) return {};
  if (parser.accept_word("semi")) return join_is(JoinType::Semi);
  return join_is(parser.accept_word("anti") ? JoinType::Anti : JoinType::Left);
}

[[gnu::noinline]] JoinClause& add_join(SelectStatement& select, JoinType type) {
  JoinClause& join = select.joins.emplace_back();
  join.join_type = type;
  if (type == JoinType::Cross) join.on.kind.emplace<expr::Literal>(Value::boolean(true));
  return join;
}

// `) t AS`
std::string parse_lateral_alias(SqlParser& parser) {
  parser.expect(RParen);
  std::string alias = parse_identifier(parser);
  parser.expect(As);
  return alias;
}

template <class View>
[[gnu::noinline]] void parse_explode(SqlParser& parser, bool outer, View& out) {
  out.outer = outer;
  parse_expr(parser, out.expr);
  out.table_alias = parse_lateral_alias(parser);
  if constexpr (std::same_as<View, from::LateralPosExplode>) {
    out.position_alias = parse_identifier(parser);
    parser.expect(Comma);
  }
  out.column_alias = parse_identifier(parser);
}

void parse_stack_aliases(SqlParser& parser, from::LateralStack& out) {
  out.table_alias = parse_lateral_alias(parser);
  out.column_aliases = parse_identifier_list(parser);
}

[[gnu::noinline]] void parse_stack(SqlParser& parser, from::LateralStack& out) {
  if (!parser.at(IntLit) || parser.current().integer == 0)
    return parser.fail_got("STACK requires a positive row count");
  out.rows = parser.advance().integer;
  while (parser.accept(Comma)) parse_expr(parser, out.values.emplace_back());
  parse_stack_aliases(parser, out);
  uint64_t wanted;
  if (__builtin_mul_overflow(out.rows, out.column_aliases.size(), &wanted)) wanted = UINT64_MAX;
  if (wanted != out.values.size()) parser.fail(concat("STACK expected ", wanted, " values, got ", out.values.size()));
}

std::vector<SqlExpr>* arguments_of(SqlExpr& expression, std::string_view function) {
  auto* call = expression.get_if<expr::Function>();
  return call && equals_ignoring_case(call->name, function) ? &call->args : nullptr;
}

// `inline(array(named_struct('a', x, 'b', y)))` is `stack(1, x, y)`.
[[gnu::noinline]] void parse_inline(SqlParser& parser, from::LateralStack& out) {
  out.rows = 1;
  Box<SqlExpr> argument;
  parse_expr(parser, *argument);
  parse_stack_aliases(parser, out);
  std::vector<SqlExpr>* structs = arguments_of(*argument, "array");
  std::vector<SqlExpr>* fields =
      structs && structs->size() == 1 ? arguments_of(structs->front(), "named_struct") : nullptr;
  if (!fields) return parser.fail("INLINE currently requires ARRAY(NAMED_STRUCT(...))");
  for (size_t index = 1; index < fields->size(); index += 2) out.values.push_back(std::move((*fields)[index]));
  if (out.values.size() != out.column_aliases.size()) parser.fail("INLINE struct field/alias count mismatch");
}

// `json_tuple(j, 'a', 'b')` is `stack(1, GET_JSON_OBJECT(j, '$.a'), GET_JSON_OBJECT(j, '$.b'))`.
[[gnu::noinline]] void parse_json_tuple(SqlParser& parser, from::LateralStack& out) {
  out.rows = 1;
  const SqlParser::Level calls(parser);
  Box<SqlExpr> document;
  parse_expr(parser, *document);
  while (parser.accept(Comma)) {
    auto& call = out.values.emplace_back().become<expr::Function>();
    call.name = "GET_JSON_OBJECT";
    call.args.push_back(parser.copy(*document));
    parse_expr(parser, call.args.emplace_back());
    auto* key = call.args.back().get_if<expr::Literal>();
    if (key && key->value.is_null()) continue;
    if (!key || key->value.kind() != ValueKind::String) return parser.fail("JSON_TUPLE keys must be string literals");
    key->value = Value::string("$." + key->value.as_bytes());
  }
  parse_stack_aliases(parser, out);
  if (out.values.size() != out.column_aliases.size()) parser.fail("JSON_TUPLE key/alias count mismatch");
}

[[gnu::noinline]] void parse_lateral_view(SqlParser& parser, FromItem& out) {
  const SqlParser::Level level(parser);
  parser.expect(View);
  const bool outer = parser.accept(Outer);
  const std::string function = ascii_upper(parse_identifier(parser));
  parser.expect(LParen);
  if (function == "EXPLODE") return parse_explode(parser, outer, out.become<from::LateralExplode>());
  if (function == "POSEXPLODE") return parse_explode(parser, outer, out.become<from::LateralPosExplode>());
  if (function == "STACK") return parse_stack(parser, out.become<from::LateralStack>());
  if (function == "INLINE") return parse_inline(parser, out.become<from::LateralStack>());
  if (function == "JSON_TUPLE") return parse_json_tuple(parser, out.become<from::LateralStack>());
  parser.fail("Unsupported LATERAL VIEW function " + function);
}

}  // namespace

void parse_sources(SqlParser& parser, SelectStatement& select) {
  // `((a JOIN b ON …) JOIN c ON …)`, which clients write: joins are read from left to right anyway.
  size_t open = 0;
  const auto close = [&] {
    while (open > 0 && parser.accept(RParen)) --open;
  };
  if (parser.accept(From)) {
    if (parser.is_for_client()) open = parentheses_around_joins(parser);
    for (size_t i = 0; i < open; ++i) parser.advance();
    parse_source(parser, Clause::From, select.from.emplace());
    close();
  }
  while (const std::optional<JoinType> type = accept_join(parser)) {
    JoinClause& join = add_join(select, *type);
    parse_source(parser, Clause::Join, join.right);
    if (type == JoinType::Cross) continue;
    parser.expect(On);
    parse_condition(parser, join.on);
    close();
  }
  if (open > 0) parser.expect(RParen);
  while (parser.accept_word("lateral")) parse_lateral_view(parser, add_join(select, JoinType::Cross).right);
}

}  // namespace corvane
