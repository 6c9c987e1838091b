#include "data/keys/key_table.h"

#include <numeric>
#include <random>

#include "base/parallel.h"
#include "data/keys/sorted_by_part.h"

namespace corvane {
namespace {

constexpr size_t kFirstWordSlots = 16;
// A first guess at how many words come for each new key.
constexpr size_t kWordsOfNewKey = 8;
constexpr size_t kMostKeys = INT32_MAX;
// A larger filter would miss the cache as the table does.
constexpr size_t kMostFilteredWords = 1 << 21;
constexpr size_t kWordsPerBloomElement = 4;

// Half empty while that is cheap, since every probe beyond the first is a mispredicted branch.
size_t capacity_of(size_t slots) { return slots <= (1 << 16) ? slots / 2 : slots / 4 * 3; }

}  // namespace

uint64_t hash_seed() {
  static const uint64_t seed = [] {
    std::random_device source;
    return uint64_t{source()} << 32 | source() | 1;
  }();
  return seed;
}

uint64_t KeyTable::byte_size() const {
  uint64_t bytes = array_.size() * sizeof(uint32_t) + bloom_filter_.size() * sizeof(uint64_t);
  for (const Part& part : parts_) bytes += part.slots.size() * sizeof(Slot);
  return bytes;
}

inline uint32_t KeyTable::put(Part& part, uint64_t word, uint64_t hash, uint32_t number) const {
  Slot& slot = part.slots[position_in(part, word, hash)];
  if (slot.number != kNoKey) return slot.number;
  slot = {word, number};
  if (++part.used > capacity_of(part.slots.size())) resize(part, 2 * part.slots.size());
  return number;
}

void KeyTable::resize(Part& part, size_t slots) const {
  RawVector<Slot> old(slots, busy_allocator<Slot>());
  old.swap(part.slots);
  std::memset(part.slots.data(), 0xFF, slots * sizeof(Slot));
  part.mask = slots - 1;
  for (const Slot& slot : old) {
    if (slot.number != kNoKey) part.slots[position_in(part, slot.word, hash(slot.word))] = slot;
  }
}

void KeyTable::for_each_slot(auto visit) const {
  for (size_t i = 0; i < array_.size(); ++i) {
    if (array_[i] != kNoKey) visit(first_word_ + i, array_[i]);
  }
  for (const Part& part : parts_) {
    for (const Slot& slot : part.slots) {
      if (slot.number != kNoKey) visit(slot.word, slot.number);
    }
  }
}

RawVector<uint64_t> KeyTable::words() const {
  RawVector<uint64_t> words(size_);
  for_each_slot([&](uint64_t word, uint32_t number) { words[number] = word; });
  return words;
}

void KeyTable::lay_out_directly(uint64_t first_word, size_t length) {
  RawVector<uint32_t> array(length + 1, kNoKey);
  for_each_slot([&](uint64_t word, uint32_t number) { array[word - first_word] = number; });
  array_ = std::move(array);
  first_word_ = first_word;
  parts_.clear();
}

void KeyTable::lay_out_hashed(size_t count, size_t incoming) {
  std::vector<Part> parts(count);
  const size_t expected = size_ + incoming / kWordsOfNewKey;
  for (Part& part : parts) resize(part, std::max(kFirstWordSlots, std::bit_ceil(2 * expected / count)));
  for_each_slot([&](uint64_t word, uint32_t number) {
    put(parts[hash(word) >> (64 - kPartBits) & (count - 1)], word, hash(word), number);
  });
  parts_ = std::move(parts);
  array_ = {};
  array_.shrink_to_fit();
}

std::pair<int64_t, int64_t> KeyTable::extremes_of(std::span<const uint64_t> words) {
  int64_t lowest = INT64_MAX, highest = INT64_MIN;
  for (const uint64_t word : words) {
    lowest = std::min(lowest, static_cast<int64_t>(word));
    highest = std::max(highest, static_cast<int64_t>(word));
  }
  return {lowest, highest};
}

Status KeyTable::choose_layout(std::span<const Run> runs, size_t incoming) {
  std::vector<std::pair<int64_t, int64_t>> extremes(runs.size());
  TRY(parallel_ranges(runs.size(), incoming < kParallelWords ? runs.size() : 1, [&](size_t begin, size_t end) {
    for (size_t run = begin; run < end; ++run) extremes[run] = extremes_of(runs[run].words);
    return Status();
  }));
  for (const auto& [lowest, highest] : extremes) {
    lowest_ = std::min(lowest_, lowest);
    highest_ = std::max(highest_, highest);
  }

  const uint64_t lowest = lowest_, highest = highest_;
  const uint64_t spread = highest - lowest;
  const uint64_t affordable = kElementsPerWord * (size_ + incoming);
  const bool is_array = !array_.empty();
  if (is_array && lowest - first_word_ <= highest - first_word_ && highest - first_word_ < array_.size() - 1) return {};
  // An array is kept for longer than it would be chosen, and grows with room at both ends, so that neither happens
  // often.
  if (spread < (is_array ? 2 * affordable : affordable)) {
    const uint64_t room = is_array ? spread / 2 : spread / 16;
    lay_out_directly(lowest - room, spread + 1 + 2 * room);
  } else if (const size_t parts = incoming < kParallelWords ? 1 : kParts; parts_.size() < parts) {
    lay_out_hashed(parts, incoming);
  }
  return {};
}

void KeyTable::find(std::span<const uint64_t> words, uint32_t* numbers) const {
  if (!parts_.empty()) return find_hashed(words, numbers);
  if (array_.empty()) return void(std::fill_n(numbers, words.size(), kNoKey));
  const uint32_t* array = array_.data();
  const uint64_t first_word = first_word_, outside = array_.size() - 1;
  for (size_t i = 0; i < words.size(); ++i) numbers[i] = array[std::min(words[i] - first_word, outside)];
}

bool KeyTable::lay_out_bloom_filter(size_t words) {
  if (parts_.empty() || words > kMostFilteredWords) return false;
  bloom_filter_.assign(std::max(kParts, std::bit_ceil(words / kWordsPerBloomElement)), 0);
  bloom_shift_ = 64 - std::countr_zero(bloom_filter_.size());
  return true;
}

Status KeyTable::make_bloom_filter() {
  if (!lay_out_bloom_filter(size_)) return {};
  return parallel_for(parts_.size(), [&](size_t part) {
    for (const Slot& slot : parts_[part].slots) {
      if (slot.number != kNoKey) add_to_bloom_filter(hash(slot.word));
    }
    return Status();
  });
}

size_t KeyTable::sift(std::span<const uint64_t> words, size_t first, size_t count, uint32_t* passed) const {
  const uint64_t* filter = bloom_filter_.data();
  size_t kept = 0;
  for (size_t position = first; position < first + count; ++position) {
    const uint64_t hashed = hash(words[position]), bits = bloom_bits(hashed);
    passed[kept] = position;
    kept += (filter[bloom_index(hashed)] & bits) == bits;
  }
  return kept;
}

void KeyTable::find_hashed(std::span<const uint64_t> words, uint32_t* numbers) const {
  constexpr size_t kBlock = 512;
  bool sifts = !bloom_filter_.empty();
  for (size_t first = 0; first < words.size(); first += kBlock) {
    uint32_t open[kBlock];
    size_t count = std::min(kBlock, words.size() - first);
    if (sifts) {
      std::fill_n(numbers + first, count, kNoKey);
      count = sift(words, first, count, open);
      sifts = count < kBlock / 4 * 3;
    } else {
      std::iota(open, open + count, first);
    }
    for (size_t i = 0; i < count; ++i) {
      prefetch(hash(words[open[std::min(i + kPrefetchedWords, count - 1)]]));
      const uint64_t word = words[open[i]], hashed = hash(word);
      const Part& part = parts_[part_index(hashed)];
      numbers[open[i]] = part.slots[position_in(part, word, hashed)].number;
    }
  }
}

void KeyTable::insert_directly(Run& run) {
  uint32_t* array = array_.data();
  const uint64_t first_word = first_word_;
  const std::span<const uint64_t> words = run.words;
  uint32_t size = size_;
  for (size_t i = 0; i < words.size(); ++i) {
    __builtin_prefetch(array + (words[std::min(i + 4 * kPrefetchedWords, words.size() - 1)] - first_word));
    uint32_t& element = array[words[i] - first_word];
    const uint32_t number = std::min(element, size);
    size += number == size;
    run.numbers[i] = element = number;
  }
  size_ = size;
}

void KeyTable::insert_hashed(Run& run) {
  for (size_t i = 0; i < run.words.size(); ++i) {
    prefetch(hash(run.words[std::min(i + kPrefetchedWords, run.words.size() - 1)]));
    const uint64_t hashed = hash(run.words[i]);
    run.numbers[i] = put(parts_[part_index(hashed)], run.words[i], hashed, size_);
    size_ += run.numbers[i] == size_;
  }
}

// A part cannot know the number of a new word, which depends on all others. So it gives a *ticket*: the old size of
// the table plus the word's position among all incoming ones. Counting the words that got their own ticket then turns
// tickets into numbers.
class KeyTable::InsertionInParts {
 public:
  InsertionInParts(KeyTable& table, std::span<Run> runs)
      : table_(table), runs_(runs), old_size_(table.size_), sorted_(runs.size()) {
    for (size_t run = 0, ticket = old_size_; run < runs.size(); ticket += runs[run++].words.size()) {
      sorted_[run].first_ticket = ticket;
    }
  }

