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

// Numbers beside text are written as text, and a text constant beside dates is a date. Other types that do not meet
// are an error, in which `construct` is the name of the whole.
Result<NodePtr> choice(std::string_view construct, std::vector<Branch> branches, NodePtr subject = nullptr);

}  // namespace corvane
