// SELECT: the block with its clauses, and set operations between blocks.
#include <numeric>
#include <unordered_map>
#include <unordered_set>

#include "base/numbers.h"
#include "query/ast/tree_calls.h"
#include "query/ast/tree_text.h"
#include "query/ast/tree_walk.h"
#include "query/parser/grammar.h"

namespace corvane {
namespace {

using enum TokenKind;
using GroupingSet = std::vector<uint64_t>;

// Gives a key its name, and drops the expression of a plain column. A name spells out the subqueries of its key with
// the names of their keys, and so doubles with each level: it counts as a copy.
[[gnu::noinline]] void name_key(SqlParser& parser, std::string& name, std::optional<SqlExpr>& expression) {
  if (auto* column = expression->get_if<expr::Column>()) {
    name = std::move(column->name);
    expression.reset();
  } else if (!parser.failure()) {
    name = expr_display_name(*expression);
    parser.may_add(name.size() / kBytesPerNode);
  }
}

// Positions, and aggregates over a column or `*`, are kept as their text alone. The name of a column that reads like
// one of them, as `"1"` and `"COUNT(*)"` do, therefore keeps its expression.
[[gnu::noinline]] void name_order_key(SqlParser& parser, const Token& first, OrderByClause& key) {
  if (const auto* column = key.expr->get_if<expr::Column>();
      column && (parse_unsigned(column->name) || aggregate_call_named(column->name))) {
    key.column = column->name;
    return;
  }
  if (first.kind == IntLit && key.expr->is<expr::Literal>()) {
    key.column = std::to_string(first.integer);
    return key.expr.reset();
  }
  if (const auto aggregate = aggregate_of(first.kind) ? aggregate_item(*key.expr) : std::nullopt) {
    key.column = aggregate_name(*aggregate);
    if (aggregate_call_named(key.column)) return key.expr.reset();
  }
  name_key(parser, key.column, key.expr);
}

bool begins_order_key(TokenKind kind) {
  return begins_expression(kind) && kind != StringLit && kind != Null && kind != True && kind != False;
}

void parse_order_key(SqlParser& parser, OrderByClause& key) {
  const Token& first = parser.current();
  if (aggregate_of(first.kind) && parser.peek(1).kind != LParen) {
    key.column = ascii_lower(parser.advance().text());  // the alias of `COUNT(*) AS count`
  } else {
    parse_expr(parser, key.expr.emplace());
    name_order_key(parser, first, key);
  }
  key.descending = !parser.accept(Asc) && parser.accept(Desc);
  if (parser.accept(Nulls) && (parser.at(First) || parser.at(Last))) key.nulls_first = parser.advance().kind == First;
}

// Appends one key to `group_by` and `group_by_exprs`.
void parse_group_key(SqlParser& parser, SelectStatement& select) {
  // A client's `CAST('5' AS INT)`. A bound key, `$1`, is refused: it was meant to name a column, and would be a constant.
  const bool is_constant = parser.at(Parameter) && parser.sql()[parser.current().start] != '$';
  if (!parser.at(Identifier) && !parser.at(Case) && !parser.at(Cast) && !parser.at(LParen) && !is_constant &&
      !(names_function(parser.kind()) && parser.peek(1).kind == LParen)) {
    parser.fail("Expected column name or expression in GROUP BY");
  }
  std::optional<SqlExpr>& expression = select.group_by_exprs.emplace_back();
  parse_expr(parser, expression.emplace());
  name_key(parser, select.group_by.emplace_back(), expression);
}

// Reads the keys inside GROUPING SETS as positions in the GROUP BY list. Without such a list, they make it. A column
// that the list has with another qualifier joins it: whether `t.i` is `i`, the sources decide.
class GroupKeyFinder {
 public:
  explicit GroupKeyFinder(SelectStatement& select) : select_(select), may_add_(select.group_by.empty()) {
    for (size_t position = 0; position < select.group_by.size(); ++position) {
      positions_.try_emplace(identity(position), position);
      if (!select.group_by_exprs[position]) columns_.emplace(column_name(position));
    }
  }

