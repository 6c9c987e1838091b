#include "query/executor/windows/totals.h"

#include <numeric>

#include "base/parallel.h"
#include "query/executor/aggregation/accumulator.h"
#include "query/executor/operators/materialized_rows.h"

namespace corvane {
namespace {

// Each lane adds up consecutive batches in states of its own, so further ones would cost more merging than they save.
constexpr size_t kLanes = 8;
// The states of more partitions would leave a core's cache, and merging them would cost more than a second thread
// saves.
constexpr size_t kMostSharedPartitions = crossover(1 << 16);

}  // namespace

std::optional<AggregateCall> as_total(const WindowCall& call) {
  if (call.frame_end != FrameEnd::Partition) return {};
  const auto of = [&](AggregateKind kind) {
    AggregateCall total{.kind = kind, .type = call.type};
    if (call.value) total.arguments.push_back(*call.value);
    return total;
  };
  switch (call.kind) {
    case WindowKind::Count:
      return of(AggregateKind::Count);
    case WindowKind::Sum:
      return of(AggregateKind::Sum);
    case WindowKind::Avg:
      return of(AggregateKind::Avg);
    case WindowKind::Min:
      return of(AggregateKind::Min);
    case WindowKind::Max:
      return of(AggregateKind::Max);
    default:
      return {};
  }
}

Result<arrow::ArrayVector> compute_totals(const std::vector<AggregateCall>& calls, const Batches& batches,
                                          RowSpan partitions, QueryContext& context) {
  std::vector<const AggregateCall*> pointers;
  for (const AggregateCall& call : calls) {
    std::ranges::for_each(call.arguments, &Expression::prepare);
    pointers.push_back(&call);
  }
  const std::vector<SharedCalls> states = share_states(pointers);
  std::vector<size_t> first_rows = {0};
  for (const BatchPtr& batch : batches) first_rows.push_back(first_rows.back() + batch->num_rows());
  RawVector<uint32_t> numbers(partitions.empty() ? 1 : std::ranges::max(partitions) + 1);
  std::iota(numbers.begin(), numbers.end(), 0);
  const size_t lanes = numbers.size() > kMostSharedPartitions ? 1 : std::min(kLanes, batches.size());

  arrow::ArrayVector results(calls.size());
  TRY(parallel_for(states.size(), [&](size_t state) -> Status {
    const SharedCalls& shared = states[state];
    std::vector<std::unique_ptr<Accumulator>> accumulators(lanes);
    TRY(parallel_for(lanes, [&](size_t lane) -> Status {
      accumulators[lane] = make_accumulator(shared, context.budget);
      TRY(accumulators[lane]->resize(numbers.size()));
      const size_t begin = batches.size() * lane / lanes, end = batches.size() * (lane + 1) / lanes;
      for (size_t i = begin; i < end; ++i) {
        TRY(context.check_cancelled());
        const arrow::ArrayVector columns =
            TRY(accumulator_columns(shared, TRY(evaluate_all(shared[0]->arguments, batches[i]))));
        const size_t rows = batches[i]->num_rows();
        TRY(accumulators[lane]->update({columns, 0, rows, partitions.empty() ? nullptr : &partitions[first_rows[i]]}));
      }
      return accumulators[lane]->complete();
    }));
    for (size_t lane = 1; lane < lanes; ++lane) {
      const std::unique_ptr<Accumulator> later = std::move(accumulators[lane]);
      TRY(accumulators[0]->merge(*later, numbers, nullptr));
    }
    TRY(accumulators[0]->complete());
    for (size_t call = 0; call < shared.size(); ++call) {
      results[shared[call] - calls.data()] = TRY(accumulators[0]->finish(call, 0, numbers.size()));
    }
    return {};
  }));
  return results;
}

}  // namespace corvane
