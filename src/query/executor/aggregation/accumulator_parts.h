// What the accumulators are built from.
#pragma once

#include "data/bitmap.h"
#include "data/keys/comparable_column.h"
#include "data/keys/row_keys.h"
#include "query/executor/aggregation/accumulator.h"

namespace corvane {

// Calls `visit(group, row)` for the rows of `input` in which the first column is not NULL.
void for_each_value(const AccumulatorInput& input, auto visit) {
  const arrow::Array* column = input.columns.empty() ? nullptr : input.columns[0].get();
  const uint8_t* validity = column && column->null_count() > 0 ? column->null_bitmap_data() : nullptr;
  const size_t first = input.first, count = input.count;
  const uint32_t* groups = input.groups;
  if (!validity) {
    for (size_t i = 0; i < count; ++i) visit(groups ? groups[i] : 0, first + i);
    return;
  }
  // By the set bits of a word: a test of each would be mispredicted wherever NULLs are common.
  Bitmap valid = Bitmap::copy_of(validity, column->offset() + first, count);
  for (size_t base = 0; base < count; base += 64) {
    for (uint64_t word = valid.words()[base / 64]; word; word &= word - 1) {
      const size_t i = base + std::countr_zero(word);
      visit(groups ? groups[i] : 0, first + i);
    }
  }
}

// An accumulator with one `State` for each group.
template <class State>
class StateAccumulator : public Accumulator {
 public:
  explicit StateAccumulator(QueryMemoryBudget& budget) : reservation_(budget) {}

  Status resize(size_t groups) override {
    TRY(reservation_.grow((groups - states_.size()) * sizeof(State)));
    grow_with_keys(states_, groups);
    return {};
  }

  // By group.
  std::span<State> states() { return states_; }

 protected:
  // Calls `merge(ours, theirs)` for each of `groups`.
  void merge_states(Accumulator& later, RowSpan groups, const uint32_t* chosen, auto merge) {
    Vector<State>& theirs = static_cast<StateAccumulator&>(later).states_;
    for (size_t i = 0; i < groups.size(); ++i) merge(states_[groups[i]], std::move(theirs[chosen ? chosen[i] : i]));
  }

  Vector<State> states_{arrow::stl::allocator<State>(arrow::system_memory_pool())};  // see `busy_allocator`
  MemoryReservation reservation_;  // for the states, and what they hold beyond themselves
};

std::unique_ptr<Accumulator> make_distinct_counter(QueryMemoryBudget& budget);
std::unique_ptr<Accumulator> make_percentiles(SharedCalls calls, QueryMemoryBudget& budget);
// MIN or MAX of text, binaries or vectors.
std::unique_ptr<Accumulator> make_text_extreme(bool maximum, TypePtr type, QueryMemoryBudget& budget);
// The texts of the first column, with those of the second between them; without a second, with NUL bytes.
std::unique_ptr<Accumulator> make_text_joiner(QueryMemoryBudget& budget);
// `result_of(group)` for some groups, as a column of Int64 or Float64. Each gives an optional number, or an error.
Result<ArrayPtr> number_column(size_t begin, size_t end, auto result_of) {
  using Number = typename decltype(result_of(begin))::value_type::value_type;
  Vector<Number> values(end - begin);
  std::optional<Bitmap> valid;
  for (size_t i = 0; i < values.size(); ++i) {
    const auto result = result_of(begin + i);
    if (!result) return Failure(result.error());
    values[i] = result->value_or(0);
    if (*result) continue;
    if (!valid) valid.emplace(values.size(), true);
    valid->clear(i);
  }
  return make_array(arrow::CTypeTraits<Number>::type_singleton(), std::move(values),
                    valid ? std::move(*valid).into_buffer() : nullptr);
}

// The inverse of `comparable`, for the types that it makes integers of.
Result<ArrayPtr> restored(const ArrayPtr& values, const TypePtr& type);

}  // namespace corvane