  Status insert(size_t incoming) {
    TRY(for_each_run(&InsertionInParts::sort_by_part));
    TRY(fill_parts());
    TRY(for_each_run(&InsertionInParts::hand_out_tickets));
    for (size_t run = 0; run < runs_.size(); table_.size_ += sorted_[run++].new_words) {
      runs_[run].first_number = table_.size_;
    }
    number_of_ticket_.resize(incoming);
    TRY(for_each_run(&InsertionInParts::number_tickets));
    TRY(for_each_run(&InsertionInParts::replace_tickets));
    return parallel_for(kParts, [&](size_t part) {
      for_each_entry(part, [&](Part& part, const Entry& entry) {
        if (entry.given != kNoKey) {
          part.slots[table_.position_in(part, entry.word, table_.hash(entry.word))].number = entry.given;
        }
      });
      return Status();
    });
  }

 private:
  struct Entry {
    uint64_t word;
    uint32_t ticket;
    uint32_t given;  // the ticket or number that its part has for the word; at last the number to put there, if any
  };
  struct SortedRun {
    uint32_t first_ticket;
    uint32_t new_words = 0;
    SortedByPart<Entry, kParts> by_part;
  };

  Status for_each_run(void (InsertionInParts::*pass)(Run&, SortedRun&)) {
    return parallel_for(runs_.size(), [&](size_t run) {
      (this->*pass)(runs_[run], sorted_[run]);
      return Status();
    });
  }

