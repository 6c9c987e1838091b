// The side of a join that stays in memory.
#pragma once

#include "data/keys/row_keys.h"
#include "query/executor/joins/join.h"
#include "query/executor/operators/materialized_rows.h"

namespace corvane {

// Its rows, and for each key the list of those that have it. Without keys there is one list, number 0, of all rows.
class BuildSide {
 public:
  // Keeps only `columns` of the batches, at their positions. `reservation` has been charged for the batches.
  static Result<std::unique_ptr<BuildSide>> build(const SchemaPtr& schema, Batches batches,
                                                  std::span<const Expression> keys, std::span<const int> columns,
                                                  MemoryReservation reservation, QueryMemoryBudget& budget,
                                                  bool make_filters);

  size_t size() const { return size_; }
  size_t longest_list() const { return longest_list_; }
  // One for each key; none unless `build` was told to make them.
  const KeyFilters& filters() const { return filters_; }

  // For each of `rows` rows of the other side, given its keys, the number of its list or `kNoKey`.
  Result<Selection> find(const arrow::ArrayVector& keys, size_t rows) const;

  // Whether list `i` is row `i` alone.
  bool lists_are_rows() const { return list_begins_.empty(); }
  // Positions for `row_at`.
  std::pair<uint32_t, uint32_t> list(uint32_t number) const {
    if (number == kNoKey) return {0, 0};
    return lists_are_rows() ? std::pair(number, number + 1) : std::pair(list_begins_[number], list_begins_[number + 1]);
  }
  uint32_t row_at(uint32_t position) const { return listed_rows_.empty() ? position : listed_rows_[position]; }

  const MaterializedColumn& column(int index) const { return columns_[index]; }
  // On average, of what gathering a row of all columns copies.
  size_t row_bytes() const { return row_bytes_; }

 private:
  explicit BuildSide(MemoryReservation reservation) : reservation_(std::move(reservation)) {}

  Status list_by_key(const Batches& batches, std::span<const Expression> keys, QueryMemoryBudget& budget,
                     bool make_filters);
  Status list_rows(const std::vector<KeyBatch>& batches, QueryMemoryBudget& budget);

  MemoryReservation reservation_;
  size_t size_ = 0;
  size_t longest_list_ = 0;
  size_t row_bytes_ = 0;
  std::vector<MaterializedColumn> columns_;
  KeyFilters filters_;
  std::optional<RowKeys> keys_;
  Vector<uint32_t> list_begins_;
  RawVector<uint32_t> listed_rows_;
};

}  // namespace corvane
