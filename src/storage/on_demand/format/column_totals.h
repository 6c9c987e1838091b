// Count, sum and extremes of a column of a table, as aggregates without GROUP BY give them.
#pragma once

#include <limits>

#include "data/arrays.h"

namespace corvane {

// Filled by one thread, morsel by morsel in storage order. Integers, booleans, dates and timestamps count as whole
// numbers; of any other type but floats only the values are counted.
//
// The sum of floats depends on the order of the additions. A query adds up each morsel by itself unless it is short,
// and then the sums; so this keeps the numbers that are added in the end, and gives the same bits.
class ColumnTotals {
 public:
  // A morsel of no more rows is short.
  static constexpr uint64_t kFewRows = 2048;

  // The rows of the present morsel, or some of them.
  void add(const arrow::Array& values);
  void end_morsel();
  // Takes in the totals of later morsels.
  void merge(const ColumnTotals& later);

  // Those that a statistics file gives for a whole table.
  static ColumnTotals of_whole_numbers(uint64_t count, int64_t sum, int64_t least, int64_t greatest);
  static ColumnTotals of_floats(uint64_t count, double sum, double least, double greatest);

  uint64_t count() const { return count_; }
  __int128 whole_sum() const { return whole_sum_; }
  double float_sum() const;
  // With at least one value. A float is NaN only if all are.
  int64_t whole_least() const { return whole_least_; }
  int64_t whole_greatest() const { return whole_greatest_; }
  double float_least() const { return has_number() ? float_least_ : std::numeric_limits<double>::quiet_NaN(); }
  double float_greatest() const { return has_number() ? float_greatest_ : std::numeric_limits<double>::quiet_NaN(); }
  bool has_number() const { return float_least_ <= float_greatest_; }

 private:
  template <class T>
  void add_whole_numbers(const arrow::Array& values);
  void add_floats(const arrow::Array& values);

  uint64_t count_ = 0;
  __int128 whole_sum_ = 0;
  int64_t whole_least_ = std::numeric_limits<int64_t>::max();
  int64_t whole_greatest_ = std::numeric_limits<int64_t>::min();
  double float_least_ = std::numeric_limits<double>::infinity();
  double float_greatest_ = -std::numeric_limits<double>::infinity();
  std::vector<double> addends_;
  // Of the present morsel.
  size_t first_addend_ = 0;
  uint64_t morsel_rows_ = 0;
};

}  // namespace corvane
