#include "query/executor/windows/window.h"

#include "base/parallel.h"
#include "data/bitmap.h"
#include "data/keys/row_keys.h"
#include "data/stream/read_morsels.h"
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
  Result<size_t> read(BatchSource& input, const Window& window) {
    if (window.most_rows) {
      TRY(read_first_rows(input, window));
    } else {
      batches_ = TRY(collect(input, context_, {}, &reservation_));
    }
    TRY(number_rows());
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
    if (totals.size() < window.calls.size()) sorted.emplace(TRY(sort(window, partitions, window.calls)));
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
  // Whenever the rows take half of the memory that is left, those that `most_rows` leaves out make room for others.
  Status read_first_rows(BatchSource& input, const Window& window) {
    // What the rows take, and finding their ranks will. It is only counted: until then the source may need that room.
    constexpr uint64_t kBytesToRank = 48;
    QueryMemoryBudget room(context_.budget.limit());
    MemoryReservation expected(room);
    const auto count_in = [&](uint64_t rows, uint64_t bytes) {
      std::ignore = expected.grow(bytes + rows * kBytesToRank);
    };
    count_in(0, context_.budget.charged());
    uint64_t most = room.half_full();
    return for_each_wave(input, context_, SIZE_MAX, SIZE_MAX, [&](size_t first, size_t& count) -> Result<Flow> {
      std::vector<Batches> morsels(count);
      count = TRY(read_what_fits(count, room, [&](size_t i) {
        return input.read(first + i, [&](const BatchPtr& batch) -> Status {
          TRY(context_.check_cancelled());
          if (batch->num_rows() == 0) return {};
          TRY(reservation_.grow(kept_size(*batch)));
          count_in(batch->num_rows(), kept_size(*batch));
          morsels[i].push_back(batch);
          return {};
        });
      }));
      for (Batches& morsel : morsels) std::ranges::move(morsel, std::back_inserter(batches_));
      if (room.charged() <= most) return Flow::Continue;
      // Where there is no room to find the first rows, there may still be enough for all.
      const Status found = keep_first_rows(window, static_cast<double>(room.charged()) / room.limit());
      if (!found && found.error().kind != ErrorKind::OutOfMemory) return Failure(found.error());
      expected.shrink(room.charged());
      count_in(count_rows(batches_), context_.budget.charged());
      most = std::max(most, room.half_full());
      return Flow::Continue;
    });
  }

  // Does nothing unless it frees at least as large a share of the room as is left: the query may need no more.
  Status keep_first_rows(const Window& window, double taken_share) {
    TRY(number_rows());
    constexpr int64_t kSampleRows = 1 << 16;
    const std::vector<Expression>& keys = window.partition_by;
    double wanted = *window.most_rows;
    if (!keys.empty()) {
      wanted = TRY(estimate_first_rows(keys, TRY(evaluate_all(keys, batches_)), kSampleRows, *window.most_rows));
    }
    if (wanted > taken_share * rows_) return {};
    MemoryReservation of_ranks(context_.budget);
    const RawVector<uint32_t> partitions = TRY(number_partitions(keys, of_ranks));
    const WindowCall rank{.kind = window.ranked_by, .frame_end = FrameEnd::Row, .type = arrow::int64()};
    TRY(of_ranks.grow(rows_ * sizeof(int64_t)));
    const WindowColumn ranks = TRY(compute_window(rank, TRY(sort(window, partitions, {&rank, 1})), nullptr));
    TRY(parallel_for(batches_.size(), [&](size_t i) -> Status {
      const ArrayPtr of_batch = TRY(ranks.slice(first_rows_[i], batches_[i]->num_rows()));
      const std::span<const int64_t> places = values_of<int64_t>(*of_batch);
      const auto is_first = [&](size_t row) { return static_cast<uint64_t>(places[row]) <= *window.most_rows; };
      batches_[i] = TRY(take(batches_[i], Bitmap::from(places.size(), is_first).rows()));
      return {};
    }));
    std::erase_if(batches_, [](const BatchPtr& batch) { return batch->num_rows() == 0; });
    uint64_t bytes = 0;
    for (const BatchPtr& batch : batches_) bytes += kept_size(*batch);
    return reservation_.resize(bytes);
  }

  Status number_rows() {
    first_rows_.clear();
    rows_ = 0;
    for (const BatchPtr& batch : batches_) first_rows_.push_back(std::exchange(rows_, rows_ + batch->num_rows()));
    return check_holdable(rows_);
  }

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

  Result<SortedRows> sort(const Window& window, RowSpan partitions, std::span<const WindowCall> calls) const {
    MemoryReservation of_keys(context_.budget);
    SortRequest request{
        .rows = rows_, .partitions = partitions, .find_ties = std::ranges::any_of(calls, looks_at_peers)};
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
  // A random key is another one each time that it is computed.
  if (std::ranges::any_of(window.order_by, &Expression::is_random, &SortKey::value)) window.most_rows.reset();
  if (window.most_rows) input = near_first_rows(std::move(input), window);
  return deferred(
      schema, [schema, input = std::move(input), window = std::move(window), &context]() mutable -> Result<SourcePtr> {
        const auto rows = std::make_shared<WindowedRows>(schema, context);
        const size_t morsels = TRY(rows->read(*std::exchange(input, nullptr), window));
        if (morsels == 0) return source_of(schema, {});
        TRY(rows->add(window));
        return generated(schema, morsels, [rows](size_t index) { return rows->morsel(index); });
      });
}

}  // namespace corvane
