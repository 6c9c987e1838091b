#include "storage/on_demand/format/unpacked_size.h"

#include "storage/on_demand/format/compression.h"

namespace corvane {
namespace {

constexpr uint64_t kLargestUnpackedSize = UINT32_MAX;

// A zstd frame begins with a magic number of 4 bytes and a descriptor byte. A window and a dictionary may stand before
// the size of its content.
uint64_t zstd_content_size(Bytes frame) {
  if (frame.size() < 18) return kLargestUnpackedSize;
  const uint8_t descriptor = frame[4], size_code = descriptor >> 6;
  const bool has_window = !(descriptor & 0x20);
  if (size_code == 0 && has_window) return kLargestUnpackedSize;
  constexpr size_t kDictionaryIdSizes[] = {0, 1, 2, 4};
  const uint8_t* size = &frame[5 + has_window + kDictionaryIdSizes[descriptor & 3]];
  if (size_code == 0) return *size;
  if (size_code == 1) return load<uint16_t>(size) + 256;
  return size_code == 2 ? load<uint32_t>(size) : std::min(load<uint64_t>(size), kLargestUnpackedSize);
}

}  // namespace

uint64_t unpacked_size(const RowGroup& group) {
  const Result<Bytes> record = group.record();
  if (!record || record->size() < kRowGroupHeadSize + sizeof(uint32_t)) return 0;  // opening it will fail
  const Bytes stored = record->subspan(kRowGroupHeadSize);
  const auto codec = static_cast<Compression>((*record)[28]);
  if (codec == Compression::None) return 0;
  return codec == Compression::Lz4 ? load<uint32_t>(stored.data()) : zstd_content_size(stored);
}

}  // namespace corvane
