// Rows that several places of a query read, such as those of a WITH entry.
#pragma once

#include "query/executor/plan/relation.h"

namespace corvane {

// The rows of `input`, whose columns have one content. They are held in memory, unless each reader has
// conditions by which it costs less to open `input` for it alone:
//
//   WITH y AS (SELECT … FROM sales …) SELECT … FROM y a JOIN y b ON … WHERE a.year = 2023 AND b.year = 2024
RelationPtr shared_rows(RelationPtr input, size_t readers, QueryContext& context);

}  // namespace corvane
