// The rows of each key, as a join needs them of its build side. Most keys have one row, and then a row that finds the
// key has found its partner.
//
//   row         0   1   2   3   4     list of   5   1              the row itself
//   key         7   5   7   9   7               7   kManyRows      and where the list begins
//                                               9   3
//   long lists  3   0   2   4         how many rows, and these in ascending order
#pragma once

#include "data/keys/key_packing.h"
#include "data/keys/key_table.h"

namespace corvane {

class RowLists {
 public:
  // Keys match as by `=`; a row with a NULL or a NaN is in no list. `types` and `batches` are as for `RowKeys`.
  static Result<RowLists> of(std::vector<TypePtr> types, std::span<const arrow::ArrayVector> batches,
                             QueryMemoryBudget& budget);

  uint64_t byte_size() const { return table_.byte_size() + lists_.size() * sizeof(uint32_t); }
  // How many rows the longest list has.
  size_t longest() const { return longest_; }

  // Any number of threads may call these. For each row the list of its key, or `kNoKey`.
  Result<Selection> find(const arrow::ArrayVector& columns) const;
  // The positions of its rows.
  std::pair<uint32_t, uint32_t> positions(uint32_t list) const {
    if (list < kManyRows) return {list, list + 1};
    return {list + 1, list + 1 + lists_[list - kManyRows]};
  }
  uint32_t row_at(uint32_t position) const { return position < kManyRows ? position : lists_[position - kManyRows]; }
  uint32_t first_row(uint32_t list) const { return list < kManyRows ? list : lists_[list - kManyRows + 1]; }
  // For each of `rows` rows the first one that has its key.
  RawVector<uint32_t> first_rows(size_t rows) const;
  // And the position of the row itself.
  RawVector<uint32_t> positions_of_rows(size_t rows) const;

 private:
  RowLists(std::vector<TypePtr> types, QueryMemoryBudget& budget) : types_(std::move(types)), reservation_(budget) {}

  Status insert(std::span<const ComparableColumns> batches);
  // One for each row, in `room` unless they stand in a column.
  std::span<const uint64_t> words_of(const ComparableColumns& columns, RawVector<uint64_t>& room) const;

  std::vector<TypePtr> types_;
  std::optional<KeyPacking> packing_;  // of several integers
  std::optional<RowKeys> keys_;        // of any other key: its number is its word
  KeyTable table_;
  RawVector<uint32_t> lists_;
  size_t longest_ = 0;
  MemoryReservation reservation_;
};

}  // namespace corvane
