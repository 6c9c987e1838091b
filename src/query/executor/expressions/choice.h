// The one chooser behind CASE, IF, IFNULL, NVL2, COALESCE and DECODE: the common type first, then a branch for each
// row.
#pragma once

#include "query/executor/expressions/node.h"

namespace corvane {

// A row takes the first branch whose condition holds.
struct Branch {
  // A predicate, or the value that the subject has to equal. Without one the branch takes the rows in which its own
  // value is not NULL, and as the last branch all that are left.
  NodePtr condition;
  NodePtr value;
};

// Untyped texts among `values` take the type of the others, unless one of those is a text.
void type_untyped(std::span<NodePtr> values);

// Converts `values` to one type, which it returns. Beside text all that has a text becomes text, unless the text is a
// constant that is a date beside dates. Other types that do not meet are an error, in which `construct` is the name of
// the whole.
Result<TypePtr> unify(std::string_view construct, std::span<NodePtr> values);

// The branches' values are unified.
Result<NodePtr> choice(std::string_view construct, std::vector<Branch> branches, NodePtr subject = nullptr);

// What a choice between 1 and 0 is: the number of a Boolean, by which it can be counted.
class FlagNode final : public Node {
 public:
  static constexpr Kind kKind = Kind::Flag;

  explicit FlagNode(NodePtr flag) : Node(arrow::int64(), {std::move(flag)}, Effort::Light, kKind) {}

  const NodePtr& flag() const { return children()[0]; }
  Result<Operand> evaluate(const Rows& rows) const override;
};

}  // namespace corvane
