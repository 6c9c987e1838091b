#pragma once

#include "query/executor/plan/relation.h"

namespace corvane {

// These columns of `input`, which may repeat.
RelationPtr rearranged(RelationPtr input, Columns columns);

}  // namespace corvane
