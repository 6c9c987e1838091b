#include "query/executor/windows/window.h"

#include "base/parallel.h"
#include "data/keys/row_keys.h"
#include "query/executor/operators/materialized_rows.h"
#include "query/executor/windows/first_rows.h"
#include "query/executor/windows/kernels.h"
#include "query/executor/windows/totals.h"

namespace corvane {
namespace {

// The input in memory, and the results of the calls.
class WindowedRows {
 public:
  WindowedRows(SchemaPtr schema, QueryContext& context)
      : schema_(std::move(schema)), context_(context), reservation_(context.budget) {}

  // Says how many morsels there are.
  Result<size_t> read(BatchSource& input) {
    batches_ = TRY(collect(input, context_, {}, &reservation_));
    for (const BatchPtr& batch : batches_) first_rows_.push_back(std::exchange(rows_, rows_ + batch->num_rows()));
    TRY(check_holdable(rows_));
    return batches_.size();
  }

  Status add(const Window& window) {
    MemoryReservation of_partitions(context_.budget);
    const RawVector<uint32_t> partitions = TRY(number_partitions(window.partition_by, of_partitions));
    std::vector<AggregateCall> totals;
    for (const WindowCall& call : window.calls) {
      if (std::optional<AggregateCall> total = as_total(call)) totals.push_back(std::move(*total));
    }
    std::optional<SortedRows> sorted;
    if (totals.size() < window.calls.size()) sorted.emplace(TRY(sort(window, partitions)));
    const arrow::ArrayVector by_partition = TRY(compute_totals(totals, batches_, partitions, context_));
    for (const ArrayPtr& column : by_partition) TRY(reservation_.grow(byte_size(*column->data())));

    size_t next_total = 0;
    for (const WindowCall& call : window.calls) {
      TRY(context_.check_cancelled());
      if (as_total(call)) {
        TRY(reservation_.grow(rows_ * sizeof(uint32_t)));
        results_.push_back({MaterializedColumn(by_partition[next_total++]), partitions});
        if (partitions.empty()) results_.back().sources.assign(rows_, 0);
        continue;
      }
      std::vector<Expression> values;
      if (call.value) values.push_back(*call.value);
      if (call.fallback) values.push_back(*call.fallback);
      MemoryReservation of_values(context_.budget);
      const ArrayPtr column = values.empty() ? nullptr : TRY(hold_values(values, batches_, of_values));
      TRY(reservation_.grow(rows_ * sizeof(int64_t)));
      results_.push_back(TRY(compute_window(call, *sorted, column)));
      if (!results_.back().sources.empty()) TRY(reservation_.grow(byte_size(*column->data())));
    }
    return {};
  }

  Result<BatchPtr> morsel(size_t index) {
    const BatchPtr batch = std::move(batches_[index]);
    arrow::ArrayVector columns = batch->columns();
    for (const WindowColumn& result : results_)
      columns.push_back(TRY(result.slice(first_rows_[index], batch->num_rows())));
    return make_batch(schema_, batch->num_rows(), std::move(columns));
  }

 private:
  Result<RawVector<uint32_t>> number_partitions(std::span<const Expression> keys,
                                                MemoryReservation& reservation) const {
    if (keys.empty()) return RawVector<uint32_t>();
    TRY(reservation.grow(rows_ * sizeof(uint32_t)));
    RowKeys partitions(types_of(keys));
    partitions.charge_to(context_.budget);
    const std::vector<KeyBatch> keyed = TRY(partitions.insert_all(TRY(evaluate_all(keys, batches_))));
    RawVector<uint32_t> numbers(rows_);
    TRY(parallel_for(keyed.size(), [&](size_t i) {
      std::ranges::copy(keyed[i].numbers, &numbers[first_rows_[i]]);
      return Status();
    }));
    return numbers;
  }

  Result<SortedRows> sort(const Window& window, RowSpan partitions) const {
    MemoryReservation of_keys(context_.budget);
    SortRequest request{
        .rows = rows_, .partitions = partitions, .find_ties = std::ranges::any_of(window.calls, looks_at_peers)};
    for (const SortKey& key : window.order_by) {
      const ArrayPtr values = TRY(hold_values({&key.value, 1}, batches_, of_keys));
      request.keys.push_back(TRY(SortColumn::of(values, key.descending, key.nulls_first)));
    }
    return sort_rows(std::move(request), context_);
  }

  const SchemaPtr schema_;
  QueryContext& context_;
  MemoryReservation reservation_;
  Batches batches_;
  std::vector<size_t> first_rows_;
  size_t rows_ = 0;
  std::vector<WindowColumn> results_;
};

}  // namespace

SourcePtr append_window(SourcePtr input, Window window, QueryContext& context) {
  std::vector<TypePtr> types;
  for (const WindowCall& call : window.calls) types.push_back(call.type);
  const SchemaPtr schema = with_columns(*input->schema(), types);
  if (window.most_rows) input = near_first_rows(std::move(input), window);
  return deferred(
      schema, [schema, input = std::move(input), window = std::move(window), &context]() mutable -> Result<SourcePtr> {
        const auto rows = std::make_shared<WindowedRows>(schema, context);
        const size_t morsels = TRY(rows->read(*std::exchange(input, nullptr)));
        if (morsels == 0) return source_of(schema, {});
        TRY(rows->add(window));
        return generated(schema, morsels, [rows](size_t index) { return rows->morsel(index); });
      });
}

}  // namespace corvane
