// Reading and writing the bytes of files, little-endian. Every length is checked against what is left.
#pragma once

#include <bit>
#include <cstring>
#include <limits>
#include <span>
#include <string_view>

#include "base/memory.h"
#include "base/result.h"

namespace corvane {

static_assert(std::endian::native == std::endian::little);

using Bytes = std::span<const uint8_t>;

inline Bytes as_bytes(std::string_view text) { return {reinterpret_cast<const uint8_t*>(text.data()), text.size()}; }
inline std::string_view as_text(Bytes bytes) { return {reinterpret_cast<const char*>(bytes.data()), bytes.size()}; }

// A value at an address of any alignment, inside a range that a `ByteReader` has checked.
template <class T>
T load(const void* address) {
  T value;
  std::memcpy(&value, address, sizeof value);
  return value;
}

// CRC-32 with the IEEE polynomial; `previous` continues an earlier sum.
uint32_t crc32(Bytes bytes, uint32_t previous = 0);

// A cursor over bytes from outside. A read past the end moves nothing and fails as invalid data with `message`.
class ByteReader {
 public:
  explicit ByteReader(Bytes bytes) : bytes_(bytes) {}

  size_t position() const { return position_; }
  size_t remaining() const { return bytes_.size() - position_; }
  bool at_end() const { return remaining() == 0; }
  Bytes rest() const { return bytes_.subspan(position_); }

  // The bytes of `count` items of `width` bytes each.
  Result<Bytes> items(uint64_t count, uint64_t width, std::string_view message) {
    uint64_t size;
    if (__builtin_mul_overflow(count, width, &size) || size > remaining()) return invalid_data(message);
    position_ += size;
    return bytes_.subspan(position_ - size, size);
  }

  Result<Bytes> bytes(uint64_t size, std::string_view message) { return items(size, 1, message); }

  template <class T>
  requires std::is_arithmetic_v<T> Result<T> read(std::string_view message) {
    return load<T>(TRY(bytes(sizeof(T), message)).data());
  }

  // A length, and then so many bytes. Does not check that they are UTF-8.
  template <std::unsigned_integral Length>
  Result<std::string_view> text(std::string_view message) {
    ByteReader ahead = *this;
    const Length size = TRY(ahead.read<Length>(message));
    const Bytes content = TRY(ahead.bytes(size, message));
    *this = ahead;
    return as_text(content);
  }

  // Steps over `tag` if it comes next.
  bool accept(std::string_view tag) {
    const bool found = as_text(rest()).starts_with(tag);
    if (found) position_ += tag.size();
    return found;
  }

 private:
  Bytes bytes_;
  size_t position_ = 0;
};

// Bytes that grow at their end.
class ByteWriter {
 public:
  size_t size() const { return size_; }
  Bytes view() const { return {data_.get(), size_}; }
  void truncate(size_t size) { size_ = std::min(size, size_); }
  void reserve(size_t capacity);

  // Adds `size` bytes for the caller to fill. The address holds until the next addition.
  uint8_t* extend(size_t size) {
    if (size > capacity_ - size_) reserve(std::max(size_ + size, 2 * capacity_));
    size_ += size;
    return data_.get() + size_ - size;
  }

  template <class T>
  requires std::is_arithmetic_v<T>
  void write(std::type_identity_t<T> value) { std::memcpy(extend(sizeof value), &value, sizeof value); }

  // Replaces a value written before, such as a length that was not yet known.
  template <class T>
  void patch(size_t position, std::type_identity_t<T> value) {
    std::memcpy(data_.get() + position, &value, sizeof value);
  }

  void bytes(Bytes content) { std::ranges::copy(content, extend(content.size())); }
  void bytes(std::string_view content) { bytes(as_bytes(content)); }
  void zeros(size_t size) { std::fill_n(extend(size), size, 0); }

  // Writes the length of `content`, then `content`. `what` names it in the error for a length that does not fit.
  template <std::unsigned_integral Length>
  Status text(std::string_view content, std::string_view what) {
    constexpr uint64_t kLongest = std::numeric_limits<Length>::max();
    if (content.size() > kLongest) return invalid_input(what, " is longer than ", kLongest, " bytes");
    write<Length>(static_cast<Length>(content.size()));
    bytes(content);
    return {};
  }

 private:
  struct Release {
    size_t capacity;
    void operator()(uint8_t* data) const { arrow::stl::allocator<uint8_t>().deallocate(data, capacity); }
  };

  std::unique_ptr<uint8_t, Release> data_;
  size_t size_ = 0;
  size_t capacity_ = 0;
};

}  // namespace corvane
