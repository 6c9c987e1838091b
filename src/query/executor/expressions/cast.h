// CAST, and the conversions that binding puts in by itself.
#pragma once

#include "query/executor/expressions/node.h"

namespace corvane {

// A bare NULL counts as an integer.
inline bool is_integer(const Node& node) {
  return node.type_id() == arrow::Type::INT64 || node.type_id() == arrow::Type::NA;
}
inline bool is_number(const Node& node) { return is_integer(node) || node.type_id() == arrow::Type::DOUBLE; }
inline bool is_text(const Node& node) { return node.type_id() == arrow::Type::STRING; }
inline bool is_temporal(const Node& node) {
  return node.type_id() == arrow::Type::DATE32 || node.type_id() == arrow::Type::TIMESTAMP;
}

Result<NodePtr> cast(NodePtr operand, DataType target);

// `type`, or the type that also holds the values of `operand`. `construct` names what needs one type for all.
Result<TypePtr> common_type(std::string_view construct, const TypePtr& type, const Node& operand);
// `operand` as `type`, which `common_type` has given for its own and another.
NodePtr widened(NodePtr operand, const TypePtr& type);
// An untyped text as a place of `type` reads it; see `typed_as` in data/text_value.h.
NodePtr typed_as(NodePtr operand, arrow::Type::type type);
// `1.5`, `true`, `2024-03-15`, `2024-03-15 10:20:30`. Null for an operand of a type that has no text.
NodePtr as_text(NodePtr operand);
// Integers as they are, and floats without a fraction as integers. All else fails with `refusal`: another type now, a
// float with a fraction in its row.
Result<NodePtr> as_integer(NodePtr operand, const std::string& refusal);
// The integer that a float is, unless it has a fraction, is too large or is NaN.
std::optional<int64_t> exact_integer(double value);
// A date as its number of days, a timestamp as its microseconds.
NodePtr as_number(NodePtr temporal);
// Text that is a date or a timestamp; a row that is neither is an error.
NodePtr as_timestamp(NodePtr text);

}  // namespace corvane
