// For operators that must see batches in order, and cannot say in advance how many of them.
#pragma once

#include "data/batch_source.h"

namespace corvane {

// Reads a source wave by wave: first one piece, then more and more at once, on all cores. As a source it gives the
// rows that it has not read.
class WaveReader final : public BatchSource {
 public:
  WaveReader(SourcePtr input, const QueryContext& context)
      : BatchSource(input->schema()), input_(std::move(input)), context_(context) {}

  // The batches of the next wave, in order, and none of them empty. Nothing at the end.
  Result<std::optional<Batches>> next_wave();

  Result<size_t> next_run() override { return begin_pieces(SIZE_MAX); }
  Status read(size_t piece, BatchSink sink) override { return input_->read(first_ + piece, sink); }

 private:
  // Makes up to `most` further pieces the present ones, and says how many.
  Result<size_t> begin_pieces(size_t most);

  SourcePtr input_;
  const QueryContext& context_;
  size_t wave_ = 1;
  size_t first_ = 0;  // of the present pieces, in the run of `input_`
  size_t end_ = 0;
  size_t run_size_ = 0;
  bool ended_ = false;
};

// The batches that `next` gives, call after call, until it gives nothing.
SourcePtr from_waves(SchemaPtr schema, std::move_only_function<Result<std::optional<Batches>>()> next);

}  // namespace corvane
