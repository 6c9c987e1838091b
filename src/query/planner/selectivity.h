// Which share of a table's rows a condition keeps, by the statistics of ANALYZE, and what of it an index can serve.
#pragma once

#include "query/planner/table_statistics.h"
#include "storage/index/index_lookup.h"

namespace corvane {

// From 0 to 1. A condition or column that the statistics say nothing about has a fixed share.
double estimate_selectivity(const SqlExpr& condition, const TableStats& stats);

// A comparison of a column with constants.
struct IndexTerm {
  std::string column;
  IndexLookup lookup;
};
std::string debug_text(const IndexTerm& term);

// Appends the terms that stand on their own or are joined by AND. `_id` has no index.
void collect_index_terms(const SqlExpr& condition, std::vector<IndexTerm>& terms);

// Whether indexes on `columns` decide the whole of `condition`.
bool is_fully_indexed(const SqlExpr& condition, std::span<const std::string> columns);

}  // namespace corvane
