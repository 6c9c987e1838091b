// What a source and a reader that keeps only the first rows by one column tell each other, so that a scan can pass over
// row groups that hold none of them and read other columns of few rows, and a grouping need not make them out of all
// its groups.
#pragma once

#include <functional>
#include <vector>

#include "storage/on_demand/mmap_scan/scan_predicate.h"

namespace corvane {

// Of how many segments of a table, from the first on, it is known that a column stores no NULL, and no NaN.
struct SoundSegments {
  size_t without_null = 0;
  size_t without_nan = 0;
};

struct TopRows {
  int column;
  bool descending;
  bool nulls_first;
  uint64_t count;    // how many rows are wanted at most
  bool is_only_key;  // no second sort key: ties keep the order of the input
  SoundSegments sound_segments;

  // The reader gives these two, and lets their answers change only while no morsel is being read.
  // Whether a row of the morsel may still be wanted that has this value.
  std::function<bool(const Value& value, size_t morsel)> may_want;
  // Which rows of the morsel may still be wanted, given their values; nothing for nearly all. Without its number, they
  // may be of any of those that are being read.
  std::function<Result<std::optional<Bitmap>>(const ArrayPtr& values, std::optional<size_t> morsel)> find_wanted;

  // The scan gives the morsels of its run in the order in which they are best read; none if any order is as good.
  std::vector<uint32_t> best_first;
};

// As a condition of a scan, which then reads other columns only where it holds. `values_of` gives the values of some
// rows, given `columns` of them.
inline ScanPredicate wanted_rows(std::shared_ptr<const TopRows> top, std::vector<int> columns,
                                 std::function<Result<ArrayPtr>(const BatchPtr&)> values_of) {
  return ScanPredicate::function(std::move(columns), [=](const BatchPtr& batch) -> Result<Bitmap> {
    const std::optional<Bitmap> wanted =
        top->find_wanted ? TRY(top->find_wanted(TRY(values_of(batch)), std::nullopt)) : std::nullopt;
    return wanted ? *wanted : Bitmap(batch->num_rows(), true);
  });
}

}  // namespace corvane
