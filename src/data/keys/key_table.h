// The table under `RowKeys`: from 64-bit words to dense numbers.
#pragma once

#include "data/keys/busy_allocator.h"
#include "data/keys/row_keys.h"

namespace corvane {

// Both halves of the product, so that every bit of the result depends on every bit of the factors.
inline uint64_t folded_product(uint64_t a, uint64_t b) {
  const unsigned __int128 product = static_cast<unsigned __int128>(a) * b;
  return static_cast<uint64_t>(product) ^ static_cast<uint64_t>(product >> 64);
}

inline constexpr uint64_t kHashMultiplier = 0x5851F42D4C957F2D;

// Drawn once in a process, so that nobody can prepare keys that collide.
uint64_t hash_seed();

// Where a key has several rows, this bit is set in the number of its list (see `RowLists`).
inline constexpr uint32_t kManyRows = uint32_t{1} << 31;

// Numbers words in order of first appearance. While they lie close together, as integers, the table is an array
// indexed by them. Else it is a hash table, which a large insertion cuts into parts that threads fill side by side.
class KeyTable {
 public:
  // Fewer words than these are inserted by one thread.
  static constexpr size_t kParallelWords = crossover(1 << 16);

  struct Run {
    std::span<const uint64_t> words;
    uint32_t* numbers;          // filled by `insert`, one for each word
    uint32_t first_number = 0;  // set by `insert`: the size of the table before this run
  };

  // Some rows, each with a word.
  struct ListedRows {
    std::span<const uint64_t> words;
    RowSpan rows;  // beside them, ascending; without any they are those from `first_row` on
    uint32_t first_row = 0;
    std::pair<int64_t, int64_t> extremes = extremes_of(words);
  };

  // How many numbers have been given out.
  size_t size() const { return size_; }
  uint64_t byte_size() const;

  // `kNoKey` for a word that is not there.
  void find(std::span<const uint64_t> words, uint32_t* numbers) const;
  Status insert(std::span<Run> runs);
  // Fills an empty table with the rows of each word in place of its number, as `RowLists` has them. Returns how many the
  // longest list has. The table is charged before it is filled, the lists are not.
  Result<size_t> insert_lists(std::span<const ListedRows> runs, RawVector<uint32_t>& lists,
                              MemoryReservation& reservation);
  // Makes `find` quick for words that are not there, until the next insertion.
  Status make_bloom_filter();
  // All words, by their numbers.
  RawVector<uint64_t> words() const;
  // The next number, for a key that has no word.
  uint32_t take_number() { return size_++; }

 private:
  struct [[gnu::packed]] Slot {
    uint64_t word;
    uint32_t number;  // `kNoKey` in a free slot
  };

  // Open addressing with linear probing.
  struct alignas(64) Part {
    RawVector<Slot> slots{busy_allocator<Slot>()};
    size_t mask = 0;
    size_t used = 0;
  };

  static constexpr int kPartBits = 6;
  static constexpr size_t kParts = size_t{1} << kPartBits;
  static constexpr size_t kPrefetchedWords = 24;
  // An array of this many elements for each word takes no more memory than a hash table.
  static constexpr uint64_t kElementsPerWord = 8;

  // Insertions that threads make side by side.
  class InsertionInParts;
  class ListsInParts;

  static std::pair<int64_t, int64_t> extremes_of(std::span<const uint64_t> words);
  uint64_t hash(uint64_t word) const { return folded_product(word ^ seed_, kHashMultiplier); }
  size_t part_index(uint64_t hash) const { return hash >> (64 - kPartBits) & (parts_.size() - 1); }
  void prefetch(uint64_t hash) const {
    const Part& part = parts_[part_index(hash)];
    __builtin_prefetch(&part.slots[hash & part.mask]);
  }
  // The slot that has the word, or the free one where it belongs.
  static size_t position_in(const Part& part, uint64_t word, uint64_t hash) {
    size_t position = hash & part.mask;
    while (part.slots[position].number != kNoKey && part.slots[position].word != word) {
      position = (position + 1) & part.mask;
    }
    return position;
  }
  // The number of the word, which becomes `number` if it has none.
  uint32_t put(Part& part, uint64_t word, uint64_t hash, uint32_t number) const;
  void resize(Part& part, size_t slots) const;

  // Says whether so many words get a filter.
  bool lay_out_bloom_filter(size_t words);
  size_t bloom_index(uint64_t hash) const { return hash >> bloom_shift_; }
  static uint64_t bloom_bits(uint64_t hash) {
    return uint64_t{1} << (hash >> 24 & 63) | uint64_t{1} << (hash >> 30 & 63);
  }
  void add_to_bloom_filter(uint64_t hash) { bloom_filter_[bloom_index(hash)] |= bloom_bits(hash); }
  // Writes the positions from `first` on whose words pass the filter, and says how many they are.
  size_t sift(std::span<const uint64_t> words, size_t first, size_t count, uint32_t* passed) const;

  Status choose_layout(std::span<const Run> runs, size_t incoming);
  void for_each_slot(auto visit) const;
  void lay_out_directly(uint64_t first_word, size_t length);
  void lay_out_hashed(size_t parts, size_t incoming);

  void find_hashed(std::span<const uint64_t> words, uint32_t* numbers) const;
  void insert_directly(Run& run);
  void insert_hashed(Run& run);

  uint32_t size_ = 0;
  int64_t lowest_ = INT64_MAX;
  int64_t highest_ = INT64_MIN;
  uint64_t seed_ = hash_seed();
  // One of the two is in use. The array has a last element that stays free, for all words outside it.
  uint64_t first_word_ = 0;
  RawVector<uint32_t> array_;
  std::vector<Part> parts_;
  // A Bloom filter of the hashed words, two bits of one element each; a part has a stretch of its own.
  Vector<uint64_t> bloom_filter_;
  int bloom_shift_ = 0;
};

}  // namespace corvane
