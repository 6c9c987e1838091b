// The distinct terms of some documents.
#pragma once

#include <string_view>

#include "data/arrays.h"

namespace corvane {

// Numbers texts from 0 in order of first appearance. `ByteKeys` does so too, but a build looks up terms one by one:
// with short ones in the slots it is a seventh faster.
class TermDictionary {
 public:
  size_t size() const { return offsets_.size() - 1; }
  size_t text_bytes() const { return texts_.size(); }
  std::string_view operator[](uint32_t number) const {
    return {texts_.data() + offsets_[number], static_cast<size_t>(offsets_[number + 1] - offsets_[number])};
  }

  // The number of `term`, which is added when it is new. All texts together must stay below 2 GiB.
  uint32_t intern(std::string_view term);
  // Fetches what `intern` will read, so that several terms wait for memory at once.
  void prefetch(std::string_view term) const;
  std::optional<uint32_t> find(std::string_view term) const;
  void clear();

  // The terms in the order of `numbers`.
  Result<ArrayPtr> to_array(std::span<const uint32_t> numbers) const;

 private:
  // Up to 15 bytes stand in the slot, so that most look-ups touch one cache line.
  struct Key {
    uint64_t low;   // bytes 0 to 7, or a hash of a longer term
    uint64_t high;  // bytes 8 to 14, and the length in the top byte; 0xFF and the length of a longer term
    bool operator==(const Key&) const = default;
  };
  struct [[gnu::packed]] Slot {
    Key key;
    uint32_t end;  // the term's number + 1; 0 in a free slot
  };

  static Key key_of(std::string_view term);
  size_t home_slot(const Key& key) const;
  size_t slot_of(std::string_view term, const Key& key) const;
  void grow();

  Vector<Slot> slots_;  // open addressing with linear probing, at most half full
  Vector<int32_t> offsets_ = Vector<int32_t>(1);
  Vector<char> texts_;
};

}  // namespace corvane
