#include "storage/on_demand/format/compression.h"

#include <arrow/util/compression.h>

namespace corvane {
namespace {

using arrow::util::Codec;

constexpr size_t kShortestCompressedBody = 512;
constexpr int kZstdLevel = 1;
// One byte of an LZ4 block stands for at most so many.
constexpr uint64_t kLz4LargestRatio = 255;

Result<BufferPtr> decompress_lz4(Bytes stored) {
  ByteReader reader(stored);
  const uint32_t size = TRY(reader.read<uint32_t>("the length of the body is missing"));
  const Bytes block = reader.rest();
  if (size > block.size() * kLz4LargestRatio || size > INT32_MAX || block.size() > INT32_MAX) {
    return invalid_data("the block cannot hold ", size, " bytes");
  }
  const BufferPtr body = TRY(allocate<uint8_t>(size + kBodyPadding));
  const auto codec = TRY(Codec::Create(arrow::Compression::LZ4));
  return arrow::SliceBuffer(body, 0, TRY(codec->Decompress(block.size(), block.data(), size, body->mutable_data())));
}

// Memory grows with what the frame really gives, whatever length it states.
Result<BufferPtr> decompress_zstd(Bytes stored) {
  const auto stream = TRY(TRY(Codec::Create(arrow::Compression::ZSTD))->MakeDecompressor());
  const std::shared_ptr<arrow::ResizableBuffer> body = TRY(arrow::AllocateResizableBuffer(0));
  int64_t size = 0;
  for (int64_t room = 8 * stored.size() + 4096; !stream->IsFinished();) {
    if (size == room) room *= 2;
    if (size > UINT32_MAX) return invalid_data("the body is longer than 4 GiB");
    TRY(body->Resize(room + kBodyPadding));
    const auto step = TRY(stream->Decompress(stored.size(), stored.data(), room - size, body->mutable_data() + size));
    if (step.bytes_read == 0 && step.bytes_written == 0) return invalid_data("the frame is cut short");
    stored = stored.subspan(step.bytes_read);
    size += step.bytes_written;
  }
  TRY(body->Resize(size + kBodyPadding));
  return arrow::SliceBuffer(body, 0, size);
}

Result<BufferPtr> as_damage(Result<BufferPtr> body, std::string_view library) {
  if (body || body.error().kind == ErrorKind::OutOfMemory) return body;
  return invalid_data(library, " decompress failed: ", body.error().message);
}

}  // namespace

Result<BufferPtr> compress_block(Compression compression, Bytes body) {
  if (compression == Compression::None || body.size() < kShortestCompressedBody || body.size() > INT32_MAX / 2) {
    return nullptr;
  }
  const bool lz4 = compression == Compression::Lz4;
  const auto codec =
      TRY(lz4 ? Codec::Create(arrow::Compression::LZ4) : Codec::Create(arrow::Compression::ZSTD, kZstdLevel));
  const size_t prefix = lz4 ? sizeof(uint32_t) : 0;
  const int64_t room = codec->MaxCompressedLen(body.size(), body.data());
  const BufferPtr stored = TRY(allocate<uint8_t>(prefix + room));
  const uint32_t body_size = body.size();
  std::memcpy(stored->mutable_data(), &body_size, prefix);
  const size_t size = prefix + TRY(codec->Compress(body.size(), body.data(), room, stored->mutable_data() + prefix));
  return size < body.size() ? arrow::SliceBuffer(stored, 0, size) : nullptr;
}

Result<BufferPtr> decompress_block(uint8_t codec, Bytes stored) {
  switch (static_cast<Compression>(codec)) {
    case Compression::None: {
      const BufferPtr body = TRY(allocate<uint8_t>(stored.size() + kBodyPadding));
      std::ranges::copy(stored, body->mutable_data());
      return arrow::SliceBuffer(body, 0, stored.size());
    }
    case Compression::Lz4:
      return as_damage(decompress_lz4(stored), "LZ4");
    case Compression::Zstd:
      return as_damage(decompress_zstd(stored), "Zstd");
  }
  return invalid_data("Unknown compression flag: ", codec);
}

}  // namespace corvane
