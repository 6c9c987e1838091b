// How often the keys of two inputs meet, by samples of them.
//
// The planner takes all values of a key for equally frequent. But a few persons have most of the orders, so orders of
// one person make many more pairs than that, and the few words that a query looks up are often popular ones.
#pragma once

#include "query/executor/plan/join_conditions.h"

namespace corvane {

// Adds to `key` what samples tell of pairs of its inputs, whose columns are `columns`. Given a context, it reads the few
// rows that are wanted of a small table, and puts their number right in `inputs`: 0 rows are none.
void compare_keys(const JoinConditions& conditions, const Columns& columns, JoinGraph::Key& key,
                  std::vector<JoinGraph::Input>& inputs, QueryContext* context);

}  // namespace corvane