  void sort_by_part(Run& run, SortedRun& sorted) {
    const auto for_each_entry = [&](auto visit) {
      uint32_t ticket = sorted.first_ticket;
      for (const uint64_t word : run.words) visit(Entry{word, ticket++});
    };
    sorted.by_part = {for_each_entry, [&](const Entry& entry) { return table_.hash(entry.word) >> (64 - kPartBits); }};
  }

  void for_each_entry(size_t index, auto visit) {
    Part& part = table_.parts_[index];
    for (SortedRun& run : sorted_) {
      const std::span<Entry> entries = run.by_part.of(index);
      for (size_t i = 0; i < entries.size(); ++i) {
        // Two lines, since a probe often runs over the end of the first.
        const uint64_t hashed = table_.hash(entries[std::min(i + kPrefetchedWords, entries.size() - 1)].word);
        const Slot* ahead = &part.slots[hashed & part.mask];
        __builtin_prefetch(ahead);
        __builtin_prefetch(reinterpret_cast<const char*>(ahead) + 48);
        visit(part, entries[i]);
      }
    }
  }

  void fill(size_t part) {
    for_each_entry(part, [&](Part& part, Entry& entry) {
      entry.given = table_.put(part, entry.word, table_.hash(entry.word), entry.ticket);
    });
  }

  // All parts get about as many words, so the first one shows how much room the others need.
  Status fill_parts() {
    fill(0);
    return parallel_for(kParts - 1, [&](size_t index) {
      const size_t slots = table_.parts_[0].slots.size();
      Part& part = table_.parts_[index + 1];
      if (part.slots.size() < slots) table_.resize(part, slots);
      fill(index + 1);
      return Status();
    });
  }

  void hand_out_tickets(Run& run, SortedRun& sorted) {
    uint32_t new_words = 0;
    for (const Entry& entry : sorted.by_part.entries) {
      run.numbers[entry.ticket - sorted.first_ticket] = entry.given;
      new_words += entry.given == entry.ticket;
    }
    sorted.new_words = new_words;
  }

  void number_tickets(Run& run, SortedRun& sorted) {
    uint32_t number = run.first_number;
    for (uint32_t i = 0, ticket = sorted.first_ticket; i < run.words.size(); ++i, ++ticket) {
      number_of_ticket_[ticket - old_size_] = number;
      number += run.numbers[i] == ticket;
    }
  }

  void replace_tickets(Run& run, SortedRun& sorted) {
    for (uint32_t& number : std::span(run.numbers, run.words.size())) {
      if (number >= old_size_) number = number_of_ticket_[number - old_size_];
    }
    for (Entry& entry : sorted.by_part.entries) {
      entry.given = entry.given == entry.ticket ? run.numbers[entry.ticket - sorted.first_ticket] : kNoKey;
    }
  }

  KeyTable& table_;
  const std::span<Run> runs_;
  const uint32_t old_size_;
  std::vector<SortedRun> sorted_;
  RawVector<uint32_t> number_of_ticket_;
};

Status KeyTable::insert(std::span<Run> runs) {
  size_t incoming = 0;
  for (Run& run : runs) {
    incoming += run.words.size();
    run.first_number = size_;
  }
  if (incoming == 0) return {};
  bloom_filter_.clear();
  if (size_ + incoming > kMostKeys) return fail(ErrorKind::OutOfMemory, "more than ", kMostKeys, " distinct keys");
  TRY(choose_layout(runs, incoming));
  if (!parts_.empty() && incoming >= kParallelWords) return InsertionInParts(*this, runs).insert(incoming);
  for (Run& run : runs) {
    run.first_number = size_;
    parts_.empty() ? insert_directly(run) : insert_hashed(run);
  }
  return {};
}

}  // namespace corvane
