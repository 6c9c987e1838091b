// A comparison that takes NULL for a value, as equalities that can be the keys of a join.
//
//   as written   a.k = b.k OR a.k IS NULL AND b.k IS NULL
//   as keys      COALESCE(a.k, 0) = COALESCE(b.k, 0) AND (a.k IS NULL) = (b.k IS NULL)
#pragma once

#include "query/executor/plan/relation.h"

namespace corvane {

// The equalities that hold together exactly where `condition` does; none where it is no such comparison of two columns.
Expressions null_safe_equality(const Expression& condition);

}  // namespace corvane
