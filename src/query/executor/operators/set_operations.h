// UNION, INTERSECT and EXCEPT.
#pragma once

#include "data/stream/batch_source.h"
#include "query/ast/syntax_tree.h"

namespace corvane {

// The left side's names and one type for each column: Int64 with Float64 gives Float64, a bare NULL takes the other
// side's type. Other unlike types, or unlike numbers of columns, are an error.
Result<SchemaPtr> common_schema(const arrow::Schema& left, const arrow::Schema& right);

// The rows of `input` under a schema that `common_schema` gave for it.
SourcePtr widen(SourcePtr input, SchemaPtr schema);

// Of sides with the same types. Rows come in the order of `left`, and for UNION then of `right`. Duplicates stay:
// INTERSECT and EXCEPT keep or drop every copy of a left row, however many the right side has.
SourcePtr set_operation(SourcePtr left, SourcePtr right, SetOperation operation, QueryContext& context);

}  // namespace corvane
