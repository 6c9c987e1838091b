#include "base/bytes.h"

#include <arrow/util/crc32.h>

namespace corvane {

uint32_t crc32(Bytes bytes, uint32_t previous) { return arrow::internal::crc32(previous, bytes.data(), bytes.size()); }

void ByteWriter::reserve(size_t capacity) {
  if (capacity <= capacity_) return;
  capacity = std::max<size_t>(capacity, 256);
  std::unique_ptr<uint8_t, Release> larger(arrow::stl::allocator<uint8_t>().allocate(capacity), Release{capacity});
  std::ranges::copy(view(), larger.get());
  data_ = std::move(larger);
  capacity_ = capacity;
}

}  // namespace corvane
