// Joins of every kind. The build side stays in memory, listed by its keys; the rows of the probe side look up their
// partners in it.
#pragma once

#include "query/executor/expressions/expression.h"

namespace corvane {

// A *pair* has the columns of the left side, then those of the right side.
struct Join {
  JoinType type = JoinType::Inner;
  // The equalities of ON as `as_keys` gives them, each key over the batches of its own side; keys of unlike types match
  // nothing. Without keys every pair is a candidate.
  std::vector<Expression> left_keys, right_keys;
  std::optional<Expression> residual;  // the rest of ON, a predicate over a pair
  std::vector<int> output;             // the columns of a pair that are wanted; for SEMI and ANTI, left ones only
};

// Rows come in left order, the partners of one row in right order, and a left row without a partner at its place; a
// FULL join adds the right rows without one at the end. The sides change roles in a RIGHT join, and in an INNER join on
// keys whose right side has more than twice the rows of the left. The columns keep the names they have in their sides.
SourcePtr join(SourcePtr left, SourcePtr right, Join description, QueryContext& context);

}  // namespace corvane
