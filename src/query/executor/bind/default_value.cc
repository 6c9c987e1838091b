#include "query/parser/default_value.h"

#include "base/calendar.h"
#include "base/numbers.h"
#include "data/array_value.h"
#include "data/text_value.h"
#include "query/ast/tree_calls.h"
#include "query/executor/bind/bind_expression.h"
#include "query/executor/expressions/node.h"

namespace corvane {
namespace {
namespace folding {  // the rest of the folder has nodes for some of these names

// Literals and all that is folded from them have no other numbers than these two.
bool is_integer(const Value& value) { return value.kind() == ValueKind::Int64; }
bool is_real(const Value& value) { return value.kind() == ValueKind::Float64; }
bool is_text(const Value& value) { return value.kind() == ValueKind::String; }
// Integers, dates and timestamps.
bool holds_integer(const Value& value) { return std::holds_alternative<int64_t>(value.payload()); }

double as_real(const Value& number) {
  return is_integer(number) ? static_cast<double>(number.as_int64()) : number.as_float64();
}

// What a query makes of `tree`, whose operands are literals.
Result<Value> evaluate(const SqlExpr& tree) {
  QueryContext context;
  const NodePtr node = TRY(bind_value(tree, Scope(), context));
  return value_at(*TRY(plain(TRY(evaluate_alone(*node)).array)), 0);
}

SqlExpr literal_tree(const Value& value) { return expr::Literal{value}; }

[[gnu::noinline]] Result<Value> arithmetic(Value left, BinaryOperator op, const Value& right) {
  if (!left.is_number() || !right.is_number())
    return invalid_input("DEFAULT binary expression requires numeric operands");
  const bool integers = is_integer(left) && is_integer(right);
  if (op < BinaryOperator::Add) return invalid_input("DEFAULT expression only supports arithmetic operators");
  if (op == BinaryOperator::Mod && !integers) return invalid_input("DEFAULT modulo requires integer operands");
  if (op == BinaryOperator::Mod && right.as_int64() == 0) {
    return invalid_input("DEFAULT expression modulo by zero");
  }
  if (op == BinaryOperator::Div) {
    if (as_real(right) == 0) return invalid_input("DEFAULT expression division by zero");
    left = Value::float64(as_real(left));
  }
  return evaluate(expr::BinaryOp{literal_tree(left), op, literal_tree(right)});
}

[[gnu::noinline]] Result<Value> negation(const Value& value) {
  if (is_integer(value)) return evaluate(expr::UnaryOp{UnaryOperator::Minus, literal_tree(value)});
  if (const std::optional<Value> number = negated(value)) return *number;
  return invalid_input("DEFAULT unary minus requires numeric literal, got ", value.debug_text());
}

Result<int64_t> parse_default_timestamp(std::string_view text) {
  if (const std::optional<int64_t> micros = parse_timestamp(text)) return *micros;
  return invalid_input("Invalid DEFAULT DATE literal");
}

// NULL has none.
std::string text_of(const Value& value) {
  if (value.is_null()) return "";
  if (value.kind() == ValueKind::Date) return date_text(value.as_int64());
  if (value.kind() == ValueKind::Timestamp) return timestamp_text(value.as_int64(), TimePrecision::Exact);
  return render_sql_expr(value);
}

[[gnu::noinline]] Result<Value> call(const std::string& name, const std::vector<Value>& arguments) {
  const std::string function = ascii_upper(name);
  expr::Function evaluated{function};
  if (function == "CONCAT") {
    for (const Value& argument : arguments) evaluated.args.push_back(literal_tree(Value::string(text_of(argument))));
    return evaluate(evaluated);
  }
  if (arguments.size() == 1) {
    const Value& argument = arguments[0];
    if (function == "LOWER" || function == "LCASE" || function == "UPPER" || function == "UCASE") {
      if (argument.is_null()) return argument;
      evaluated.args.push_back(literal_tree(Value::string(text_of(argument))));
      return evaluate(evaluated);
    }
    evaluated.args.push_back(literal_tree(argument));
    if (function == "ABS") {
      if (is_integer(argument) || is_real(argument)) return evaluate(evaluated);
      return invalid_input("ABS() in DEFAULT requires numeric argument");
    }
    if (function == "UNIX_TIMESTAMP") {
      if (!is_text(argument)) return invalid_input("UNIX_TIMESTAMP() in DEFAULT requires a string argument");
      TRY(parse_default_timestamp(argument.as_bytes()));
      return evaluate(evaluated);
    }
  }
  return invalid_input("Unsupported function '", name, "' in DEFAULT expression");
}

Result<Value> to_boolean(const Value& value) {
  if (value.kind() == ValueKind::Bool) return value;
  if (holds_integer(value)) return Value::boolean(value.as_int64() != 0);
  if (!is_text(value)) return invalid_input("Invalid DEFAULT boolean cast");
  const std::string word = ascii_lower(value.as_bytes());
  return Value::boolean(word == "1" || word == "t" || word == "yes" || word == "true");
}

Result<Value> to_integer(const Value& value) {
  if (holds_integer(value)) return Value::int64(value.as_int64());
  if (const auto number = is_text(value) ? parse_integer(value.as_bytes()) : std::nullopt) return Value::int64(*number);
  return invalid_input("Invalid DEFAULT integer cast");
}

Result<Value> to_real(const Value& value) {
  if (value.is_number()) return Value::float64(as_real(value));
  if (const auto number = is_text(value) ? parse_float(value.as_bytes()) : std::nullopt) return Value::float64(*number);
  return invalid_input("Invalid DEFAULT float cast");
}

Result<Value> to_timestamp(const Value& value) {
  if (is_text(value)) return Value::timestamp(TRY(parse_default_timestamp(value.as_bytes())));
  std::optional<int64_t> micros;
  if (holds_integer(value))
    micros = value.kind() == ValueKind::Date ? midnight_of(value.as_int64()) : timestamp_of_number(value.as_int64());
  if (!micros) return invalid_input("Invalid DEFAULT TIMESTAMP cast");
  return Value::timestamp(*micros);
}

Result<Value> to_date(const Value& value) {
  if (is_text(value)) return Value::date(day_of(TRY(parse_default_timestamp(value.as_bytes()))));
  std::optional<int32_t> days;
  if (holds_integer(value))
    days = value.kind() == ValueKind::Timestamp ? day_of(value.as_int64()) : date_of_number(value.as_int64());
  if (!days) return invalid_input("Invalid DEFAULT DATE cast");
  return Value::date(*days);
}

[[gnu::noinline]] Result<Value> cast(const Value& value, DataType target) {
  if (value.is_null()) return value;
  if (target == DataType::Bool) return to_boolean(value);
  if (target >= DataType::Int8 && target <= DataType::UInt64) return to_integer(value);
  if (target == DataType::Float32 || target == DataType::Float64) return to_real(value);
  if (target == DataType::String) return Value::string(text_of(value));
  if (target == DataType::Timestamp) return to_timestamp(value);
  if (target == DataType::Date) return to_date(value);
  return invalid_input("Unsupported DEFAULT cast target: ", sql_name_of(target));
}

Failure not_constant() {
  return invalid_input("Unsupported DEFAULT expression; only row-independent constant expressions are allowed");
}

// Inside an expression a number is computed with, whatever its digits.
Result<Value> fold_operand(const SqlExpr& operand) {
  return typed_as(TRY(fold_default_expr(operand)), arrow::Type::DOUBLE);
}

Result<Value> fold(const expr::Literal& literal) { return literal.value; }
Result<Value> fold(const expr::Paren& paren) { return fold_default_expr(*paren.inner); }
Result<Value> fold(const expr::Cast& node) { return cast(TRY(fold_operand(*node.expr)), node.data_type); }

Result<Value> fold(const expr::Column& column) {
  return invalid_input("DEFAULT expression cannot reference column '", column.name, "'");
}

Result<Value> fold(const expr::BinaryOp& node) {
  const Value left = TRY(fold_operand(*node.left));
  return arithmetic(left, node.op, TRY(fold_operand(*node.right)));
}

Result<Value> fold(const expr::UnaryOp& node) {
  if (node.op != UnaryOperator::Minus) return not_constant();
  return negation(TRY(fold_default_expr(*node.expr)));
}

Result<Value> fold(const expr::Function& function) {
  std::vector<Value> arguments;
  for (const SqlExpr& argument : function.args) arguments.push_back(TRY(fold_operand(argument)));
  return call(function.name, arguments);
}

template <class Other>
Result<Value> fold(const Other& node) {
  if constexpr (requires { node.stmt; }) return invalid_input("DEFAULT expression cannot contain subqueries");
  return not_constant();
}

}  // namespace folding
}  // namespace

Result<Value> fold_default_expr(const SqlExpr& expression) {
  return expression.visit([](const auto& node) { return folding::fold(node); });
}

}  // namespace corvane
