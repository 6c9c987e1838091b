// Groups of rows that come in the order of one key, as the rows of a table that only grows mostly do. Each batch makes
// its groups by itself, and only the first of them may go on with the last one before it:
//
//   batch 0   1 1 2 3 3 3 5   →  groups 1 2 3 5
//   batch 1   5 5 7 7 8 9     →  groups       5 7 8 9
#pragma once

#include "query/executor/aggregation/cut_rows.h"

namespace corvane {

class SortedGroups {
 public:
  // Of the groups so far. Nothing unless one of the keys is a larger integer in each group than in the one before.
  static std::optional<SortedGroups> follow(const arrow::ArrayVector& heads, size_t keys);

  // Whether these can be the groups of a batch. Any number of threads may ask.
  bool is_sorted(const arrow::ArrayVector& heads) const { return ascends(*heads[key_]); }

  // Takes in consecutive batches. Returns false, and takes nothing, unless they are groups that follow those before.
  Result<bool> add(std::span<CutRows> batches);
  // All that was added.
  std::vector<CutRows> release() { return std::move(batches_); }

  // To be called once, after the last rows. Then groups are read from any threads.
  Status finish();
  size_t size() const { return ends_.empty() ? 0 : ends_.back(); }
  Result<arrow::ArrayVector> heads(size_t begin, size_t end) const;
  Result<ArrayPtr> results(size_t state, size_t call, size_t begin, size_t end) const;

 private:
  SortedGroups(size_t key, size_t keys) : key_(key), keys_(keys) {}
  Result<ArrayPtr> gather(size_t begin, size_t end, auto values_of) const;

  size_t key_, keys_;
  std::vector<CutRows> batches_;
  std::vector<size_t> ends_;  // how many groups there are up to the end of each batch
};

}  // namespace corvane
