#include "data/keys/byte_keys.h"

#include "base/bytes.h"
#include "data/keys/key_table.h"

namespace corvane {
namespace {

constexpr size_t kFirstByteSlots = 64;
constexpr size_t kPrefetchedKeys = 12;

// Most keys are short, and a call of memcmp would take longer than all the rest. Both have `size` bytes.
bool same_bytes(const char* a, const char* b, size_t size) {
  if (size > 64) return std::memcmp(a, b, size) == 0;
  if (size >= 8) {
    uint64_t difference = load<uint64_t>(a + size - 8) ^ load<uint64_t>(b + size - 8);
    for (size_t at = 0; at + 8 < size; at += 8) difference |= load<uint64_t>(a + at) ^ load<uint64_t>(b + at);
    return difference == 0;
  }
  if (size >= 4)
    return load<uint32_t>(a) == load<uint32_t>(b) && load<uint32_t>(a + size - 4) == load<uint32_t>(b + size - 4);
  while (size-- > 0) {
    if (a[size] != b[size]) return false;
  }
  return true;
}

}  // namespace

uint64_t hash_bytes(std::string_view text) {
  static const uint64_t seed = hash_seed();
  const char* const data = text.data();
  const size_t size = text.size();
  uint64_t state = folded_product(seed ^ size, kHashMultiplier);
  if (size > 16) {
    const char* const last = data + size - 16;
    for (const char* block = data; block < last; block += 16) {
      state = folded_product(load<uint64_t>(block) ^ seed, load<uint64_t>(block + 8) ^ state);
    }
    return folded_product(load<uint64_t>(last) ^ seed, load<uint64_t>(last + 8) ^ state);
  }
  uint64_t low = 0, high = 0;
  if (size >= 8) {
    low = load<uint64_t>(data);
    high = load<uint64_t>(data + size - 8);
  } else if (size >= 4) {
    low = load<uint32_t>(data);
    high = load<uint32_t>(data + size - 4);
  } else if (size > 0) {
    low = static_cast<uint8_t>(data[0]) | static_cast<uint8_t>(data[size / 2]) << 8 |
          static_cast<uint8_t>(data[size - 1]) << 16;
  }
  return folded_product(low ^ seed, high ^ state);
}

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

void ByteKeys::append(std::string_view key) {
  const uint64_t begin = ends_.back(), end = begin + key.size();
  if (end > bytes_.size()) bytes_.resize(std::max<uint64_t>(end, 2 * bytes_.size()));
  key.copy(bytes_.data() + begin, key.size());
  ends_.push_back(end);
}

void ByteKeys::insert(std::span<const HashedBytes> keys, uint32_t* numbers) {
  if (slots_.empty()) resize(std::max(kFirstByteSlots, std::bit_ceil(keys.size())));
  for (size_t i = 0; i < keys.size(); ++i) {
    const HashedBytes& ahead = keys[std::min(i + kPrefetchedKeys, keys.size() - 1)];
    __builtin_prefetch(ahead.data);
    __builtin_prefetch(&slots_[ahead.hash & (slots_.size() - 1)]);

    const HashedBytes& key = keys[i];
    size_t position = key.hash & (slots_.size() - 1);
    for (;; position = (position + 1) & (slots_.size() - 1)) {
      const Slot slot = slots_[position];
      if (slot.number == kNoNumber) break;
      if (slot.hash != key.hash) continue;
      const std::string_view known = (*this)[slot.number];
      if (known.size() == key.size && same_bytes(known.data(), key.data, key.size)) break;
    }
    if (slots_[position].number == kNoNumber) {
      slots_[position] = {key.hash, static_cast<uint32_t>(size())};
      append(key.view());
      numbers[i] = slots_[position].number;
      if (size() > slots_.size() / 4 * 3) resize(2 * slots_.size());
    } else {
      numbers[i] = slots_[position].number;
    }
  }
}

}  // namespace corvane
