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

// `operand` as `type`, which `common_type` has given for its own and another.
NodePtr widened(NodePtr operand, const TypePtr& type);
// Of a number or a text.
NodePtr as_text(NodePtr operand);
// Text as a date or a timestamp; a row that is none is an error.
NodePtr as_temporal(NodePtr text, const TypePtr& type);

}  // namespace corvane
