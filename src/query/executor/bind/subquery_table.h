// The rows of a subquery, found by their keys.
#pragma once

#include "data/keys/row_lists.h"
#include "data/stream/query_context.h"
#include "query/executor/expressions/operand.h"

namespace corvane {

// Immutable once it is filled. Keys match as by `=`.
class AnswerTable {
 public:
  AnswerTable(std::vector<TypePtr> key_types, QueryContext& context)
      : key_types_(std::move(key_types)),
        keys_(key_types_, KeyEquality::Comparison),
        budget_(context.budget),
        reservation_(budget_) {}

  // Keys that come before those of `fill`.
  Status add(std::span<const arrow::ArrayVector> keys);
  // One of these two, once. Each item of `keys` holds the key columns of some rows.
  Status fill(std::span<const arrow::ArrayVector> keys);
  // Beside each item a value for its rows. `otherwise` is one row: the value of a key that is not there.
  Status fill(std::span<const arrow::ArrayVector> keys, const arrow::ArrayVector& values, const ArrayPtr& otherwise);

  Result<Bitmap> contains(const arrow::ArrayVector& keys) const;
  // Fails at a key that has several rows.
  Result<ArrayPtr> values_of(const arrow::ArrayVector& keys) const;

 private:
  Result<Selection> find(const arrow::ArrayVector& keys) const;

  std::vector<TypePtr> key_types_;
  RowKeys keys_;
  std::optional<RowLists> lists_;      // in their place, where all keys came at once and have no values
  ArrayPtr values_;                    // by the number of the key, and `otherwise` last
  std::optional<Bitmap> is_repeated_;  // likewise; nothing when no key is
  QueryMemoryBudget& budget_;
  MemoryReservation reservation_;
};

Failure more_than_one_row();

}  // namespace corvane
