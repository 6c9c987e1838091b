// Finding the rows of a WHERE through keys and indexes. An index only gives ids: the scan by those ids fetches the rows
// and tests the whole condition again.
#pragma once

#include "query/ast/syntax_tree.h"
#include "query/executor/bind/binding.h"
#include "storage/index/keyed_table.h"

namespace corvane {

// The ids of all rows that can meet `condition`, in any order, once or more often. Nothing where no key or index serves
// it, or where a scan is faster. `scope` has the columns of the table, and no others.
ScanOutcome<RowIds> find_ids(const KeyedTable& table, const SqlExpr& condition, const Scope& scope);

// That a row has one of `ids`, for a scan whose first column is `_id`.
Result<Expression> has_id_among(const RowIds& ids);

// For the WHERE of a SELECT over the one table `source`, whose columns are in `scope`: has the planner choose an access
// path, and follows it. Nothing when that is a scan.
ScanOutcome<Expression> choose_rows(const SelectStatement& select, const BoundQuery& source, const Scope& scope,
                                    const Binding& binding);

}  // namespace corvane
