// A join as a relation: it decides which conditions are tested before the rows meet, and which are keys.
#pragma once

#include "query/executor/plan/relation.h"

namespace corvane {

// All expressions number the columns of the right side behind those of the left.
struct JoinTerms {
  JoinType type;
  Expressions left_keys, right_keys;  // further keys are found among the conditions, of ON and from above
  Expressions conditions;
};

// The columns of `left`, then those of `right`; for SEMI and ANTI only the former.
RelationPtr joined(RelationPtr left, RelationPtr right, JoinTerms terms, QueryContext& context);

inline bool shows_right_side(JoinType type) { return type != JoinType::Semi && type != JoinType::Anti; }
// Whether the join adds rows with NULL in every column of the left side.
inline bool pads_left(JoinType type) { return type == JoinType::Right || type == JoinType::Full; }

}  // namespace corvane
