#include "query/executor/joins/ranked_values.h"

#include <arrow/util/byte_size.h>

#include "query/executor/operators/materialized_rows.h"
#include "query/executor/operators/sort_rows.h"

namespace corvane {
namespace {

bool is_incomparable(const ComparableColumn& column, size_t row) {
  return column.is_null(row) || (column.kind() == ComparableColumn::Kind::Float && std::isnan(column.floats()[row]));
}

// `value_at` and `bound_at` are functions from a position.
template <class Value, class Bound>
Selection count_below_each(size_t values, Value value_at, size_t bounds, Bound bound_at, bool with_equal) {
  Selection counts(bounds);
  for (size_t i = 0; i < bounds; ++i) {
    const auto bound = bound_at(i);
    uint32_t count = 0;
    for (size_t left = values; left > 0;) {
      const size_t half = left / 2;
      const auto value = value_at(count + half);
      const bool is_below = with_equal ? !(bound < value) : value < bound;
      count += is_below ? half + 1 : 0;
      left = is_below ? left - half - 1 : half;
    }
    counts[i] = count;
  }
  return counts;
}

}  // namespace

Result<RankedValues> RankedValues::of(const ArrayPtr& column, QueryContext& context) {
  const auto rows = static_cast<size_t>(column->length());
  SortRequest request{.rows = rows};
  request.keys.push_back(TRY(SortColumn::of(column, false, false)));
  const SortedRows sorted = TRY(sort_rows(std::move(request), context));
  const ComparableColumn unsorted(TRY(comparable(column)));
  size_t ranked = rows;
  while (ranked > 0 && is_incomparable(unsorted, sorted.entries[ranked - 1].row)) --ranked;
  RawVector<uint32_t> order(ranked);
  for (size_t rank = 0; rank < ranked; ++rank) order[rank] = sorted.entries[rank].row;

  const ArrayPtr values = TRY(plain(TRY(take(unsorted.array(), order))));
  MemoryReservation reservation(context.budget);
  TRY(reservation.grow(arrow::util::TotalBufferSize(*values) + ranked * sizeof(uint32_t)));
  return RankedValues(rows, std::move(order), ComparableColumn(values), std::move(reservation));
}

Result<RawVector<uint32_t>> RankedValues::ranks(MemoryReservation& reservation) const {
  TRY(reservation.grow(column_rows_ * sizeof(uint32_t)));
  RawVector<uint32_t> ranks(column_rows_);
  if (rows_.size() < column_rows_) std::ranges::fill(ranks, kNoRow);
  for (size_t rank = 0; rank < rows_.size(); ++rank) ranks[rows_[rank]] = static_cast<uint32_t>(rank);
  return ranks;
}

Result<Selection> RankedValues::count_below(const ArrayPtr& bounds, bool with_equal) const {
  using Kind = ComparableColumn::Kind;
  const ComparableColumn sought(TRY(comparable(bounds)));
  const auto search = [&](auto value_at, size_t count, auto bound_at) {
    return count_below_each(rows_.size(), value_at, count, bound_at, with_equal);
  };
  Selection counts;
  if (values_.kind() == Kind::Bytes) {
    const auto value_at = [&](size_t rank) { return values_.bytes(rank); };
    const size_t entries = sought.codes() ? sought.dictionary_size() : sought.size();
    counts = search(value_at, entries, [&](size_t entry) { return sought.entry_bytes(entry); });
    if (sought.codes()) {
      Selection by_entry = std::exchange(counts, Selection(sought.size()));
      for (size_t row = 0; row < counts.size(); ++row) {
        if (!sought.is_null(row)) counts[row] = by_entry[sought.codes()[row]];
      }
    }
  } else if (values_.kind() == sought.kind()) {
    const auto search_numbers = [&](const auto* values, const auto* numbers) {
      return search([=](size_t rank) { return values[rank]; }, sought.size(), [=](size_t row) { return numbers[row]; });
    };
    counts = values_.kind() == Kind::Integer ? search_numbers(values_.integers(), sought.integers())
                                             : search_numbers(values_.floats(), sought.floats());
  } else {
    // A type that holds every number of both sides exactly.
    const auto number_in = [](const ComparableColumn& column) {
      return [&column](size_t row) {
        return column.kind() == Kind::Integer ? static_cast<long double>(column.integers()[row])
                                              : static_cast<long double>(column.floats()[row]);
      };
    };
    counts = search(number_in(values_), sought.size(), number_in(sought));
  }
  for (size_t row = 0; row < counts.size(); ++row) {
    if (is_incomparable(sought, row)) counts[row] = kNoRow;
  }
  return counts;
}

}  // namespace corvane
