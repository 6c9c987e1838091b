#include "data/keys/byte_keys.h"

#include <bit>
#include <cstring>

namespace corvane {
namespace {

constexpr size_t kFirstByteSlots = 64;
constexpr size_t kPrefetchedKeys = 12;
constexpr size_t kKeyBlockBytes = 1 << 16;

}  // namespace

void ByteKeys::resize(size_t count) {
  RawVector<Slot> old(count, busy_allocator<Slot>());
  old.swap(slots_);
  std::memset(slots_.data(), 0xFF, count * sizeof(Slot));
  for (const Slot& slot : old) {
    if (slot.number == kNoNumber) continue;
    size_t position = slot.hash & (count - 1);
    while (slots_[position].number != kNoNumber) position = (position + 1) & (count - 1);
    slots_[position] = slot;
  }
}

void ByteKeys::reserve(size_t count) {
  const size_t slots = std::bit_ceil((size() + count) / 3 * 4 + kFirstByteSlots);
  if (slots > slots_.size()) resize(slots);
  keys_.reserve(size() + count);
}

void ByteKeys::append_copy(KeyCell key) {
  if (key.is_long()) {
    const size_t size = key.text().size();
    if (blocks_.empty() || blocks_.back().capacity() - blocks_.back().size() < size) {
      blocks_.emplace_back(busy_allocator<char>()).reserve(std::max(kKeyBlockBytes, size));
      long_bytes_ += blocks_.back().capacity();
    }
    RawVector<char>& block = blocks_.back();
    block.resize(block.size() + size);
    move_long_texts({&key, 1}, block.data() + block.size() - size);
  }
  keys_.push_back(key);
}

void ByteKeys::keep(RowSpan numbers) {
  ByteKeys kept;
  for (const uint32_t number : numbers) kept.append_copy(keys_[number]);
  *this = std::move(kept);
}

void ByteKeys::insert(std::span<const KeyCell> keys, const uint32_t* hashes, uint32_t* numbers,
                      RawVector<char> long_keys) {
  const bool is_owner = !long_keys.empty();
  if (is_owner) {
    long_bytes_ += long_keys.capacity();
    blocks_.push_back(std::move(long_keys));
  }
  if (slots_.empty()) resize(std::max(kFirstByteSlots, std::bit_ceil(keys.size())));
  for (size_t i = 0; i < keys.size(); ++i) {
    __builtin_prefetch(&slots_[hashes[std::min(i + kPrefetchedKeys, keys.size() - 1)] & (slots_.size() - 1)]);
    const uint32_t hash = hashes[i];
    size_t position = hash & (slots_.size() - 1);
    for (;; position = (position + 1) & (slots_.size() - 1)) {
      const Slot slot = slots_[position];
      if (slot.number == kNoNumber || (slot.hash == hash && keys_[slot.number] == keys[i])) break;
    }
    numbers[i] = slots_[position].number;
    if (numbers[i] != kNoNumber) continue;
    numbers[i] = size();
    slots_[position] = {hash, numbers[i]};
    is_owner || !keys[i].is_long() ? keys_.push_back(keys[i]) : append_copy(keys[i]);
    if (size() > slots_.size() / 4 * 3) resize(2 * slots_.size());
  }
}

}  // namespace corvane
