// Distinct byte strings as dense numbers, for one thread: what a partition of many groups keeps of its keys.
#pragma once

#include "data/keys/busy_allocator.h"
#include "data/keys/key_cells.h"

namespace corvane {

// Numbered from 0 in order of first appearance.
class ByteKeys {
 public:
  size_t size() const { return keys_.size(); }
  uint64_t byte_size() const { return long_bytes_ + keys_.size() * sizeof(KeyCell) + slots_.size() * sizeof(Slot); }
  std::string_view operator[](size_t number) const { return keys_[number].text(); }

  // Writes the number of each key, which is added if it is new. `hashes` stand beside `keys`. Long keys are copied,
  // unless the memory in which they all lie is handed over with them.
  void insert(std::span<const KeyCell> keys, const uint32_t* hashes, uint32_t* numbers,
              RawVector<char> long_keys = RawVector<char>());
  // Makes room for so many new keys.
  void reserve(size_t count);

  // After the last insertion: frees what only serves to find keys.
  void freeze() { slots_ = RawVector<Slot>(busy_allocator<Slot>()); }
  // The same, with only these keys left, which are numbered anew.
  void keep(RowSpan numbers);

 private:
  struct Slot {
    uint32_t hash;
    uint32_t number;  // `kNoNumber` in a free slot
  };
  static constexpr uint32_t kNoNumber = UINT32_MAX;

  void resize(size_t slots);
  void append_copy(KeyCell key);

  RawVector<KeyCell> keys_{busy_allocator<KeyCell>()};
  std::vector<RawVector<char>> blocks_;  // the bytes of long keys
  uint64_t long_bytes_ = 0;
  RawVector<Slot> slots_{busy_allocator<Slot>()};  // open addressing with linear probing
};

}  // namespace corvane
