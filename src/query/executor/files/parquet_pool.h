// Arrow's pool for the Parquet library.
#pragma once

#include <arrow/memory_pool.h>
#include <parquet/exception.h>

#include <atomic>

namespace corvane {

// Throws where there is no memory, as the library does itself. Its tables of distinct values pass over the status that a
// pool returns when they are made, and would end the process at their first use.
class ParquetPool final : public arrow::ProxyMemoryPool {
 public:
  // Where pages of up to `bytes` are read, also those that are passed over. Their headers may claim any size, and the
  // library believes them. There is one pool for each power of two.
  static arrow::MemoryPool* for_pages_of(uint64_t bytes) {
    static std::array<ParquetPool, 64>& pools = *new std::array<ParquetPool, 64>;  // buffers may outlive the statics
    const int power = std::min<int>(std::bit_width(bytes), 63);
    pools[power].largest_ = power < 63 ? int64_t{1} << power : INT64_MAX;
    return &pools[power];
  }
  static arrow::MemoryPool* instance() { return for_pages_of(UINT64_MAX); }

  ParquetPool() : ProxyMemoryPool(arrow::default_memory_pool()) {}

  using ProxyMemoryPool::Allocate;
  using ProxyMemoryPool::Reallocate;
  arrow::Status Allocate(int64_t size, int64_t alignment, uint8_t** out) override {
    check_size(size);
    PARQUET_THROW_NOT_OK(ProxyMemoryPool::Allocate(size, alignment, out));
    return arrow::Status::OK();
  }
  arrow::Status Reallocate(int64_t old_size, int64_t size, int64_t alignment, uint8_t** bytes) override {
    check_size(size);
    PARQUET_THROW_NOT_OK(ProxyMemoryPool::Reallocate(old_size, size, alignment, bytes));
    return arrow::Status::OK();
  }

 private:
  void check_size(int64_t size) const {
    if (size <= largest_) return;
    PARQUET_THROW_NOT_OK(arrow::Status::Invalid("A page of ", size, " bytes is larger than its column chunk"));
  }

  std::atomic<int64_t> largest_ = 0;
};

}  // namespace corvane
