#include "query/executor/expressions/cast.h"

#include <cmath>

#include "base/calendar.h"
#include "base/numbers.h"
#include "data/common_type.h"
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
      if (is_number(*operand) || is_text(*operand)) result = as_text(std::move(operand));
      break;
    default:
      return unsupported("CAST to ", name_of(target), " not supported");
  }
  if (!result) return invalid_data("Cannot cast to ", ascii_upper(name_of(target)));
  return result;
}

NodePtr widened(NodePtr operand, const TypePtr& type) {
  if (operand->type_id() == logical_type(type)->id()) return operand;
  if (operand->type_id() == Id::NA) return null_of(logical_type(type));
  if (operand->type_id() == Id::INT64 && type->id() == Id::DOUBLE) {
    return apply_kernel(integers_as_floats, type, {std::move(operand)}, Effort::Light, false);
  }
  const auto kernel = [type](const Arguments& arguments) { return widen(arguments[0].array, type); };
  return apply_kernel(kernel, type, {std::move(operand)}, Effort::Light);
}

NodePtr as_text(NodePtr operand) {
  if (operand->type_id() == Id::INT64) return apply_per_row<append_integer>({std::move(operand)});
  if (operand->type_id() == Id::DOUBLE) return apply_per_row<write_float>({std::move(operand)});
  return widened(std::move(operand), arrow::utf8());
}

NodePtr as_temporal(NodePtr text, const TypePtr& type) {
  if (type->id() == Id::DATE32) return parsed<int32_t, parse_date32_text>(std::move(text), type, "DATE");
  return parsed<int64_t, parse_timestamp_micros_text>(std::move(text), type, "TIMESTAMP");
}

}  // namespace corvane
