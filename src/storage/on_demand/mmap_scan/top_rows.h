// What a source and a reader that keeps only the first rows by one column tell each other, so that a scan can pass over
// row groups that hold none of them, and a grouping need not make them out of all its groups.
#pragma once

#include <functional>
#include <vector>

#include "data/value.h"

namespace corvane {

struct TopRows {
  int column;
  bool descending;
  bool nulls_first;
  uint64_t count;    // how many rows are wanted at most
  bool is_only_key;  // no second sort key: ties keep the order of the input
  // Whether a row with a value from `least` to `greatest` may still be wanted. The reader gives it, and lets the answer
  // change only while no morsel is being read.
  std::function<bool(const Value& least, const Value& greatest)> may_want;
  // The scan gives the morsels of its run in the order in which they are best read; none if any order is as good.
  std::vector<uint32_t> best_first;
};

}  // namespace corvane
