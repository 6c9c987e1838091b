// For operators that must see batches in order, and cannot say in advance how many of them.
#pragma once

#include "data/stream/batch_source.h"

namespace corvane {

// Reads a source wave by wave: first one morsel, then more and more at once, on all cores. As a source it gives the
// rows that it has not read.
class WaveReader final : public BatchSource {
 public:
  WaveReader(SourcePtr input, const QueryContext& context) : WaveReader(*input, context) { owned_ = std::move(input); }
  // `input` must outlive the reader.
  WaveReader(BatchSource& input, const QueryContext& context)
      : BatchSource(input.schema()), input_(input), context_(context) {}

  // The batches of the next wave, in order, and none of them empty. `nullopt` at the end.
  Result<std::optional<Batches>> next_wave();

  Result<size_t> next_run() override { return begin_morsels(SIZE_MAX); }
  Status read(size_t morsel, BatchSink sink) override { return input_.read(first_ + morsel, sink); }

 private:
  // Makes up to `most` further morsels the present ones, and says how many.
  Result<size_t> begin_morsels(size_t most);

  SourcePtr owned_;
  BatchSource& input_;
  const QueryContext& context_;
  size_t wave_ = 1;
  size_t first_ = 0;  // of the present morsels, in the run of `input_`
  size_t end_ = 0;
  size_t run_size_ = 0;
  bool ended_ = false;
  Status status_;  // of what comes behind the last wave
};

// The batches that `next` gives, call after call, until it gives nothing.
SourcePtr from_waves(SchemaPtr schema, std::move_only_function<Result<std::optional<Batches>>()> next);

// The most rows that `transform_in_chunks` hands over at once.
inline constexpr int64_t kChunkRows = crossover(1 << 20);
// As `transform`, for a step that does much work in each call, however few rows it gets: it is called by one thread,
// with as many rows at once as the budget allows. Where few rows of the result may do, it begins with few. Once
// `is_light` says that the step has become cheap, the rest is transformed as it comes.
SourcePtr transform_in_chunks(SourcePtr input, SchemaPtr schema, BatchStep step, QueryContext& context,
                              std::function<bool()> is_light, bool begins_with_few);

}  // namespace corvane
