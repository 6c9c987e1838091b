#include "data/stream/batch_source.h"

#include "base/parallel.h"
#include "data/stream/read_morsels.h"

namespace corvane {
namespace {

class MemorySource final : public BatchSource {
 public:
  MemorySource(SchemaPtr schema, Batches batches) : BatchSource(std::move(schema)) {
    for (const BatchPtr& batch : batches) {
      for (int64_t first = 0; first < batch->num_rows(); first += kBatchRows) {
        morsels_.push_back(batch->num_rows() <= kBatchRows ? batch : batch->Slice(first, kBatchRows));
      }
    }
  }

  Result<size_t> next_run() override { return std::exchange(begun_, true) ? 0 : morsels_.size(); }
  Status read(size_t morsel, BatchSink sink) override { return sink(std::exchange(morsels_[morsel], nullptr)); }

 private:
  Batches morsels_;
  bool begun_ = false;
};

class DeferredSource final : public BatchSource {
 public:
  DeferredSource(SchemaPtr schema, std::move_only_function<Result<SourcePtr>()> open)
      : BatchSource(std::move(schema)), open_(std::move(open)) {}

  Result<size_t> next_run() override {
    if (!opened_) opened_ = TRY(open_());
    return opened_->next_run();
  }
  Status read(size_t morsel, BatchSink sink) override { return opened_->read(morsel, sink); }

 private:
  std::move_only_function<Result<SourcePtr>()> open_;
  SourcePtr opened_;
};

class TransformedSource final : public BatchSource {
 public:
  TransformedSource(SourcePtr input, SchemaPtr schema, BatchStep step)
      : BatchSource(std::move(schema)), input_(std::move(input)), step_(std::move(step)) {}

  Result<size_t> next_run() override { return input_->next_run(); }
  Status read(size_t morsel, BatchSink sink) override {
    return input_->read(morsel, [&](const BatchPtr& batch) { return step_(batch, sink); });
  }

 private:
  SourcePtr input_;
  BatchStep step_;
};

class ChainedSource final : public BatchSource {
 public:
  ChainedSource(SourcePtr first, SourcePtr second)
      : BatchSource(first->schema()), present_(std::move(first)), next_(std::move(second)) {}

  Result<size_t> next_run() override {
    const size_t morsels = TRY(present_->next_run());
    if (morsels > 0 || !next_) return morsels;
    present_ = std::move(next_);
    return present_->next_run();
  }
  Status read(size_t morsel, BatchSink sink) override { return present_->read(morsel, sink); }

