#include "query/executor/expressions/cast.h"

#include <cmath>

#include "base/calendar.h"
#include "base/numbers.h"
#include "data/common_type.h"
#include "data/text_value.h"
#include "query/executor/expressions/kernel.h"

namespace corvane {
namespace {

using Id = arrow::Type;

Result<ArrayPtr> integers_as_floats(const Arguments& arguments) {
  const BufferPtr buffer = TRY(allocate<double>(arguments.rows));
  std::ranges::copy(values_of<int64_t>(*arguments[0].array), buffer->mutable_data_as<double>());
  return fixed_width_array(arrow::float64(), arguments.rows, buffer, arguments.common_validity());
}

int64_t saturated(double value) {
  if (std::isnan(value)) return 0;
  return value >= 0x1p63 ? INT64_MAX : value <= -0x1p63 ? INT64_MIN : static_cast<int64_t>(value);
}

bool is_not_zero(int64_t value) { return value != 0; }

bool means_true(std::string_view text) {
  return text == "1" || equals_ignoring_case(text, "t") || equals_ignoring_case(text, "yes") ||
         equals_ignoring_case(text, "true");
}

void write_float(std::string& out, double value) { append_float(out, value, FloatStyle::Plain); }
std::string_view boolean_text(bool value) { return value ? "true" : "false"; }
int64_t number_of_date(int32_t days) { return days; }
int64_t number_of_timestamp(int64_t micros) { return micros; }
void write_timestamp(std::string& out, int64_t micros) { append_timestamp(out, micros, TimePrecision::Exact); }

template <class T, std::optional<T> (*kParse)(std::string_view)>
NodePtr parsed(NodePtr text, const TypePtr& type, std::string_view target) {
  const auto parse = [target](std::string_view value) -> Result<T> {
    if (const std::optional<T> result = kParse(value)) return *result;
    return invalid_data("Invalid cast to ", target, " for value '", value, '\'');
  };
  const auto kernel = [=](const Arguments& arguments) -> Result<ArrayPtr> {
    return to_result(TRY(map_rows(arguments, parse))->View(type));
  };
  return apply_kernel(kernel, type, {std::move(text)});
}

// Each of these gives null for an operand of a type that it does not take.

NodePtr to_bool(NodePtr operand) {
  if (operand->type_id() == Id::INT64) return apply_per_row<is_not_zero>({std::move(operand)}, Effort::Light);
  if (is_text(*operand)) return apply_per_row<means_true>({std::move(operand)});
  return operand->type_id() == Id::BOOL ? operand : nullptr;
}

NodePtr to_integer(NodePtr operand, std::string_view target) {
  if (operand->type_id() == Id::DOUBLE) return apply_per_row<saturated>({std::move(operand)}, Effort::Light);
  if (is_text(*operand)) return parsed<int64_t, parse_integer>(std::move(operand), arrow::int64(), target);
  return is_integer(*operand) ? operand : nullptr;
}

NodePtr to_float(NodePtr operand) {
  if (is_text(*operand)) return parsed<double, parse_float>(std::move(operand), arrow::float64(), "FLOAT64");
  return is_number(*operand) ? widened(std::move(operand), arrow::float64()) : nullptr;
}

}  // namespace

Result<NodePtr> cast(NodePtr operand, DataType target) {
  if (operand->type_id() == Id::NA) operand = null_of(arrow::int64());
  NodePtr result;
  switch (target) {
    case DataType::Bool:
      result = to_bool(std::move(operand));
      break;
    case DataType::Int32:
    case DataType::Int64:
      result = to_integer(std::move(operand), target == DataType::Int32 ? "INT32" : "INT64");
      break;
    case DataType::Float64:
      result = to_float(std::move(operand));
      break;
    case DataType::String:
      if (operand->type_id() != Id::BOOL) result = as_text(std::move(operand));
      break;
    default:
      return unsupported("CAST to ", name_of(target), " not supported");
  }
  if (!result) return invalid_data("Cannot cast to ", ascii_upper(name_of(target)));
  return result;
}

Result<TypePtr> common_type(std::string_view construct, const TypePtr& type, const Node& operand) {
  TypePtr common = common_type(type, operand.type());
  if (common) return common;
  return invalid_data(construct, " cannot mix the types ", type_name(*type, *operand.type()), " and ",
                      type_name(*operand.type(), *type));
}

NodePtr widened(NodePtr operand, const TypePtr& type) {
  const bool is_without_vectors = as_vector_type(*operand->type()) && !operand->type()->Equals(*type);
  if (operand->type_id() == Id::NA || is_without_vectors) return null_of(logical_type(type));
  if (operand->type_id() == logical_type(type)->id()) return operand;
  if (operand->type_id() == Id::INT64 && type->id() == Id::DOUBLE) {
    return apply_kernel(integers_as_floats, type, {std::move(operand)}, Effort::Light, false);
  }
  const auto kernel = [type](const Arguments& arguments) { return widen(arguments[0].array, type); };
  return apply_kernel(kernel, type, {std::move(operand)}, Effort::Light);
}

NodePtr typed_as(NodePtr operand, Id::type type) {
  const Value* text = constant_of(operand);
  if (!text || !text->is_untyped()) return operand;
  return constant(typed_as(*text, type == Id::INT64 ? Id::DOUBLE : type));  // where an integer stands, so may a float
}

NodePtr as_text(NodePtr operand) {
  switch (operand->type_id()) {
    case Id::NA:
      return null_of(arrow::utf8());
    case Id::STRING:
      return operand;
    case Id::INT64:
      return apply_per_row<append_integer>({std::move(operand)});
    case Id::DOUBLE:
      return apply_per_row<write_float>({std::move(operand)});
    case Id::BOOL:
      return apply_per_row<boolean_text>({std::move(operand)});
    case Id::DATE32:
      return apply_per_row<append_date>({std::move(operand)});
    case Id::TIMESTAMP:
      return apply_per_row<write_timestamp>({std::move(operand)});
    default:
      return nullptr;
  }
}

Result<NodePtr> as_integer(NodePtr operand, const std::string& refusal) {
  operand = typed_as(std::move(operand), Id::DOUBLE);
  if (is_integer(*operand)) return widened(std::move(operand), arrow::int64());
  if (operand->type_id() != Id::DOUBLE) return invalid_data(refusal);
  const auto convert = [refusal](double value) -> Result<int64_t> {
    if (const std::optional<int64_t> integer = exact_integer(value)) return *integer;
    return invalid_data(refusal, ": ", float_text(value), " is no integer");
  };
  const auto kernel = [convert](const Arguments& arguments) { return map_rows(arguments, convert); };
  NodePtr integers = apply_kernel(kernel, arrow::int64(), {operand}, Effort::Light);
  if (constant_of(operand) && !constant_of(integers)) TRY(evaluate_alone(*integers));  // a constant fails at once
  return integers;
}

std::optional<int64_t> exact_integer(double value) {
  if (!(value >= -0x1p63 && value < 0x1p63) || std::trunc(value) != value) return {};
  return static_cast<int64_t>(value);
}

NodePtr as_number(NodePtr temporal) {
  return temporal->type_id() == Id::DATE32 ? apply_per_row<number_of_date>({std::move(temporal)}, Effort::Light)
                                           : apply_per_row<number_of_timestamp>({std::move(temporal)}, Effort::Light);
}

NodePtr as_timestamp(NodePtr text) {
  return parsed<int64_t, parse_timestamp>(std::move(text), timestamp_type(), "TIMESTAMP");
}

}  // namespace corvane
