// Lateral views: each row becomes any number of rows, with further columns.
#pragma once

#include "query/executor/plan/relation.h"

namespace corvane {

// A row for each piece of `text`, which NUL bytes separate; behind the columns of `input` stand the piece's position
// and the piece. A NULL gives no row, or with `outer` one that has NULL in both.
RelationPtr exploded(RelationPtr input, Expression text, bool outer);

// All rows of `input` once for each block, followed by that block's expressions, which have the same types in each.
RelationPtr stacked(RelationPtr input, std::vector<Expressions> blocks, QueryContext& context);

}  // namespace corvane
