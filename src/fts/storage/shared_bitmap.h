// A set of numbers of which versions share their unchanged parts.
#pragma once

#include <array>
#include <atomic>
#include <memory>
#include <vector>

namespace corvane {

// Copying one costs a pointer for each 65,536 numbers. Copies may be changed and read by different threads.
class SharedBitmap {
 public:
  bool empty() const { return count_ == 0; }
  size_t size() const { return count_; }

  bool contains(uint32_t number) const {
    const size_t chunk = number / kChunkBits;
    return chunk < chunks_.size() && chunks_[chunk] && (*chunks_[chunk])[number % kChunkBits / 64] >> number % 64 & 1;
  }

  void add(uint32_t number) {
    if (contains(number)) return;
    const size_t index = number / kChunkBits;
    if (index >= chunks_.size()) chunks_.resize(index + 1);
    std::shared_ptr<Chunk>& chunk = chunks_[index];
    if (!chunk) {
      chunk = std::make_shared<Chunk>();
    } else if (chunk.use_count() > 1) {
      chunk = std::make_shared<Chunk>(*chunk);
    }
    std::atomic_thread_fence(std::memory_order_acquire);  // another thread may just have dropped its copy
    (*chunk)[number % kChunkBits / 64] |= uint64_t{1} << number % 64;
    ++count_;
  }

 private:
  static constexpr size_t kChunkBits = 1 << 16;
  using Chunk = std::array<uint64_t, kChunkBits / 64>;

  std::vector<std::shared_ptr<Chunk>> chunks_;  // null where there is no number
  size_t count_ = 0;
};

}  // namespace corvane
