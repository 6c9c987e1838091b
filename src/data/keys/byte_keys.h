// Distinct byte strings as dense numbers, for one thread: what a partition of many groups keeps of its keys.
#pragma once

#include <string_view>

#include "base/memory.h"
#include "data/arrays.h"
#include "data/keys/busy_allocator.h"

namespace corvane {

// A key on its way in. Its bytes lie elsewhere.
struct HashedBytes {
  const char* data;
  uint32_t size;
  uint32_t hash;

  std::string_view view() const { return {data, size}; }
};

uint64_t hash_bytes(std::string_view bytes);

// Numbered from 0 in order of first appearance. All keys lie behind each other in one block of memory.
class ByteKeys {
 public:
  size_t size() const { return ends_.size() - 1; }
  uint64_t byte_size() const { return ends_.back() + ends_.size() * sizeof(uint64_t) + slots_.size() * sizeof(Slot); }
  std::string_view operator[](size_t number) const {
    return {bytes_.data() + ends_[number], bytes_.data() + ends_[number + 1]};
  }

  // Writes the number of each key, which is added if it is new.
  void insert(std::span<const HashedBytes> keys, uint32_t* numbers);

 private:
  struct Slot {
    uint32_t hash;
    uint32_t number;  // `kNoNumber` in a free slot
  };
  static constexpr uint32_t kNoNumber = UINT32_MAX;

  void resize(size_t slots);
  void append(std::string_view key);

  // With room behind the last key: even an empty one has an address, by which it differs from NULL.
  RawVector<char> bytes_ = RawVector<char>(1, busy_allocator<char>());
  RawVector<uint64_t> ends_ = RawVector<uint64_t>(1, 0, busy_allocator<uint64_t>());  // of key `i - 1`
  RawVector<Slot> slots_{busy_allocator<Slot>()};  // open addressing with linear probing
};

}  // namespace corvane
