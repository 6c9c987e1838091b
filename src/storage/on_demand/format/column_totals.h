// Count, sum and extremes of a column of a table, as aggregates without GROUP BY give them.
#pragma once

#include "data/arrays.h"
#include "data/folds.h"

namespace corvane {

template <class Number>
using NumberTotals = Summary<SumOf<Number>, Extreme<false, Number>, Extreme<true, Number>>;

struct ColumnTotals {
  uint64_t count() const { return whole.count + floats.count; }

  void add(const arrow::Array& values);
  void merge(const ColumnTotals& later);

  // Booleans, integers, dates and timestamps; of any other type but floats only the count.
  NumberTotals<int64_t> whole;
  NumberTotals<double> floats;
};

}  // namespace corvane
