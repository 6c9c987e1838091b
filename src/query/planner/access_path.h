// How the rows of a SELECT over one table are reached, and what that is expected to cost.
#pragma once

#include "query/planner/table_statistics.h"

namespace corvane {

struct PlanCandidate {
  std::string_view name;
  double cost = 0;
  double rows = 0;
};

struct AccessPlan {
  ChosenPlan route;
  std::optional<PlanCandidate> candidate;  // nothing where the shape of the query leaves no choice
};

AccessPlan choose_access_path(const SelectStatement& select, uint64_t row_count);

// `OlapFullScan`, `OltpPrimaryKey { id_value: 7 }`.
std::string route_text(const ChosenPlan& route);

}  // namespace corvane
