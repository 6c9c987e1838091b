#pragma once

#include "data/keys/comparable_column.h"
#include "data/stream/query_context.h"

namespace corvane {

// The values of a column in ascending order, each at its *rank*. NULL and NaN, which meet no comparison, have none.
class RankedValues {
 public:
  static Result<RankedValues> of(const ArrayPtr& column, QueryContext& context);

  // By rank, the rows of the column. Equal values keep their order.
  RowSpan rows() const { return rows_; }
  // By row; `kNoRow` for one without a rank.
  Result<RawVector<uint32_t>> ranks(MemoryReservation& reservation) const;

  // For each bound, how many values are below it, or not above it if `with_equal`; `kNoRow` for NULL and NaN. A bound
  // has the type of the column, or one is an integer and the other a float.
  Result<Selection> count_below(const ArrayPtr& bounds, bool with_equal) const;

 private:
  RankedValues(size_t column_rows, RawVector<uint32_t> rows, ComparableColumn values, MemoryReservation reservation)
      : column_rows_(column_rows),
        rows_(std::move(rows)),
        values_(std::move(values)),
        reservation_(std::move(reservation)) {}

  size_t column_rows_;
  RawVector<uint32_t> rows_;
  ComparableColumn values_;  // by rank
  MemoryReservation reservation_;
};

}  // namespace corvane