 private:
  SourcePtr present_;
  SourcePtr next_;
};

struct Wave {
  Batches batches;  // in order
  Status status;    // of what comes behind them
};

using Charge = FunctionRef<Status(const arrow::RecordBatch&)>;

// No morsel is read further than `row_bound` rows: one of a product may have billions.
Wave read_wave(BatchSource& source, const QueryContext& context, size_t first, size_t count, RowBound row_bound,
               Charge charge) {
  std::vector<Batches> morsels(count);
  Wave wave;
  wave.status = read_morsels(morsels, [&](size_t morsel) -> Status {
    uint64_t rows = 0;
    bool enough = false;
    Status status = source.read(first + morsel, [&](const BatchPtr& batch) -> Status {
      TRY(context.check_cancelled());
      if (batch->num_rows() == 0) return {};
      TRY(charge(*batch));
      morsels[morsel].push_back(batch);
      rows += batch->num_rows();
      enough = row_bound && rows >= *row_bound;
      return enough ? fail(ErrorKind::Interrupted) : Status();
    });
    return enough ? Status() : status;
  });
  for (Batches& morsel : morsels) std::ranges::move(morsel, std::back_inserter(wave.batches));
  return wave;
}

// Takes up to `bytes` out of `available`, and returns how many.
uint64_t take_up_to(uint64_t bytes, std::atomic<uint64_t>& available) {
  uint64_t before = available, taken;
  do {
    taken = std::min(bytes, before);
  } while (!available.compare_exchange_weak(before, before - taken));
  return taken;
}

Result<Batches> collect_waves(BatchSource& source, const QueryContext& context, RowBound row_bound, Charge charge) {
  Batches collected;
  uint64_t wanted = row_bound.value_or(UINT64_MAX);
  if (wanted == 0) return collected;
  const auto run_wave = [&](size_t first, size_t count) -> Result<Flow> {
    Wave wave = read_wave(source, context, first, count, wanted, charge);
    for (BatchPtr& batch : wave.batches) {
      if (static_cast<uint64_t>(batch->num_rows()) > wanted) batch = batch->Slice(0, wanted);
      wanted -= batch->num_rows();
      collected.push_back(std::move(batch));
      if (wanted == 0) return Flow::Stop;
    }
    TRY(wave.status);
    return Flow::Continue;
  };
  TRY(for_each_wave(source, context, row_bound ? 1 : SIZE_MAX, row_bound ? 8 * thread_count() : SIZE_MAX, run_wave));
  return collected;
}

}  // namespace

SourcePtr source_of(SchemaPtr schema, Batches batches) {
  return std::make_unique<MemorySource>(std::move(schema), std::move(batches));
}

SourcePtr deferred(SchemaPtr schema, std::move_only_function<Result<SourcePtr>()> open) {
  return std::make_unique<DeferredSource>(std::move(schema), std::move(open));
}

SourcePtr or_else(SourcePtr attempt, const QueryContext& context, std::move_only_function<Result<SourcePtr>()> open) {
  const SchemaPtr schema = attempt->schema();
  return deferred(schema, [attempt = std::move(attempt), &context, open = std::move(open)]() mutable {
    Result<Batches> rows = collect(*attempt, context);
    return rows ? Result<SourcePtr>(source_of(attempt->schema(), *std::move(rows))) : open();
  });
}

SourcePtr transform(SourcePtr input, SchemaPtr schema, BatchStep step) {
  return std::make_unique<TransformedSource>(std::move(input), std::move(schema), std::move(step));
}

SourcePtr chain(SourcePtr first, SourcePtr second) {
  return std::make_unique<ChainedSource>(std::move(first), std::move(second));
}

Status for_each_wave(BatchSource& source, const QueryContext& context, size_t first_wave, size_t largest_wave,
                     FunctionRef<Result<Flow>(size_t, size_t&)> run_wave) {
  size_t wave = first_wave;
  while (const size_t morsels = TRY(source.next_run())) {
    for (size_t first = 0; first < morsels;) {
      TRY(context.check_cancelled());
      size_t count = std::min(wave, morsels - first);
      if (TRY(run_wave(first, count)) == Flow::Stop) return {};
      first += count;
      wave = wave > largest_wave / 4 ? largest_wave : 4 * wave;
    }
  }
  return {};
}

Status for_each_batch(BatchSource& source, const QueryContext& context,
                      FunctionRef<Result<Flow>(const BatchPtr&)> consume) {
  return for_each_wave(source, context, 1, 4 * thread_count(), [&](size_t first, size_t count) -> Result<Flow> {
    KeptRows kept(context, kWaveBytes);
    const Wave wave =
        read_wave(source, context, first, count, {}, [&](const arrow::RecordBatch& batch) { return kept.add(batch); });
    for (const BatchPtr& batch : wave.batches) {
      if (TRY(consume(batch)) == Flow::Stop) return Flow::Stop;
    }
    TRY(wave.status);
    return Flow::Continue;
  });
}

Result<Batches> collect(BatchSource& source, const QueryContext& context, RowBound row_bound,
                        MemoryReservation* reservation) {
  return collect_waves(source, context, row_bound, [&](const arrow::RecordBatch& batch) {
    return reservation ? reservation->grow(kept_size(batch)) : Status();
  });
}

Result<Batches> collect(BatchSource& source, const QueryContext& context, KeptRows& kept) {
  return collect_waves(source, context, {}, [&](const arrow::RecordBatch& batch) { return kept.add(batch); });
}

Status KeptRows::add(const arrow::RecordBatch& batch) {
  uint64_t bytes = kept_size(batch);
  bytes -= take_up_to(bytes, free_bytes_);
  const uint64_t scanned = take_up_to(bytes, context_.scanned_bytes);
  taken_from_scans_ += scanned;
  return reservation_.grow(bytes - scanned);
}

SourcePtr counted(SourcePtr scan, const QueryContext& context) {
  SchemaPtr schema = scan->schema();
  return transform(std::move(scan), std::move(schema), [&context](const BatchPtr& batch, BatchSink sink) {
    context.scanned_bytes += byte_size(*batch);
    return sink(batch);
  });
}

uint64_t byte_size(const arrow::ArrayData& data) {
  const auto rows = static_cast<uint64_t>(data.length);
  const arrow::Type::type id = data.type->storage_id();
  if (rows == 0 || id == arrow::Type::NA) return 0;
  if (!arrow::is_binary_like(id)) return rows * std::max(data.type->byte_width(), 1);
  const int32_t* offsets = data.GetValues<int32_t>(1);
  return 4 * rows + (offsets[rows] - offsets[0]);
}

uint64_t byte_size(const arrow::RecordBatch& batch) {
  uint64_t bytes = 0;
  for (const auto& column : batch.column_data()) bytes += byte_size(*column);
  return bytes;
}

uint64_t kept_size(const arrow::RecordBatch& batch) {
  constexpr uint64_t kBytesOfArray = 512;
  return byte_size(batch) + batch.num_columns() * kBytesOfArray;
}

}  // namespace corvane
