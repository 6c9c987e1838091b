// How the rows of a SELECT over one table are reached, and what that is expected to cost.
//
//   SELECT a FROM t WHERE a = 1 AND b > 5, with an index on each column
//
//   sequential-filtered-scan   index-scan(a)   index-range-scan(b)   index-intersection
#pragma once

#include "query/planner/selectivity.h"

namespace corvane {

// A row found by an index costs as much as so many scanned ones.
inline constexpr double kCostOfIndexedRow = 2.5, kCostOfLookup = 4;

struct PlanCandidate {
  std::string name;
  ChosenPlan route;
  double cost = 0;
  double rows = 0;
};

// What the indexes are asked for.
struct IndexAccessPlan {
  std::vector<IndexTerm> terms;
  std::optional<Names> composite;  // the index of several columns whose first ones have to equal constants
  bool covering_scan = false;
  bool skip_residual_filter = false;
};

// An index of several columns, as far as a condition can use it.
struct CompositeMatch {
  const IndexMeta& index;
  size_t equal_columns;  // its first ones, each of which equals a constant
  bool next_is_range;    // whether the column behind them has bounds
};
// The one that uses most columns; of equals the last.
std::optional<CompositeMatch> best_composite_match(const IndexCatalog& indexes, const Names& equality_columns,
                                                   const Names& range_columns);

struct AccessPlan {
  ChosenPlan route;
  double cost = 0;
  double rows = 0;
  std::vector<PlanCandidate> candidates;  // none where the shape of the query leaves no choice
  std::optional<IndexAccessPlan> index_access;
  bool has_statistics = false;
  bool feedback_applied = false;
};

// The constant of `_id = constant`.
std::optional<int64_t> sought_id(const SqlExpr& condition);

AccessPlan choose_access_path(const SelectStatement& select, TableBackend& table, const TableSnapshot& snapshot,
                              const IndexCatalog& indexes);

bool is_index_route(const ChosenPlan& route);
bool is_same_route(const ChosenPlan& a, const ChosenPlan& b);

// `OlapFullScan`, `OltpPrimaryKey { id_value: 7 }`.
std::string route_text(const ChosenPlan& route);

}  // namespace corvane
