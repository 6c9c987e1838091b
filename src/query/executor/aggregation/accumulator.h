// The state of aggregate calls for all groups.
#pragma once

#include "query/executor/aggregation/aggregate_call.h"

namespace corvane {

// Calls with the same arguments that share one state, such as SUM(x), AVG(x) and MAX(x).
using SharedCalls = std::vector<const AggregateCall*>;

// Rows for an accumulator: those of `columns` from `first` on.
struct AccumulatorInput {
  std::span<const ArrayPtr> columns;  // as `accumulator_columns` gave them
  size_t first;
  size_t count;
  const uint32_t* groups;  // one for each of these rows; null when all belong to group 0
};

// Values are added in row order, and memory is charged before it is taken. Threads may work on different groups at the
// same time. The order of calls: `resize` and `update` for each batch, `complete` after the last, then `finish`. To
// bring in the groups of another accumulator, call its `prepare_to_merge`, then `merge` here for all of its groups.
class Accumulator {
 public:
  virtual ~Accumulator() = default;

  virtual Status resize(size_t groups) = 0;
  virtual Status update(const AccumulatorInput& input) = 0;
  virtual Status update_all(std::span<const AccumulatorInput> inputs) {
    for (const AccumulatorInput& input : inputs) TRY(update(input));
    return {};
  }
  // Whether `update_all` does so for many rows. Then nothing is gained by partial accumulators.
  virtual bool uses_all_cores() const { return false; }
  // To be called after the last rows, before `finish`.
  virtual Status complete() { return {}; }
  // To be called before another accumulator takes in groups from this one.
  virtual Status prepare_to_merge() { return complete(); }
  // How many values another accumulator will have to take in then, beyond one state for each group.
  virtual size_t values_to_merge() const { return 0; }
  // Takes in groups from an accumulator of the same calls over later rows: `groups[i]` gets its group `i`, or
  // `chosen[i]` where they are listed. Then threads may take in different groups of `later`. What a group holds beyond
  // its state comes with its charge. `later` is of no further use then.
  virtual Status merge(Accumulator& later, RowSpan groups, const uint32_t* chosen) = 0;
  // Whether the result depends on the order of the rows, beyond the rounding of floats.
  virtual bool keeps_order() const { return false; }
  // The results of some groups for one of the calls, once.
  virtual Result<ArrayPtr> finish(size_t call, size_t begin, size_t end) = 0;
};

// Brings together the calls that have the same arguments and can share a state.
std::vector<SharedCalls> share_states(std::span<const AggregateCall* const> calls);

// Whether a state is a few numbers, so that one for some rows takes no more than these rows.
bool has_small_state(const SharedCalls& calls);

// The values of the calls' arguments over a batch, in the form that their accumulator reads.
Result<arrow::ArrayVector> accumulator_columns(const SharedCalls& calls, arrow::ArrayVector arguments);

// COLLECT_SET must see each value once, and COUNT_DISTINCT takes numbers only. `First` has none. The calls must outlive
// it.
std::unique_ptr<Accumulator> make_accumulator(SharedCalls calls, QueryMemoryBudget& budget);

// Adds rows to sums of floats, up to four columns side by side in one register, and to the counts beside them, where
// there are few groups and no NULL. Returns for which of the accumulators it did.
std::vector<bool> update_float_sums(std::span<const std::unique_ptr<Accumulator>> accumulators,
                                    std::span<const arrow::ArrayVector> arguments, RowSpan groups);

// COUNT, SUM, AVG, MIN and MAX can be taken over parts of a group first. The results of `partial_call` over the parts
// are the argument of `merging_call`, which gives what `call` gives over all their rows, however often each part comes.
std::optional<AggregateCall> partial_call(AggregateCall call);
AggregateCall merging_call(const AggregateCall& call, Expression partial_results);
// The partial results for COUNT, SUM or AVG where each row stands for as many as the product of `repeats`, in which NULL
// is 1. `value` is the argument of `call`, a number or a Boolean that stands for 1 or 0 if it is summed up, or what
// `partial_call` gave for it; COUNT(*) has none.
Expression repeated_results(const AggregateCall& call, const std::optional<Expression>& value,
                            const std::vector<Expression>& repeats);

}  // namespace corvane
