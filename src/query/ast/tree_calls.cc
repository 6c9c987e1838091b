#include "query/ast/tree_calls.h"

#include "base/numbers.h"
#include "query/ast/tree_text.h"
#include "query/ast/tree_walk.h"

namespace corvane {
namespace {

constexpr std::string_view kDistinct = "DISTINCT ";

// What stands between `prefix` and `suffix`, when the text has both.
std::optional<std::string_view> between(std::string_view text, std::string_view prefix, std::string_view suffix) {
  if (!text.starts_with(prefix) || !text.substr(prefix.size()).ends_with(suffix)) return {};
  return text.substr(prefix.size(), text.size() - prefix.size() - suffix.size());
}

// The constant that the argument of a COUNT item stands for, unless it is a column.
std::optional<Value> counted_constant(std::string_view text) {
  if (text == "null") return Value();
  if (text == "true" || text == "false") return Value::boolean(text == "true");
  if (const auto content = between(text, "'", "'")) return Value::string(std::string(*content));
  if (text.empty() || !is_digit(text[0])) return {};
  if (const auto integer = parse_integer(text)) return Value::int64(*integer);
  if (text.find_first_not_of("0123456789.") != text.npos) return {};
  const std::optional<double> real = parse_float(text);
  return real ? std::optional(Value::float64(*real)) : std::nullopt;
}

// `Int64(1)`, or `1`.
std::optional<int64_t> integer_argument(std::string_view text) {
  return parse_integer(between(text, "Int64(", ")").value_or(text));
}

bool survives_as_text(const SqlExpr& argument) {
  if (const auto* column = argument.get_if<expr::Column>()) return !integer_argument(column->name);
  const auto* literal = argument.get_if<expr::Literal>();
  return literal && literal->value.kind() == ValueKind::Int64;
}

bool is_this_number(const SqlExpr& tree, double number) {
  if (!is_number(tree)) return false;
  const Value& value = tree.get_if<expr::Literal>()->value;
  return value.is_float() ? value.as_float64() == number
                          : value.is_signed() && value.as_int64() == static_cast<int64_t>(number);
}

// The only argument of a call of `function`.
const SqlExpr* only_argument(const SqlExpr& expression, AggregateFunction function) {
  const auto* call = expression.get_if<expr::Function>();
  return call && call->args.size() == 1 && equals_ignoring_case(call->name, name_of(function)) ? &call->args[0]
                                                                                               : nullptr;
}

}  // namespace

std::optional<Value> negated(const Value& value) {
  if (value.is_float()) return Value::float64(-value.as_float64());
  if (value.is_decimal()) {
    const std::string& digits = value.as_bytes();
    return Value::decimal(digits.starts_with('-') ? digits.substr(1) : '-' + digits);
  }
  if (value.is_signed() && value.as_int64() != INT64_MIN) return Value::int64(-value.as_int64());
  return std::nullopt;
}

std::optional<AggregateFunction> aggregate_function_named(std::string_view name) {
  for (size_t index = 0; index < kEnumNames<AggregateFunction>.size(); ++index) {
    if (equals_ignoring_case(name, name_of(AggregateFunction(index)))) return AggregateFunction(index);
  }
  return {};
}

std::string aggregate_name(const item::Aggregate& aggregate) {
  return concat(name_of(aggregate.func), "(", aggregate.distinct ? kDistinct : "", aggregate.column.value_or("*"), ")");
}

SqlExpr call_tree(const item::Aggregate& aggregate) {
  const bool is_count = aggregate.func == AggregateFunction::Count;
  expr::Function call{is_count && aggregate.distinct ? std::string(kCountDistinct)
                                                     : ascii_lower(name_of(aggregate.func))};
  if (!aggregate.column || aggregate.column == "*") return call;
  if (std::optional<Value> constant = is_count ? counted_constant(*aggregate.column) : std::nullopt) {
    call.args.push_back(expr::Literal{*std::move(constant)});
  } else {
    call.args.push_back(expr::Column{*aggregate.column});
  }
  return call;
}

std::optional<item::Aggregate> aggregate_item(const SqlExpr& expression) {
  const auto* call = expression.get_if<expr::Function>();
  if (!call || call->args.size() > 1) return {};
  const bool distinct = call->name == kCountDistinct;
  const auto function = distinct ? AggregateFunction::Count : aggregate_function_named(call->name);
  if (!function) return {};
  item::Aggregate aggregate{*function, std::nullopt, distinct};
  if (call->args.empty()) return aggregate;

  const bool is_count = function == AggregateFunction::Count;
  if (const auto* column = call->args[0].get_if<expr::Column>()) {
    const std::string& name = column->name;
    if (name == "*" || name.starts_with(kDistinct) || (is_count && counted_constant(name))) return {};  // would mislead
    aggregate.column = name;
  } else if (const auto* literal = call->args[0].get_if<expr::Literal>(); literal && is_count) {
    const std::string_view quote = literal->value.kind() == ValueKind::String ? "'" : "";
    aggregate.column = concat(quote, render_sql_expr(literal->value), quote);
    if (!counted_constant(*aggregate.column)) return {};  // would be taken for a column
  } else {
    return {};
  }
  return aggregate;
}

bool is_number(const SqlExpr& tree) {
  const auto* literal = tree.get_if<expr::Literal>();
  return literal && literal->value.is_number();
}

bool is_conditional_count(const SqlExpr& expression) {
  const SqlExpr* argument = only_argument(expression, AggregateFunction::Sum);
  const auto* choice = argument ? argument->get_if<expr::Case>() : nullptr;
  return choice && choice->when_then.size() == 1 && is_this_number(choice->when_then[0].second, 1) &&
         choice->else_expr && is_this_number(**choice->else_expr, 0);
}

bool is_average_ratio(const SqlExpr& expression) {
  const SqlExpr* argument = only_argument(expression, AggregateFunction::Avg);
  const auto* ratio = argument ? argument->get_if<expr::BinaryOp>() : nullptr;
  if (!ratio || ratio->op != BinaryOperator::Div || !ratio->left->is<expr::Column>()) return false;
  const SqlExpr& divisor = without_parentheses(*ratio->right);
  const auto* sum = divisor.get_if<expr::BinaryOp>();
  return divisor.is<expr::Column>() || (sum && sum->op == BinaryOperator::Add &&
                                        ((sum->left->is<expr::Column>() && is_number(*sum->right)) ||
                                         (is_number(*sum->left) && sum->right->is<expr::Column>())));
}

std::optional<SqlExpr> aggregate_call_named(std::string_view name) {
  const std::string_view head = name.substr(0, name.find('('));
  const std::optional<AggregateFunction> function = aggregate_function_named(head);
  std::optional<std::string_view> argument = between(name.substr(head.size()), "(", ")");
  if (!function || !argument) return {};
  const bool is_count = function == AggregateFunction::Count;
  const bool distinct = is_count && argument->starts_with(kDistinct);
  if (distinct) argument->remove_prefix(kDistinct.size());
  if (is_count && counted_constant(*argument)) return {};
  return call_tree({*function, std::string(*argument), distinct});
}

SqlExpr window_expression(const item::WindowFunction& item) {
  if (item.wrapper) return *item.wrapper;
  expr::Window window{item.name, {}, item.partition_by, item.order_by, item.frame};
  for (const std::string& argument : item.args) {
    if (const std::optional<int64_t> integer = integer_argument(argument)) {
      window.args.push_back(expr::Literal{Value::int64(*integer)});
    } else {
      window.args.push_back(expr::Column{argument});
    }
  }
  return window;
}

const expr::Window* find_first_window(const SqlExpr& expression) {
  const expr::Window* window = expression.get_if<expr::Window>();
  if (window) return window;
  for_each_child(expression, [&](const SqlExpr& child) {
    if (!window) window = find_first_window(child);
  });
  return window;
}

item::WindowFunction window_item(SqlExpr expression, OptionalName alias) {
  const expr::Window& window = *find_first_window(expression);
  item::WindowFunction item{window.name, {}, window.partition_by, window.order_by, std::move(alias), {}, window.frame};
  for (const SqlExpr& argument : window.args) {
    if (argument.is<expr::Column>() || argument.is<expr::Literal>()) item.args.push_back(expr_display_name(argument));
  }
  if (!expression.is<expr::Window>() || !std::ranges::all_of(window.args, survives_as_text)) {
    item.wrapper = std::move(expression);
  }
  return item;
}

}  // namespace corvane
