// The segments of a snapshot.
#pragma once

#include "base/check.h"
#include "storage/on_demand/snapshot/segment.h"

namespace corvane {

// A list whose copies share what they don't change, in chunks: a write to a table of 10,000 row groups copies some
// hundred pointers, not 10,000.
class SegmentList {
 public:
  size_t size() const { return size_; }
  const Segment& operator[](size_t index) const {
    DCHECK(index < size_);
    return *(*chunks_[index / kChunk])[index % kChunk];
  }

  // `index` may be `size()`, which adds one.
  void set(size_t index, std::shared_ptr<const Segment> segment) {
    DCHECK(index <= size_);
    if (index == chunks_.size() * kChunk) chunks_.push_back(std::make_shared<Chunk>());
    std::shared_ptr<Chunk>& chunk = chunks_[index / kChunk];
    if (chunk.use_count() > 1) chunk = std::make_shared<Chunk>(*chunk);
    (*chunk)[index % kChunk] = std::move(segment);
    size_ = std::max(size_, index + 1);
  }

  // The first place from `index` on at which `other` has another segment; the end of the shorter list where there is none.
  size_t mismatch(const SegmentList& other, size_t index) const {
    const size_t end = std::min(size_, other.size_);
    while (index < end) {
      const std::shared_ptr<Chunk>& chunk = chunks_[index / kChunk];
      const std::shared_ptr<Chunk>& others = other.chunks_[index / kChunk];
      if (chunk == others) {
        index = (index / kChunk + 1) * kChunk;
      } else if ((*chunk)[index % kChunk] == (*others)[index % kChunk]) {
        ++index;
      } else {
        return index;
      }
    }
    return end;
  }

  void truncate(size_t size) {
    size_ = std::min(size, size_);
    chunks_.resize((size_ + kChunk - 1) / kChunk);
  }

 private:
  static constexpr size_t kChunk = 32;
  using Chunk = std::array<std::shared_ptr<const Segment>, kChunk>;

  std::vector<std::shared_ptr<Chunk>> chunks_;
  size_t size_ = 0;
};

}  // namespace corvane
