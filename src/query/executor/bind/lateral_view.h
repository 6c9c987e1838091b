// LATERAL VIEW: EXPLODE, POSEXPLODE and STACK.
#pragma once

#include "query/executor/bind/from_clause.h"

namespace corvane {

// Says whether `source` is a lateral view. If so, it is put on top of `from`, and its columns into the scope.
Result<bool> bind_lateral_view(const FromItem& source, BoundFrom& from, QueryContext& context);

}  // namespace corvane
