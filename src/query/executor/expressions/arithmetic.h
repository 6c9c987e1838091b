// + - * / % over integers and floats. An integer result that overflows is an error; floats follow IEEE 754.
#pragma once

#include "query/ast/syntax_tree.h"
#include "query/executor/expressions/node.h"

namespace corvane {

Result<NodePtr> arithmetic(NodePtr left, BinaryOperator operation, NodePtr right);
Result<NodePtr> minus(NodePtr operand);

// `x + 5` or `x - 5` of an integer column.
struct ShiftedColumn {
  int column;
  int64_t shift;
};
std::optional<ShiftedColumn> as_shifted_column(const Node& node);

}  // namespace corvane
