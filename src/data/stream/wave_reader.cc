#include "data/stream/wave_reader.h"

#include "base/parallel.h"
#include "data/stream/read_morsels.h"

namespace corvane {
namespace {

class WaveSource final : public BatchSource {
 public:
  WaveSource(SchemaPtr schema, std::move_only_function<Result<std::optional<Batches>>()> next)
      : BatchSource(std::move(schema)), next_(std::move(next)) {}

  Result<size_t> next_run() override {
    while (std::optional<Batches> wave = TRY(next_())) {
      batches_ = std::move(*wave);
      if (!batches_.empty()) return batches_.size();
    }
    return 0;
  }
  Status read(size_t morsel, BatchSink sink) override { return sink(std::exchange(batches_[morsel], nullptr)); }

 private:
  std::move_only_function<Result<std::optional<Batches>>()> next_;
  Batches batches_;
};

class ChunkSource final : public BatchSource {
 public:
  ChunkSource(SourcePtr input, SchemaPtr schema, BatchStep step, QueryContext& context, std::function<bool()> is_light,
              bool begins_with_few)
      : BatchSource(std::move(schema)),
        input_(std::move(input), context),
        step_(std::move(step)),
        context_(context),
        is_light_(std::move(is_light)),
        most_rows_(begins_with_few ? crossover(1 << 13) : kChunkRows) {}

  Result<size_t> next_run() override {
    results_.clear();
    while (results_.empty()) {
      has_chunk_ = !is_light_();
      if (!has_chunk_) return input_.next_run();
      if (!TRY(run_chunk())) return 0;
    }
    return results_.size();
  }

  Status read(size_t morsel, BatchSink sink) override {
    if (has_chunk_) return sink(std::exchange(results_[morsel], nullptr));
    return input_.read(morsel, [&](const BatchPtr& batch) { return step_(batch, sink); });
  }

 private:
  // False at the end.
  Result<bool> run_chunk() {
    constexpr int64_t kGrowth = 8;
    constexpr uint64_t kShareOfBudget = 8, kChunkBytes = crossover(128 << 20);
    const uint64_t limit = context_.budget.limit();
    const uint64_t most_bytes = limit == 0 ? kChunkBytes : std::min(kChunkBytes, limit / kShareOfBudget);
    MemoryReservation reservation(context_.budget);
    Batches chunk;
    uint64_t bytes = 0;
    while (bytes < most_bytes && count_rows(chunk) < most_rows_) {
      std::optional<Batches> wave = TRY(input_.next_wave());
      if (!wave) break;
      for (BatchPtr& batch : *wave) {
        const uint64_t size = byte_size(*batch);
        TRY(reservation.grow(size));
        bytes += size;
        chunk.push_back(std::move(batch));
      }
    }
    if (chunk.empty()) return false;
    most_rows_ = std::min(kGrowth * most_rows_, kChunkRows);
    TRY(step_(chunk.size() == 1 ? chunk[0] : TRY(concatenate(input_.schema(), chunk)), [&](const BatchPtr& batch) {
      for (int64_t first = 0; first < batch->num_rows(); first += kBatchRows) {
        results_.push_back(batch->Slice(first, kBatchRows));
      }
      return Status();
    }));
    return true;
  }

  WaveReader input_;
  const BatchStep step_;
  QueryContext& context_;
  const std::function<bool()> is_light_;
  int64_t most_rows_;
  bool has_chunk_ = false;  // else the morsels are those of `input_`
  Batches results_;
};

}  // namespace

Result<size_t> WaveReader::begin_morsels(size_t most) {
  TRY(status_);
  if (end_ == run_size_ && !ended_) {
    run_size_ = TRY(input_.next_run());
    end_ = 0;
    ended_ = run_size_ == 0;
  }
  first_ = end_;
  end_ += std::min(most, run_size_ - end_);
  return end_ - first_;
}

Result<std::optional<Batches>> WaveReader::next_wave() {
  std::vector<Batches> morsels(TRY(begin_morsels(wave_)));
  if (morsels.empty()) return std::nullopt;
  KeptRows kept(context_, kWaveBytes);
  status_ = read_morsels(morsels, [&](size_t morsel) {
    return read(morsel, [&](const BatchPtr& batch) -> Status {
      if (batch->num_rows() == 0) return context_.check_cancelled();
      TRY(kept.add(*batch));
      morsels[morsel].push_back(batch);
      return context_.check_cancelled();
    });
  });
  Batches batches;
  for (Batches& morsel : morsels) std::ranges::move(morsel, std::back_inserter(batches));
  uint64_t bytes = 1;
  for (const BatchPtr& batch : batches) bytes += byte_size(*batch);
  wave_ = std::clamp<size_t>(kWaveBytes * morsels.size() / bytes, 1, 4 * std::min(wave_, thread_count()));
  return batches;
}

SourcePtr from_waves(SchemaPtr schema, std::move_only_function<Result<std::optional<Batches>>()> next) {
  return std::make_unique<WaveSource>(std::move(schema), std::move(next));
}

SourcePtr transform_in_chunks(SourcePtr input, SchemaPtr schema, BatchStep step, QueryContext& context,
                              std::function<bool()> is_light, bool begins_with_few) {
  return std::make_unique<ChunkSource>(std::move(input), std::move(schema), std::move(step), context,
                                       std::move(is_light), begins_with_few);
}

}  // namespace corvane
