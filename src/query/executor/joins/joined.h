// A join as a relation: it decides which conditions can be tested before the rows meet.
#pragma once

#include "query/executor/relation.h"

namespace corvane {

// All expressions number the columns of the right side behind those of the left.
struct JoinTerms {
  JoinType type;
  Expressions left_keys, right_keys;
  Expressions conditions;  // the rest of ON
};

// The columns of `left`, then those of `right`; for SEMI and ANTI only the former.
RelationPtr joined(RelationPtr left, RelationPtr right, JoinTerms terms, QueryContext& context);

inline bool shows_right_side(JoinType type) { return type != JoinType::Semi && type != JoinType::Anti; }
inline bool is_inner(JoinType type) { return type == JoinType::Inner || type == JoinType::Cross; }
// Whether the join adds rows with NULL in every column of that side.
inline bool pads_left(JoinType type) { return type == JoinType::Right || type == JoinType::Full; }
inline bool pads_right(JoinType type) { return type == JoinType::Left || type == JoinType::Full; }

enum class Side : uint8_t { None, Left, Right, Both };

// Whose columns `expression` reads, when those of the right side begin at `left_width`.
Side side_of(const Expression& expression, int left_width);

}  // namespace corvane
