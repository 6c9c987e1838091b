// What the accumulators are built from.
#pragma once

#include "data/bitmap.h"
#include "data/comparable_column.h"
#include "data/row_keys.h"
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
  void resize(size_t groups) override { grow_with_keys(states_, groups); }
  uint64_t byte_size() const override { return states_.size() * sizeof(State) + heap_bytes_; }

 protected:
  // Calls `merge(ours, theirs)` for each group of `later`.
  void merge_states(Accumulator& later, RowSpan groups, auto merge) {
    auto& other = static_cast<StateAccumulator&>(later);
    for (size_t i = 0; i < groups.size(); ++i) merge(states_[groups[i]], other.states_[i]);
  }

  Vector<State> states_;
  std::atomic<int64_t> heap_bytes_ = 0;  // what the states hold beyond themselves
};

// MIN or MAX of text, binaries, vectors or lists.
std::unique_ptr<Accumulator> make_text_extreme(bool maximum, TypePtr type);
// The texts of the first column, with those of the second between them; without a second, with NUL bytes.
std::unique_ptr<Accumulator> make_text_joiner();
// Booleans and numbers as they are collected. Every other type but text is NULL.
Result<ArrayPtr> as_collected_text(const ArrayPtr& values);

}  // namespace corvane
