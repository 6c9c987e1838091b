// The operators as relations. Their expressions read the columns of `input` by its numbers.
#pragma once

#include "query/executor/aggregation/aggregation.h"
#include "query/executor/plan/relation.h"
#include "query/executor/windows/window.h"

namespace corvane {

// One row for each group. The columns of `input` stay: one that is a key has the key's value, any other that of the
// group's first row. Behind them stand the keys, then the calls.
RelationPtr grouped(RelationPtr input, Aggregation aggregation, QueryContext& context);

// `input` with a further column for each call, taken over all its rows.
RelationPtr with_totals(RelationPtr input, std::vector<AggregateCall> calls, QueryContext& context);

// `input` with a further column for each call of the window.
RelationPtr with_window(RelationPtr input, Window window, QueryContext& context);

// Of the rows that agree in `keys`, which are bare columns, the first.
RelationPtr without_duplicates(RelationPtr input, Expressions keys, QueryContext& context);

RelationPtr ordered(RelationPtr input, std::vector<SortKey> keys, Page page, QueryContext& context);

// One side of a set operation: its columns have the types of the other side's.
struct SetOperand {
  RelationPtr rows;
  Columns columns;
};

// A column for each of the operands' columns. Duplicates stay.
RelationPtr combined(SetOperand left, SetOperand right, SetOperation operation, QueryContext& context);

}  // namespace corvane
