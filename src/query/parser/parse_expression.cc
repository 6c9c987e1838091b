// Expressions: one loop over a table of operators, and the operands between them.
#include <bit>

#include "base/calendar.h"
#include "base/unicode.h"
#include "query/ast/tree_walk.h"
#include "query/parser/grammar.h"

namespace corvane {
namespace {

using enum TokenKind;

// From loose to tight. `None` is that of a token which continues no expression.
enum class Precedence : uint8_t { None, Or, And, Not, Comparison, Sum, Product, Sign };

constexpr Precedence tighter(Precedence precedence) { return Precedence(static_cast<uint8_t>(precedence) + 1); }

struct Infix {
  Precedence precedence = Precedence::None;
  std::optional<BinaryOperator> op;  // absent for the words that begin a predicate
};

constexpr auto kInfixes = [] {
  std::array<Infix, kEnumNames<TokenKind>.size()> table{};
  const auto set = [&](TokenKind kind, Precedence precedence, std::optional<BinaryOperator> op) {
    table[static_cast<size_t>(kind)] = {precedence, op};
  };
  set(Or, Precedence::Or, BinaryOperator::Or);
  set(And, Precedence::And, BinaryOperator::And);
  set(Eq, Precedence::Comparison, BinaryOperator::Eq);
  set(NotEq, Precedence::Comparison, BinaryOperator::NotEq);
  set(Lt, Precedence::Comparison, BinaryOperator::Lt);
  set(Le, Precedence::Comparison, BinaryOperator::Le);
  set(Gt, Precedence::Comparison, BinaryOperator::Gt);
  set(Ge, Precedence::Comparison, BinaryOperator::Ge);
  for (const TokenKind word : {Not, Like, ILike, In, Between, Is, Regexp}) {
    set(word, Precedence::Comparison, std::nullopt);
  }
  set(Concat, Precedence::Sum, std::nullopt);
  set(ToType, Precedence::Sign, std::nullopt);
  set(Plus, Precedence::Sum, BinaryOperator::Add);
  set(Minus, Precedence::Sum, BinaryOperator::Sub);
  set(Star, Precedence::Product, BinaryOperator::Mul);
  set(Slash, Precedence::Product, BinaryOperator::Div);
  set(Percent, Precedence::Product, BinaryOperator::Mod);
  return table;
}();

// A longer chain of ANDs or ORs becomes a balanced tree, so that generated filters stay within the depth of a tree.
constexpr size_t kLongestLeaningChain = 64;

using Operand = Box<SqlExpr>;

// An expression of operators that bind at least as tightly as `loosest`.
void parse_operation(SqlParser& parser, SqlExpr& out, Precedence loosest, ExpressionPlace place);

expr::BinaryOp& become_binary(SqlExpr& out, Operand left, BinaryOperator op, Operand right) {
  return out.kind.emplace<expr::BinaryOp>(std::move(left), op, std::move(right));
}

Operand binary(Operand left, BinaryOperator op, Operand right) {
  Operand node;
  become_binary(*node, std::move(left), op, std::move(right));
  return node;
}

// Clients write `WHERE paid AND NOT sent`. Beside a Boolean, COALESCE takes nothing else, so `WHERE id` stays refused.
bool become_condition(SqlExpr& out) {
  if (auto* parentheses = out.get_if<expr::Paren>()) return become_condition(*parentheses->inner);
  if (!out.is<expr::Column, expr::Literal, expr::Function, expr::Case, expr::Cast>()) return false;
  expr::Function call{"COALESCE"};
  call.args.push_back(std::move(out));
  call.args.push_back(expr::Literal{Value::null_of(ValueKind::Bool)});
  out = std::move(call);
  return true;
}

void parse_subquery(SqlParser& parser, SelectStatement& out) {
  parse_select(parser, out, /*with_order_limit=*/true);
  parser.expect(RParen);
}

// `CASE x WHEN 1 ...` becomes `CASE WHEN x = 1 ...`.
[[gnu::noinline]] void parse_case(SqlParser& parser, expr::Case& out) {
  const auto parse_side = [&](Operand& side) {
    const SqlParser::Level comparison(parser);
    parse_expr(parser, *side);
  };
  std::optional<Operand> operand;
  if (!parser.at(When) && !parser.at(Else)) parse_side(operand.emplace());
  while (parser.accept(When)) {
    auto& [condition, result] = out.when_then.emplace_back();
    if (operand) {
      parse_side(become_binary(condition, parser.copy(**operand), BinaryOperator::Eq, {}).right);
    } else {
      parse_condition(parser, condition);
    }
    parser.expect(Then);
    parse_expr(parser, result);
  }
  if (parser.accept(Else)) parse_expr(parser, *out.else_expr.emplace());
  parser.expect(End);
}

[[gnu::noinline]] void parse_cast(SqlParser& parser, SqlExpr& out) {
  parser.expect(LParen);
  parse_expr(parser, out);
  parser.push_down(1);
  parser.expect(As);
  if (!parser.at(Identifier)) parser.fail_got("Expected type name after AS in CAST()");
  parse_cast_type(parser, out);
  parser.expect(RParen);
}

[[gnu::noinline]] void parse_array_literal(SqlParser& parser, std::vector<double>& values) {
  while (!parser.at(RBracket) && !parser.at(Eof)) {
    const bool negative = !parser.accept(Plus) && parser.accept(Minus);
    if (!parser.at(IntLit) && !parser.at(FloatLit)) return parser.fail_got("Array literal must contain numbers");
    const Token& token = parser.advance();
    const double size = token.kind == IntLit ? static_cast<double>(token.integer) : token.real;
    values.push_back(negative ? -size : size);
    parser.accept(Comma);
  }
  parser.expect(RBracket);
}

[[gnu::cold, gnu::noinline]] void refuse_operand(SqlParser& parser) {
  parser.fail(concat("Unexpected token in expression: ", parser.current().debug_text()));
}

// `day > 2024-01-15` would compare with 2008, which is a day in 1975.
[[gnu::noinline]] void refuse_date_without_quotes(SqlParser& parser) {
  if (parser.peek(1).kind != Minus || parser.is_check()) return;
  std::string_view text = parser.sql().substr(parser.current().start);
  text = text.substr(0, text.find_first_not_of("0123456789-"));
  if (parse_date(text)) parser.syntax_error("Date without quotes");
}

[[gnu::noinline]] void parse_keyword_call(SqlParser& parser, SqlExpr& out) {
  const TokenKind kind = parser.kind();
  const bool must_be_call = aggregate_of(kind) || kind == Replace || kind == If;
  if (!must_be_call && !(names_function(kind) && parser.peek(1).kind == LParen)) {
    return refuse_operand(parser);
  }
  parse_function_args(parser, ascii_lower(parser.advance().text()), out);
}

[[gnu::noinline]] void parse_leaf(SqlParser& parser, SqlExpr& out) {
  if (parser.at(Identifier)) {
    out.kind.emplace<expr::Column>(parse_column_ref(parser));
  } else if (parser.at(Variable)) {
    out.become<expr::Variable>().name = parser.advance().text();
  } else {
    out.kind.emplace<expr::Literal>(parse_literal_value(parser));
  }
}

void parse_primary(SqlParser& parser, SqlExpr& out) {
  switch (parser.kind()) {
    case Identifier:
      if (parser.peek(1).kind == LParen) return parse_function_args(parser, parser.advance().text(), out);
      [[fallthrough]];
    case Variable:
    case Null:
    case True:
    case False:
    case IntLit:
    case FloatLit:
    case StringLit:
    case Parameter:
    case Minus:  // of the least integer
      return parse_leaf(parser, out);
    case LParen:
      parser.advance();
      if (parser.at(Select)) return parse_subquery(parser, *out.become<expr::ScalarSubquery>().stmt);
      parse_expr(parser, *out.become<expr::Paren>().inner);
      parser.expect(RParen);
      if (parser.is_for_client()) parse_indexes(parser, out);
      return;
    case Exists:
      parser.advance();
      parser.expect(LParen);
      if (!parser.at(Select)) return parser.fail("EXISTS requires a SELECT subquery");
      return parse_subquery(parser, *out.become<expr::ExistsSubquery>().stmt);
    case Case:
      parser.advance();
      return parse_case(parser, out.become<expr::Case>());
    case Cast:
      parser.advance();
      return parse_cast(parser, out);
    case LBracket:
      parser.advance();
      return parse_array_literal(parser, out.become<expr::ArrayLiteral>().values);
    default:
      return parse_keyword_call(parser, out);
  }
}

// Most predicates hold their left side as the name of a column.
std::string take_column(SqlParser& parser, SqlExpr& left, std::string_view predicate) {
  if (auto* column = left.get_if<expr::Column>()) return std::move(column->name);
  if (auto* inner = left.get_if<expr::Paren>()) return take_column(parser, *inner->inner, predicate);
  parser.fail(concat(predicate, " requires column on left side"));
  return {};
}

OptionalName parse_pattern(SqlParser& parser, std::string_view predicate);

// A name in quotes counts as a string; a bare one would look like a column.
OptionalName parse_part_of_pattern(SqlParser& parser, std::string_view predicate) {
  if (parser.at(Parameter)) {
    const Value& part = parser.parameter(parser.advance());
    return part.is_null() ? std::nullopt : std::optional(render_sql_expr(part));
  }
  if (parser.is_for_client() && parser.accept(Null)) return std::nullopt;
  const bool is_lower = parser.is_for_client() && parser.peek(1).kind == LParen && parser.accept_word("lower");
  if (parser.is_for_client() && parser.accept(LParen)) {
    const SqlParser::Level level(parser);
    const OptionalName inner = parse_pattern(parser, predicate);
    parser.expect(RParen);
    return inner && is_lower ? unicode_lower(*inner) : inner;
  }
  if (parser.at(StringLit) || parser.at_quoted_name()) return parser.advance().unescaped();
  parser.fail(concat(predicate, " pattern must be a string literal"));
  return "";
}

// Clients also write `'%' || $1` and `lower('a%')`. Nothing if a part is NULL.
OptionalName parse_pattern(SqlParser& parser, std::string_view predicate) {
  OptionalName pattern = parse_part_of_pattern(parser, predicate);
  while (parser.accept(Concat)) {
    const OptionalName part = parse_part_of_pattern(parser, predicate);
    pattern = pattern && part ? std::optional(*pattern + *part) : std::nullopt;
  }
  return pattern;
}

// Without a pattern the answer is NULL, as it is without the right side of an equality.
void compare_with_null(SqlParser& parser, SqlExpr& out) {
  parser.push_down(1);
  become_binary(out, Operand(std::move(out)), BinaryOperator::Eq, Operand(SqlExpr(expr::Literal())));
}

void match_regexp(SqlParser& parser, SqlExpr& out, std::string pattern, bool negated) {
  if (out.is<expr::Column>()) {
    out.kind.emplace<expr::Regexp>(take_column(parser, out, "REGEXP"), std::move(pattern), negated);
    return;
  }
  parser.push_down(negated ? 2 : 1);
  expr::Function call{"REGEXP_LIKE"};
  call.args.push_back(std::move(out));
  call.args.push_back(expr::Literal{Value::string(std::move(pattern))});
  out = std::move(call);
  if (negated) out.kind.emplace<expr::UnaryOp>(UnaryOperator::Not, Operand(std::move(out)));
}

[[gnu::noinline]] void parse_regexp(SqlParser& parser, SqlExpr& out, bool negated) {
  OptionalName pattern = parse_pattern(parser, "REGEXP");
  pattern ? match_regexp(parser, out, *std::move(pattern), negated) : compare_with_null(parser, out);
}

// `a\_%` as `^a_.*$`.
std::string regexp_of_like(std::string_view like, std::string_view escape) {
  std::string regexp = "^";
  for (size_t at = 0; at < like.size(); ++at) {
    const bool is_escaped = at + 1 < like.size() && like.substr(at, 1) == escape;
    const char letter = like[at += is_escaped];
    const bool is_plain = is_letter(letter) || is_digit(letter) || static_cast<uint8_t>(letter) > 127;
    regexp += letter == '%' && !is_escaped   ? ".*"
              : letter == '_' && !is_escaped ? "."
              : is_plain                     ? std::string(1, letter)
                                             : std::string{'\\', letter};
  }
  return regexp + '$';
}

// Clients compare any expression with LIKE and ILIKE, and may name another character than the backslash.
[[gnu::noinline]] void parse_like(SqlParser& parser, SqlExpr& out, bool negated, bool ignores_case) {
  const bool is_column = without_parentheses(out).is<expr::Column>();
  if (!parser.is_for_client() && !is_column) return parser.fail("LIKE requires column on left side");
  OptionalName pattern = parse_pattern(parser, "LIKE");
  const bool has_escape = parser.is_for_client() && parser.accept_word("escape");
  const std::string escape = has_escape ? parse_pattern(parser, "ESCAPE").value_or("") : "\\";
  if (!pattern) return compare_with_null(parser, out);
  if (is_column && !has_escape && !ignores_case) {
    std::string column = take_column(parser, out, "LIKE");
    out.kind.emplace<expr::Like>(std::move(column), *std::move(pattern), negated);
  } else {
    match_regexp(parser, out, (ignores_case ? "(?is)" : "(?s)") + regexp_of_like(*pattern, escape), negated);
  }
}

// `a IS NOT TRUE` is `COALESCE(a, FALSE) = FALSE`.
[[gnu::noinline]] void parse_is_true(SqlParser& parser, SqlExpr& out) {
  parser.push_down(2);
  const bool negated = parser.accept(Not), wanted = parser.advance().kind == True;
  expr::Function call{"COALESCE"};
  call.args.push_back(std::move(out));
  call.args.push_back(expr::Literal{Value::boolean(!wanted)});
  become_binary(out, Operand(SqlExpr(std::move(call))), BinaryOperator::Eq,
                Operand(SqlExpr(expr::Literal{Value::boolean(wanted != negated)})));
}

// One truth for each value of `out`, and one for NULL.
void become_truth(SqlParser& parser, SqlExpr& out, bool of_value, bool of_null) {
  parser.push_down(1);
  expr::Function call{"NVL2"};
  call.args.push_back(std::move(out));
  for (const bool answer : {of_value, of_null}) call.args.push_back(expr::Literal{Value::boolean(answer)});
  out = std::move(call);
}

[[gnu::noinline]] void parse_is_null(SqlParser& parser, SqlExpr& out) {
  const TokenKind wanted = parser.peek(parser.at(Not)).kind;
  if (parser.is_for_client() && (wanted == True || wanted == False)) return parse_is_true(parser, out);
  if (parser.is_for_client() && !without_parentheses(out).is<expr::Column>()) {
    const bool negated = parser.accept(Not);
    become_truth(parser, out, negated, !negated);
    return parser.expect(Null);
  }
  std::string column = take_column(parser, out, "IS NULL");
  out.kind.emplace<expr::IsNull>(std::move(column), parser.accept(Not));
  parser.expect(Null);
}

Operand balanced(std::span<Operand> terms, BinaryOperator op) {
  if (terms.size() == 1) return std::move(terms[0]);
  const size_t half = (terms.size() + 1) / 2;
  return binary(balanced(terms.first(half), op), op, balanced(terms.subspan(half), op));
}

// `f(a) IN (1, 2)` is `f(a) = 1 OR f(a) = 2`.
void become_equalities(SqlParser& parser, SqlExpr& out, std::span<const Value> values, bool negated) {
  std::vector<Operand> terms;
  parser.push_down(std::bit_width(values.size()) + 1);
  for (const Value& value : values) {
    terms.push_back(binary(parser.copy(out), negated ? BinaryOperator::NotEq : BinaryOperator::Eq,
                           Operand(SqlExpr(expr::Literal{value}))));
  }
  out = std::move(*balanced(terms, negated ? BinaryOperator::And : BinaryOperator::Or));
}

[[gnu::noinline]] void parse_in(SqlParser& parser, SqlExpr& out, bool negated) {
  const bool is_computed = parser.is_for_client() && !without_parentheses(out).is<expr::Column>() &&
                           parser.peek(1).kind != Select && parser.peek(1).kind != RParen;
  std::string column = is_computed ? "" : take_column(parser, out, "IN");
  parser.expect(LParen);
  if (parser.at(Select)) {
    return parse_subquery(parser,
                          *out.kind.emplace<expr::InSubquery>(std::move(column), Box<SelectStatement>(), negated).stmt);
  }
  std::vector<Value> values;
  // As clients write a list: `ARRAY[1, 2]::INT[]`.
  const bool is_array = parser.is_for_client() && parser.accept_word("array");
  if (is_array) parser.expect(LBracket);
  while (begins_constant(parser.kind()) || (parser.is_for_client() && parser.at(LParen))) {
    Value value = parse_enclosed(parser, parse_literal_value);
    if (value.kind() == ValueKind::Array) {  // that a client has bound
      values.insert(values.end(), value.as_array().begin(), value.as_array().end());
    } else {
      values.push_back(std::move(value));
    }
    if (!parser.accept(Comma)) break;
  }
  if (is_array) parser.expect(RBracket), parser.accept(ToType);
  parser.expect(RParen);
  if (is_computed && values.empty()) return become_truth(parser, out, negated, negated);
  if (is_computed) return become_equalities(parser, out, values, negated);
  out.kind.emplace<expr::In>(std::move(column), std::move(values), negated);
}

bool is_random(const SqlExpr& tree) {
  const auto* call = tree.get_if<expr::Function>();
  if (call && (equals_ignoring_case(call->name, "RAND") || equals_ignoring_case(call->name, "RANDOM"))) return true;
  bool found = false;
  for_each_child(tree, [&](const SqlExpr& child) { found |= is_random(child); });
  return found;
}

// What is random may be computed only once, so it can't stand in two comparisons.
[[gnu::noinline]] void become_call(SqlExpr& out, Operand low, Operand high, bool negated) {
  expr::Function call{"BETWEEN"};
  for (SqlExpr* side : {&out, &*low, &*high}) call.args.push_back(std::move(*side));
  if (!negated) return void(out.kind = std::move(call));
  auto& negation = out.become<expr::UnaryOp>();
  negation.op = UnaryOperator::Not;
  negation.expr->kind = std::move(call);
}

[[gnu::noinline]] void become_two_comparisons(SqlParser& parser, SqlExpr& out, Operand low, Operand high,
                                              bool negated) {
  using Op = BinaryOperator;
  Operand above = binary(parser.copy(out), negated ? Op::Lt : Op::Ge, std::move(low));
  Operand below = binary(std::move(out), negated ? Op::Gt : Op::Le, std::move(high));
  become_binary(out, std::move(above), negated ? Op::Or : Op::And, std::move(below));
}

[[gnu::noinline]] void parse_between(SqlParser& parser, SqlExpr& out, bool negated, ExpressionPlace place) {
  Operand low, high;
  const auto parse_bounds = [&] {
    parse_operation(parser, *low, Precedence::Sum, place);
    parser.expect(And);
    parse_operation(parser, *high, Precedence::Sum, place);
  };
  if (out.is<expr::Column>()) {
    parse_bounds();
    out.kind.emplace<expr::Between>(take_column(parser, out, "BETWEEN"), std::move(low), std::move(high), negated);
    return;
  }
  parser.push_down(2);
  const SqlParser::Level comparisons(parser);
  parse_bounds();
  if (is_random(out)) return become_call(out, std::move(low), std::move(high), negated);
  become_two_comparisons(parser, out, std::move(low), std::move(high), negated);
}

// `a || b`, which is a call of a function that there is not. Who knows its meaning puts another in its place.
[[gnu::noinline]] void parse_concatenation(SqlParser& parser, SqlExpr& out) {
  parser.push_down(1);
  expr::Function call{"||"};
  call.args.push_back(std::move(out));
  parse_operation(parser, call.args.emplace_back(), Precedence::Product, ExpressionPlace::Anywhere);
  out = std::move(call);
}

[[gnu::noinline]] void parse_predicate(SqlParser& parser, SqlExpr& out, ExpressionPlace place) {
  if (parser.accept(Concat)) return parse_concatenation(parser, out);
  if (parser.at(ToType)) return parser.push_down(1), parse_cast_type(parser, out);
  if (parser.accept(Is)) return parse_is_null(parser, out);
  const bool negated = parser.accept(Not);
  if (parser.at(Like) || parser.at(ILike)) return parse_like(parser, out, negated, parser.advance().kind == ILike);
  if (parser.accept(In)) return parse_in(parser, out, negated);
  if (parser.accept(Between)) return parse_between(parser, out, negated, place);
  if (parser.accept(Regexp)) return parse_regexp(parser, out, negated);
  parser.syntax_error("Expected LIKE/IN/BETWEEN/REGEXP after NOT");
}

// Whether the word that could begin a predicate belongs to what follows the expression.
bool ends_expression(const SqlParser& parser, ExpressionPlace place) {
  const TokenKind next = parser.peek(1).kind;
  if (place == ExpressionPlace::Default) return parser.at(Not) && next == Null;
  return place == ExpressionPlace::SelectItem && (parser.at(Not) || parser.at(In) || parser.at(Is)) &&
         follows_select_item(next);
}

// All the ANDs, or all the ORs, that follow the first term in `out`.
[[gnu::noinline]] void parse_chain(SqlParser& parser, SqlExpr& out, Infix infix, ExpressionPlace place) {
  const TokenKind word = parser.kind();
  std::vector<Operand> terms;
  terms.reserve(4);
  terms.emplace_back(std::move(out));
  size_t leaning_depth = parser.deepest();
  parser.push_down(1);
  while (parser.accept(word)) {
    parse_operation(parser, *terms.emplace_back(), tighter(infix.precedence), place);
    leaning_depth = std::max(leaning_depth + 1, parser.deepest());
  }
  if (parser.is_for_client() && std::ranges::count_if(terms, [](Operand& term) { return become_condition(*term); }))
    parser.push_down(1), ++leaning_depth;
  if (parser.failure()) {
    out = SqlExpr();  // the callers still look at it
  } else if (terms.size() > kLongestLeaningChain + 1) {
    parser.push_down(std::bit_width(terms.size() - 1) - 1);
    out = std::move(*balanced(terms, *infix.op));
  } else {
    parser.push_down(leaning_depth - parser.deepest());
    for (size_t i = 1; i + 1 < terms.size(); ++i)
      terms[0] = binary(std::move(terms[0]), *infix.op, std::move(terms[i]));
    become_binary(out, std::move(terms[0]), *infix.op, std::move(terms.back()));
  }
}

// Applies to `out` the operators that follow, as long as they lie between `loosest` and `tightest`.
void parse_infixes(SqlParser& parser, SqlExpr& out, Precedence loosest, Precedence tightest, ExpressionPlace place) {
  while (true) {
    const Infix infix = kInfixes[static_cast<size_t>(parser.kind())];
    if (infix.precedence < loosest || infix.precedence > tightest) return;
    if (!infix.op) {
      if (ends_expression(parser, place)) return;
      parse_predicate(parser, out, place);
    } else if (infix.precedence <= Precedence::And) {
      parse_chain(parser, out, infix, place);
    } else {
      parser.push_down(1);
      parser.advance();
      SqlExpr& right = *become_binary(out, std::move(out), *infix.op, {}).right;
      parse_operation(parser, right, tighter(infix.precedence), place);
    }
    tightest = infix.precedence == Precedence::Comparison ? Precedence::Not : infix.precedence;  // no `a = b = c`
  }
}

void parse_operation(SqlParser& parser, SqlExpr& out, Precedence loosest, ExpressionPlace place) {
  const SqlParser::Level level(parser);
  if (loosest == Precedence::Sum) refuse_date_without_quotes(parser);  // in a comparison
  const bool is_not = loosest <= Precedence::Not && parser.accept(Not);
  const Precedence tightest = is_not ? Precedence::Not : Precedence::Sign;
  if (is_not || (parser.peek(1).kind != LeastInt && parser.accept(Minus))) {
    auto& unary = out.become<expr::UnaryOp>();
    unary.op = is_not ? UnaryOperator::Not : UnaryOperator::Minus;
    parse_operation(parser, *unary.expr, tightest, place);
    if (is_not && parser.is_for_client() && become_condition(*unary.expr)) parser.push_down(1);
  } else {
    parse_primary(parser, out);
    if (parser.at(Over)) parse_over_clause(parser, out);
  }
  parse_infixes(parser, out, loosest, tightest, place);
}

}  // namespace

bool names_function(TokenKind kind) {
  return kind == Left || kind == Right || kind == If || kind == Replace || kind == Truncate || kind == Exclude;
}

bool begins_expression(TokenKind kind) {
  return kind == Identifier || begins_constant(kind) || kind == LParen || kind == Variable || kind == Not ||
         kind == Case || kind == Cast || kind == Exists || aggregate_of(kind) || names_function(kind);
}

void parse_expr(SqlParser& parser, SqlExpr& out, ExpressionPlace place) {
  parse_operation(parser, out, Precedence::Or, place);
}

void parse_condition(SqlParser& parser, SqlExpr& out) {
  parse_expr(parser, out);
  if (parser.is_for_client() && become_condition(out)) parser.push_down(1);
}

void continue_expr(SqlParser& parser, SqlExpr& out, ExpressionPlace place) {
  if (parser.at(Over)) parse_over_clause(parser, out);
  parse_infixes(parser, out, Precedence::Or, Precedence::Sign, place);
}

void parse_optional_where(SqlParser& parser, std::optional<SqlExpr>& out) {
  if (parser.accept(Where)) parse_condition(parser, out.emplace());
}

}  // namespace corvane