  uint64_t parse_key(SqlParser& parser) {
    const Token& first = parser.current();
    const size_t last = select_.group_by.size();
    parse_group_key(parser, select_);
    if (parser.failure()) return 0;
    const auto [entry, is_new] = positions_.try_emplace(identity(last), last);
    const bool may_add = may_add_ || (!select_.group_by_exprs[last] && columns_.contains(column_name(last)));
    if (is_new && !may_add) parser.syntax_error(first, "Expected a key of GROUP BY in GROUPING SETS");
    if (!is_new) {
      select_.group_by.pop_back();
      select_.group_by_exprs.pop_back();
    }
    return entry->second;
  }

 private:
  // Not the name, which is the same for `a < b` and `a > b`.
  std::string identity(size_t position) const {
    const std::optional<SqlExpr>& expression = select_.group_by_exprs[position];
    return debug_text(expression ? *expression : expr::Column{select_.group_by[position]});
  }

  // Without a qualifier.
  std::string column_name(size_t position) const {
    const std::string& name = select_.group_by[position];
    return name.substr(name.rfind('.') + 1);
  }

  SelectStatement& select_;
  bool may_add_;
  std::unordered_map<std::string, uint64_t> positions_;
  std::unordered_set<std::string> columns_;
};

[[gnu::noinline]] void parse_grouping_sets(SqlParser& parser, SelectStatement& select) {
  if (!parser.accept_word("sets")) return parser.fail("Expected SETS after GROUPING");
  if (parser.at(LParen) && !parser.closing_parenthesis()) return parser.fail("Unterminated GROUPING SETS clause");
  parser.expect(LParen);
  GroupKeyFinder keys(select);
  auto& sets = select.grouping_sets.emplace();
  do {
    GroupingSet& set = sets.emplace_back();
    if (!parser.accept(LParen)) {
      set.push_back(keys.parse_key(parser));
    } else if (!parser.accept(RParen)) {
      do {
        set.push_back(keys.parse_key(parser));
      } while (parser.accept(Comma));
      parser.expect(RParen);
    }
  } while (parser.accept(Comma));
  parser.expect(RParen);
}

// (a, b), (a), ()
std::vector<GroupingSet> rollup_sets(SqlParser& parser, size_t keys) {
  std::vector<GroupingSet> sets;
  for (size_t size = keys + 1; size-- > 0 && parser.may_add(size);) {
    GroupingSet& set = sets.emplace_back(size);
    std::iota(set.begin(), set.end(), 0);
  }
  return sets;
}

// (a, b), (a), (b), ()
std::vector<GroupingSet> cube_sets(SqlParser& parser, size_t keys) {
  std::vector<GroupingSet> sets;
  if (!parser.may_add(keys < 32 ? (keys << keys) / 2 : SIZE_MAX)) return sets;
  for (size_t members = size_t{1} << keys; members-- > 0;) {
    GroupingSet& set = sets.emplace_back();
    for (size_t key = 0; key < keys; ++key) {
      if (members >> (keys - 1 - key) & 1) set.push_back(key);
    }
  }
  return sets;
}

[[gnu::noinline]] void parse_grouping(SqlParser& parser, SelectStatement& select) {
  if (parser.accept(Group)) {
    parser.expect(By);
    if (!parser.at_word("grouping") || !parser.peek(1).is_word("sets")) {
      do {
        parse_group_key(parser, select);
      } while (parser.accept(Comma));
    }
  }
  if (parser.accept_word("grouping")) return parse_grouping_sets(parser, select);
  if (!parser.at(With) || !(parser.peek(1).is_word("rollup") || parser.peek(1).is_word("cube"))) return;
  parser.advance();
  const auto expand = parser.advance().is_word("cube") ? cube_sets : rollup_sets;
  if (!select.group_by.empty()) select.grouping_sets = expand(parser, select.group_by.size());
}

std::optional<uint64_t> parse_row_count(SqlParser& parser, std::string_view message) {
  if (parser.at(IntLit)) return parser.advance().integer;
  if (parser.at(Parameter)) {
    const Value& count = parser.parameter(parser.current());
    if (count.is_null()) return parser.advance(), std::nullopt;
    const std::optional<uint64_t> rows = parse_unsigned(render_sql_expr(count));
    const bool is_moment = count.kind() == ValueKind::Date || count.kind() == ValueKind::Timestamp;
    if (rows && !is_moment) return parser.advance(), rows;
  }
  parser.fail(message);
  return {};
}

// Of a `SelectStatement` or a `UnionStatement`.
void parse_order_and_limit(SqlParser& parser, auto& query) {
  if (parser.accept(Order)) parse_order_by_list(parser, query.order_by);
  const auto parse_count = [&](std::string_view message) {
    return parse_enclosed(parser, [&](SqlParser&) { return parse_row_count(parser, message); });
  };
  const auto is_unlimited = [&] { return parser.is_for_client() && parser.accept(All); };  // `LIMIT ALL OFFSET 5`
  if (parser.accept(Limit) && !is_unlimited()) query.limit = parse_count("Expected number after LIMIT");
  if (parser.accept(Offset)) query.offset = parse_count("Expected number after OFFSET");
}

std::optional<SetOperation> set_operation_of(TokenKind kind) {
  if (kind == Union) return SetOperation::Union;
  if (kind == Intersect) return SetOperation::Intersect;
  if (kind == Except) return SetOperation::Except;
  return {};
}

// Makes what `out` holds the left side of a set operation.
[[gnu::noinline]] UnionStatement& become_left_side(SqlStatement& out) {
  Box<SqlStatement> left(std::move(out));
  UnionStatement& compound = out.become<statement::Union>().compound;
  compound.left = std::move(left);
  return compound;
}

// A blank statement is a blank SELECT.
SelectStatement& select_of(SqlStatement& blank) { return blank.get_if<statement::Select>()->select; }

void parse_block(SqlParser& parser, SelectStatement& out) {
  parser.expect(Select);
  out.distinct = parser.accept(Distinct);
  if (out.distinct && parser.accept(On)) {
    parser.expect(LParen);
    out.distinct_on = parse_column_name_list(parser);
    parser.expect(RParen);
  }
  parse_select_list(parser, out.columns);
  parse_sources(parser, out);
  parse_optional_where(parser, out.where_clause);
  parse_grouping(parser, out);
  if (parser.accept(Having)) parse_condition(parser, out.having.emplace());
  if (parser.accept_word("distribute")) {  // there is one machine to distribute over
    parser.expect(By);
    parse_column_name_list(parser);
  }
  if (parser.accept_word("sort")) parse_order_by_list(parser, out.order_by);
}

}  // namespace

bool at_possible_alias(const SqlParser& parser) {
  if (!parser.at(Identifier)) return false;
  const Token& next = parser.peek(1);
  if (next.kind == By) return !parser.at_word("sort") && !parser.at_word("distribute");
  if (next.kind == View) return !parser.at_word("lateral");
  return !(next.is_word("sets") && parser.at_word("grouping"));
}

void parse_order_by_list(SqlParser& parser, std::vector<OrderByClause>& keys) {
  parser.expect(By);
  keys.clear();  // ORDER BY overrules SORT BY
  while (begins_order_key(parser.kind())) {
    parse_order_key(parser, keys.emplace_back());
    if (!parser.accept(Comma)) break;
  }
}

void parse_select(SqlParser& parser, SelectStatement& out, bool with_order_limit) {
  const SqlParser::Level level(parser);
  parse_block(parser, out);
  if (with_order_limit) parse_order_and_limit(parser, out);
}

void parse_select_statement(SqlParser& parser, SqlStatement& out) {
  {
    const SqlParser::Level level(parser);
    parse_block(parser, select_of(out));
    if (!set_operation_of(parser.kind())) return parse_order_and_limit(parser, select_of(out));
  }
  UnionStatement* compound;
  do {
    compound = &become_left_side(out);
    compound->set_op = *set_operation_of(parser.advance().kind);
    compound->all = parser.accept(All);
    parser.push_down(1);
    if (!parser.at(Select)) parser.syntax_error("Expected SELECT after set operation");
    const SqlParser::Level right_side(parser);
    parse_select(parser, select_of(*compound->right), /*with_order_limit=*/false);
  } while (set_operation_of(parser.kind()));
  parse_order_and_limit(parser, *compound);
}

}  // namespace corvane
