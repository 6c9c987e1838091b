// Reads further columns of rows, once it is known which rows are wanted.
#pragma once

#include "query/executor/plan/relation.h"

namespace corvane {

// The `columns` of the rows whose ids `ids` gives as its only column, in that order. They are rows of `input`, which
// has a `table()`, and each comes once.
SourcePtr rows_by_id(SourcePtr ids, RelationPtr input, Columns columns, QueryContext& context);

}  // namespace corvane
