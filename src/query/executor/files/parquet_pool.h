// Arrow's pool for the Parquet library.
#pragma once

#include <arrow/memory_pool.h>
#include <parquet/exception.h>

namespace corvane {

// Throws where there is no memory, as the library does itself. Its tables of distinct values pass over the status that a
// pool returns when they are made, and would end the process at their first use.
class ParquetPool final : public arrow::ProxyMemoryPool {
 public:
  static arrow::MemoryPool* instance() {
    static ParquetPool& pool = *new ParquetPool;  // buffers may outlive the statics
    return &pool;
  }

  using ProxyMemoryPool::Allocate;
  using ProxyMemoryPool::Reallocate;
  arrow::Status Allocate(int64_t size, int64_t alignment, uint8_t** out) override {
    PARQUET_THROW_NOT_OK(ProxyMemoryPool::Allocate(size, alignment, out));
    return arrow::Status::OK();
  }
  arrow::Status Reallocate(int64_t old_size, int64_t size, int64_t alignment, uint8_t** bytes) override {
    PARQUET_THROW_NOT_OK(ProxyMemoryPool::Reallocate(old_size, size, alignment, bytes));
    return arrow::Status::OK();
  }

 private:
  ParquetPool() : ProxyMemoryPool(arrow::default_memory_pool()) {}
};

}  // namespace corvane
