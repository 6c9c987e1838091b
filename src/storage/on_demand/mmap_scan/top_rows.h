// What a source and a reader that keeps only the first rows by one column tell each other, so that a scan can pass over
// row groups that hold none of them and read other columns of few rows, and a grouping need not make them out of all
// its groups.
#pragma once

#include <functional>
#include <vector>

#include "data/bitmap.h"
#include "data/value.h"

namespace corvane {

struct TopRows {
  int column;
  bool descending;
  bool nulls_first;
  uint64_t count;    // how many rows are wanted at most
  bool is_only_key;  // no second sort key: ties keep the order of the input
  // So many segments of the table, from the first on, are known to store neither NULL nor NaN in the column.
  size_t complete_segments = 0;

  // The reader gives these two, and lets their answers change only while no morsel is being read.
  // Whether a row of the morsel may still be wanted that has this value.
  std::function<bool(const Value& value, size_t morsel)> may_want;
  // Which rows of the morsel may still be wanted, given their values; nothing for nearly all.
  std::function<Result<std::optional<Bitmap>>(const ArrayPtr& values, size_t morsel)> find_wanted;

  // The scan gives the morsels of its run in the order in which they are best read; none if any order is as good.
  std::vector<uint32_t> best_first;
};

}  // namespace corvane
