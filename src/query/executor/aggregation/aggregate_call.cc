#include "query/executor/aggregation/aggregate_call.h"

namespace corvane {
namespace {

using enum AggregateKind;

constexpr std::pair<std::string_view, AggregateKind> kAggregates[] = {
    {"COUNT", Count},
    {"COUNT_DISTINCT", CountDistinct},
    {"SUM", Sum},
    {"AVG", Avg},
    {"MIN", Min},
    {"MAX", Max},
    {"PERCENTILE_APPROX", Percentile},
    {"COLLECT_LIST", CollectList},
    {"COLLECT_SET", CollectSet},
    {"GROUP_CONCAT", GroupConcat},
    {"LISTAGG", GroupConcat},
};

bool is_number(const Expression& expression) {
  return expression.type()->id() == arrow::Type::INT64 || expression.type()->id() == arrow::Type::DOUBLE;
}

// The median, unless the second argument is a constant number.
double fraction_of(std::span<const Expression> arguments) {
  const Value* given = arguments.size() > 1 ? arguments[1].as_constant() : nullptr;
  if (!given || !(given->is_float() || given->is_signed())) return 0.5;
  const double fraction = given->is_float() ? given->as_float64() : given->as_int64();
  return fraction > 0 ? std::min(fraction, 1.0) : 0;
}

Result<AggregateCall> concatenation_call(std::span<const Expression> arguments) {
  if (arguments.empty()) return invalid_input("GROUP_CONCAT requires 1+ argument");
  if (!is_text(*arguments[0].type())) return invalid_data("GROUP_CONCAT requires string");
  const bool has_separator = arguments.size() > 1 && is_text(*arguments[1].type());
  const Expression separator = has_separator ? arguments[1] : Expression::constant(Value::string(","));
  return AggregateCall{GroupConcat, {arguments[0], separator}, arrow::utf8()};
}

}  // namespace

std::optional<AggregateKind> find_aggregate(std::string_view name) {
  for (const auto& [known, kind] : kAggregates) {
    if (equals_ignoring_case(name, known)) return kind;
  }
  return {};
}

Result<AggregateCall> aggregate_call(std::string_view name, std::vector<Expression> arguments) {
  const std::optional<AggregateKind> kind = find_aggregate(name);
  if (!kind) return invalid_input("Unsupported aggregate function ", name);
  if (kind == GroupConcat) return concatenation_call(arguments);
  if (kind == Count) {
    const Value* constant = arguments.empty() ? nullptr : arguments[0].as_constant();
    if (arguments.empty() || (constant && !constant->is_null())) return AggregateCall{Count, {}, arrow::int64()};
  }
  if (arguments.empty()) return invalid_input(name, " requires an argument");

  Expression value = arguments[0];
  if (value.type()->id() == arrow::Type::NA) value = value.widened(arrow::int64());
  switch (*kind) {
    case Sum:
    case Avg:
      if (!is_number(value)) return invalid_data(ascii_upper(name), " requires numeric column");
      return AggregateCall{*kind, {value}, kind == Avg ? arrow::float64() : value.type()};
    case Min:
    case Max:
      return AggregateCall{*kind, {value}, value.type()};
    case Percentile:
      if (!is_number(value)) value = Expression::constant(Value());
      return AggregateCall{Percentile, {value.widened(arrow::float64())}, arrow::float64(), fraction_of(arguments)};
    case CollectList:
    case CollectSet:
      return AggregateCall{*kind, {value}, arrow::utf8()};
    default:
      return AggregateCall{*kind, {value}, arrow::int64()};
  }
}

AggregateCall first_value_call(Expression argument) { return {First, {argument}, argument.type()}; }

}  // namespace corvane
