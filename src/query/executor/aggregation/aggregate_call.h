// The aggregate functions: their names, the arguments they take and the types they give.
#pragma once

#include "query/executor/expressions/expression.h"

namespace corvane {

enum class AggregateKind : uint8_t {
  Count,  // of rows, when it has no argument
  CountDistinct,
  Sum,
  Avg,
  Min,
  Max,
  Percentile,
  CollectList,
  CollectSet,
  GroupConcat,
  First,  // the value in the group's first row: what a bare column means beside aggregates
};

// What others ask of a call without knowing its kind.
struct AggregateTraits {
  bool sums_up;           // a `Summary` (data/folds.h) is the state of a group, if its values are numbers
  bool depends_on_order;  // the result says something about the order of the rows
};

struct AggregateCall {
  AggregateTraits traits() const;

  AggregateKind kind;
  std::vector<Expression> arguments;
  TypePtr type;                // of the result
  double fraction = 0;         // of a percentile
  bool merges_floats = false;  // whether its argument has the partial results of a call over floats
};

// The function of that name, in any letter case. COUNT(DISTINCT x) is named COUNT_DISTINCT.
std::optional<AggregateKind> find_aggregate(std::string_view name);

// Checks the number and the types of the arguments. `name` is as written, for messages.
Result<AggregateCall> aggregate_call(std::string_view name, std::vector<Expression> arguments);

AggregateCall first_value_call(Expression argument);

}  // namespace corvane
