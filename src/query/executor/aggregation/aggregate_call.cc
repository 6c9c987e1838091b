#include "query/executor/aggregation/aggregate_call.h"

#include "data/common_type.h"
#include "data/text_value.h"
#include "query/executor/expressions/cast.h"
#include "query/executor/expressions/choice.h"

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

// The median, unless there is a second argument.
Result<double> fraction_of(std::span<const Expression> arguments) {
  if (arguments.size() < 2) return 0.5;
  const Value* constant = arguments[1].as_constant();
  const Value given = constant ? typed_as(*constant, arrow::Type::DOUBLE) : Value();
  if (!given.is_float() && !given.is_signed()) {
    return invalid_data("PERCENTILE_APPROX requires a constant number as its second argument");
  }
  const double fraction = given.is_float() ? given.as_float64() : given.as_int64();
  return fraction > 0 ? std::min(fraction, 1.0) : 0;
}

// `CASE WHEN … THEN 1 ELSE 0 END` as its Boolean: its trues can be counted without a number for each row.
Expression without_numbers(const Expression& value) {
  const auto* number = value.root()->as<FlagNode>();
  return number ? Expression(number->flag()) : value;
}

Result<AggregateCall> concatenation_call(std::span<const Expression> arguments) {
  const auto text = [](const Expression& argument) {
    const Node& node = *argument.root();
    return is_text(node) || is_temporal(node) || node.type_id() == arrow::Type::NA ? as_text(argument.root()) : nullptr;
  };
  NodePtr value = text(arguments[0]);
  if (!value) return invalid_data("GROUP_CONCAT requires string");
  NodePtr separator = constant(Value::string(","));
  if (arguments.size() > 1 && arguments[1].type()->id() != arrow::Type::NA) separator = text(arguments[1]);
  if (!separator) return invalid_data("GROUP_CONCAT requires a string as its separator");
  return AggregateCall{GroupConcat, {Expression(std::move(value)), Expression(std::move(separator))}, arrow::utf8()};
}

}  // namespace

AggregateTraits AggregateCall::traits() const {
  switch (kind) {
    case Count:
    case Sum:
    case Avg:
    case Min:
    case Max:
      return {.sums_up = true, .depends_on_order = false};
    case CountDistinct:
    case Percentile:
      return {.sums_up = false, .depends_on_order = false};
    case CollectList:
    case CollectSet:
    case GroupConcat:
    case First:
      return {.sums_up = false, .depends_on_order = true};
  }
  std::unreachable();
}

std::optional<AggregateKind> find_aggregate(std::string_view name) {
  for (const auto& [known, kind] : kAggregates) {
    if (equals_ignoring_case(name, known)) return kind;
  }
  return {};
}

Result<AggregateCall> aggregate_call(std::string_view name, std::vector<Expression> arguments) {
  const std::optional<AggregateKind> kind = find_aggregate(name);
  if (!kind) return invalid_input("Unsupported aggregate function ", name);
  if (kind == GroupConcat && arguments.empty()) return invalid_input("GROUP_CONCAT requires 1+ argument");
  const size_t most_arguments = kind == GroupConcat || kind == Percentile ? 2 : 1;
  if (arguments.size() > most_arguments) return invalid_input(name, " takes only ", most_arguments, " argument(s)");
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
      if (!is_number(*value.root())) return invalid_data(ascii_upper(name), " requires numeric column");
      return AggregateCall{*kind, {without_numbers(value)}, kind == Avg ? arrow::float64() : value.type()};
    case Min:
    case Max:
      return AggregateCall{*kind, {value}, value.type()};
    case Percentile: {
      if (!is_number(*value.root())) return invalid_data("PERCENTILE_APPROX requires numeric column");
      if (arguments.size() > 1 && arguments[1].is_null()) {
        return AggregateCall{Max, {Expression(null_of(arrow::float64()))}, arrow::float64()};
      }
      const double fraction = TRY(fraction_of(arguments));
      return AggregateCall{Percentile, {value}, arrow::float64(), fraction};
    }
    case CollectList:
    case CollectSet:
      if (NodePtr text = as_text(value.root())) return AggregateCall{*kind, {Expression(text)}, arrow::utf8()};
      return invalid_data(ascii_upper(name), " cannot take a value of type ", type_name(*value.type()));
    case Count:
      return AggregateCall{Count, {without_numbers(value)}, arrow::int64()};
    case CountDistinct:
      return AggregateCall{CountDistinct, {value}, arrow::int64()};
    case GroupConcat:
      return concatenation_call(arguments);
    case First:
      return first_value_call(value);
  }
  std::unreachable();
}

AggregateCall first_value_call(Expression argument) { return {First, {argument}, argument.type()}; }

}  // namespace corvane
