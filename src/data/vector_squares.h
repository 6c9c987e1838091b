// What is remembered of the vectors in a table file: the product of each with itself.
//
// Computing one is cheap, except where TurboQuant has padded the vectors: then the row must be decoded. So a scan hands
// out such vectors in a buffer that leads to the room for these numbers, and whoever computes one leaves it there. A
// copied or concatenated array has lost them, and computes them again.
#pragma once

#include <atomic>

#include "data/arrays.h"

namespace corvane {

using VectorSquares = std::shared_ptr<std::atomic<float>[]>;  // 0 where it is not known yet

class MeasuredPayloads final : public arrow::Buffer {
 public:
  // Payload i belongs to the number `first + i` of `squares`, or to `first + rows[i]` if there are `rows`.
  MeasuredPayloads(BufferPtr payloads, VectorSquares squares, size_t first, RowSpan rows)
      : Buffer(payloads->data(), payloads->size()),
        payloads_(std::move(payloads)),
        squares_(std::move(squares)),
        first_(first),
        rows_(rows.begin(), rows.end()) {}

  std::atomic<float>& square(size_t i) const { return squares_[first_ + (rows_.empty() ? i : rows_[i])]; }

 private:
  const BufferPtr payloads_;
  const VectorSquares squares_;
  const size_t first_;
  const Selection rows_;
};

}  // namespace corvane
