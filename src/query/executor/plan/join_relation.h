// A join as a relation.
#pragma once

#include "query/executor/plan/relation.h"

namespace corvane {

// The columns of `left`, then those of `right`; for SEMI and ANTI only the former. `conditions` are those of ON, in
// their written order. They number the columns of the right side after those of the left.
RelationPtr joined(RelationPtr left, RelationPtr right, JoinType type, Expressions conditions, QueryContext& context);

inline bool shows_right_side(JoinType type) { return type != JoinType::Semi && type != JoinType::Anti; }
// Whether the join adds rows with NULL in every column of the left side, or of the right.
inline bool pads_left(JoinType type) { return type == JoinType::Right || type == JoinType::Full; }
inline bool pads_right(JoinType type) { return type == JoinType::Left || type == JoinType::Full; }

}  // namespace corvane
