// `SELECT COUNT(*) FROM read_json('events.jsonl') WHERE size > 3`: a count of JSON objects by one of their members.
#pragma once

#include "query/executor/bind/from_clause.h"

namespace corvane {

// JSON has no column types, so here the string "3" compares as 3, and a value that is no number fails the comparison.
// The member may also first appear behind the lines from which the columns are inferred. Nothing for any other query.
Result<std::optional<BoundFrom>> bind_json_count(const SelectStatement& select, const Binding& binding);

}  // namespace corvane
