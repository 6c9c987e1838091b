// Aggregates over a whole table without GROUP BY, from what is known of its columns.
#pragma once

#include "query/executor/aggregation/aggregation.h"

namespace corvane {

// The answer to COUNT, SUM, AVG, MIN and MAX of bare columns, where `input` is a scan of all rows of a table; else
// null.
SourcePtr known_totals(const BatchSource& input, const Aggregation& aggregation, SchemaPtr schema,
                       const QueryContext& context);

}  // namespace corvane
