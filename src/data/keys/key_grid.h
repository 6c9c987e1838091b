// The numbers of keys in a grid that has an axis for each column: for keys of several columns with few values each, as
// some thousand pairs of a country and a year. A row then costs one look into an array that fits the cache.
//
//            NULL  1998  1999
//   NULL       -     -     -
//   France     -     0     2
//   Spain      1     -     3
//
// It only repeats what `RowKeys` has found, so it may forget everything and be laid out anew when further values come.
#pragma once

#include "data/keys/comparable_column.h"
#include "data/keys/row_keys.h"

namespace corvane {

class KeyGrid {
 public:
  uint64_t byte_size() const { return numbers_.size() * sizeof(uint32_t); }

  // Makes room for the values of these columns, unless they are too many.
  Status extend(std::span<const ComparableColumn> columns);

  // Any number of threads may call these. Nothing for columns that have no place in the grid.
  Result<std::optional<Selection>> places(std::span<const ComparableColumn> columns) const;
  // The number in each place, or `kNoKey`.
  void recall(RowSpan places, std::span<uint32_t> numbers) const;
  // The numbers of some rows.
  void remember(RowSpan places, RowSpan rows, RowSpan numbers) const;

 private:
  struct Axis {
    std::optional<RowKeys> texts;                     // of a text column, numbered
    int64_t lowest = INT64_MAX, highest = INT64_MIN;  // of a column of integers
    int64_t first = 0;                                // the value behind NULL
    uint64_t length = 0;                              // how many values have a place
    uint32_t stride = 0;

    // How far behind the first value; less than `length` for those that have a place.
    uint64_t distance_of(int64_t value) const { return static_cast<uint64_t>(value) - static_cast<uint64_t>(first); }
  };

  void lay_out();

  std::vector<Axis> axes_;
  bool has_too_many_ = false;
  mutable Vector<uint32_t> numbers_;  // the last is for all keys that have no place
};

}  // namespace corvane
