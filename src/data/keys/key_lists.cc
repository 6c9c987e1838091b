#include "base/parallel.h"
#include "data/keys/key_table.h"
#include "data/keys/sorted_by_part.h"

namespace corvane {

// The rows are sorted by part first. Then one thread has all rows of a key, and its part of the table in its cache.
class KeyTable::ListsInParts {
 public:
  ListsInParts(KeyTable& table, std::span<const ListedRows> runs, RawVector<uint32_t>& lists)
      : table_(table), runs_(runs), lists_(lists), sorted_(runs.size()) {
    for (const ListedRows& run : runs) rows_ += run.words.size();
  }

  Result<size_t> insert(MemoryReservation& reservation) {
    if (rows_ == 0) return 0;
    lay_out();
    TRY(reservation.grow(rows_ * sizeof(Entry)));
    const bool is_parallel = rows_ >= kParallelWords;
    TRY(parallel_ranges(runs_.size(), is_parallel ? 1 : runs_.size(), [&](size_t begin, size_t end) {
      for (size_t run = begin; run < end; ++run) sorted_[run] = sorted_by_part(runs_[run]);
      return Status();
    }));
    uint64_t bytes = table_.byte_size();
    for (size_t part = 0; part < table_.parts_.size(); ++part) bytes += slots_of(part) * sizeof(Slot);
    TRY(reservation.grow(bytes));
    lists_.resize(rows_ + rows_ / 2);
    longest_.resize(parts_, 1);
    TRY(parallel_ranges(parts_, is_parallel ? 1 : parts_, [&](size_t begin, size_t end) -> Status {
      for (size_t part = begin; part < end; ++part) TRY(is_direct_ ? fill_directly(part) : fill_hashed(part));
      return {};
    }));
    lists_.resize(listed_);
    table_.size_ = keys_;
    return std::ranges::max(longest_);
  }

 private:
  struct [[gnu::packed]] Entry {
    uint64_t word;
    uint32_t row;
  };

  void lay_out() {
    int64_t lowest = INT64_MAX, highest = INT64_MIN;
    for (const ListedRows& run : runs_) {
      lowest = std::min(lowest, run.extremes.first);
      highest = std::max(highest, run.extremes.second);
    }
    const uint64_t spread = static_cast<uint64_t>(highest) - static_cast<uint64_t>(lowest);
    is_direct_ = spread < kElementsPerWord * rows_;
    parts_ = rows_ < kParallelWords ? 1 : kParts;
    if (is_direct_) {
      table_.first_word_ = lowest;
      table_.array_.resize(spread + 2);
      stretch_bits_ = std::bit_width(spread / parts_);
      parts_ = (spread >> stretch_bits_) + 1;
    } else {
      table_.parts_ = std::vector<Part>(parts_);
      is_filtered_ = table_.lay_out_bloom_filter(rows_);
    }
  }

  size_t part_of(uint64_t word) const {
    return is_direct_ ? (word - table_.first_word_) >> stretch_bits_ : table_.part_index(table_.hash(word));
  }

  SortedByPart<Entry, kParts> sorted_by_part(const ListedRows& run) const {
    const auto for_each_entry = [&](auto visit) {
      for (uint32_t i = 0; i < run.words.size(); ++i) {
        visit(Entry{run.words[i], run.first_row + (run.rows.empty() ? i : run.rows[i])});
      }
    };
    return {for_each_entry, [this](const Entry& entry) { return part_of(entry.word); }};
  }

  Status fill_directly(size_t part) {
    uint32_t* const array = table_.array_.data();
    const size_t begin = part << stretch_bits_, end = std::min((part + 1) << stretch_bits_, table_.array_.size() - 1);
    // The last element is for all words that are not there.
    std::fill(array + begin, array + end + (end == table_.array_.size() - 1), kNoKey);
    return list(
        part, [&](uint64_t word) { __builtin_prefetch(array + (word - table_.first_word_)); },
        [&](uint64_t word, auto change) {
          uint32_t& element = array[word - table_.first_word_];
          element = change(element);
        });
  }

  size_t rows_of(size_t part) const {
    size_t rows = 0;
    for (const SortedByPart<Entry, kParts>& run : sorted_) rows += run.count(part);
    return rows;
  }
  // Of a hash table.
  size_t slots_of(size_t part) const {
    const size_t rows = rows_of(part);
    return std::bit_ceil(rows + rows / 4 + 1);
  }

  Status fill_hashed(size_t index) {
    Part& part = table_.parts_[index];
    table_.resize(part, slots_of(index));
    return list(
        index, [&](uint64_t word) { __builtin_prefetch(&part.slots[table_.hash(word) & part.mask]); },
        [&](uint64_t word, auto change) {
          const uint64_t hashed = table_.hash(word);
          Slot& slot = part.slots[position_in(part, word, hashed)];
          slot = {word, change(slot.number)};
          if (is_filtered_) table_.add_to_bloom_filter(hashed);
        });
  }

  // `change_list(word, change)` gives the word the list that `change` makes of its present one.
  Status list(size_t part, auto prefetch, auto change_list) {
    const size_t rows = rows_of(part);
    RawVector<Entry> further(rows + 1);  // rows of a key that has one already
    size_t count = 0;
    for (SortedByPart<Entry, kParts>& run : sorted_) {
      const std::span<const Entry> entries = run.of(part);
      for (size_t i = 0; i < entries.size(); ++i) {
        prefetch(entries[std::min(i + kPrefetchedWords, entries.size() - 1)].word);
        const Entry entry = entries[i];
        change_list(entry.word, [&](uint32_t list) {
          further[count] = entry;
          count += list != kNoKey;
          return std::min(list, entry.row);
        });
      }
    }
    further.resize(count);
    keys_ += rows - count;
    return further.empty() ? Status() : list_further(part, further, change_list);
  }

  // Counts the rows of each list before it writes them side by side.
  Status list_further(size_t part, std::span<const Entry> entries, auto change_list) {
    struct List {
      uint32_t first_row, rows, begin = 0, next = 0;
    };
    std::vector<List> lists;
    for (const Entry& entry : entries) {
      change_list(entry.word, [&](uint32_t list) {
        if (list < kManyRows) {
          lists.push_back({.first_row = list, .rows = 1});
          list = kManyRows + static_cast<uint32_t>(lists.size() - 1);
        }
        ++lists[list - kManyRows].rows;
        return list;
      });
    }
    const uint64_t size = entries.size() + 2 * lists.size();
    uint64_t place = listed_.fetch_add(size);
    if (place + size >= kManyRows)
      return fail(ErrorKind::OutOfMemory, "a join cannot hold so many rows with equal keys");
    for (List& list : lists) {
      list.begin = place;
      list.next = place + 2;
      lists_[place] = list.rows;
      lists_[place + 1] = list.first_row;
      place += 1 + list.rows;
      longest_[part] = std::max(longest_[part], list.rows);
    }
    for (const Entry& entry : entries) {
      change_list(entry.word, [&](uint32_t number) {
        List& list = lists[number - kManyRows];
        lists_[list.next++] = entry.row;
        return list.next == list.begin + 1 + list.rows ? kManyRows + list.begin : number;
      });
    }
    return {};
  }

  KeyTable& table_;
  const std::span<const ListedRows> runs_;
  RawVector<uint32_t>& lists_;
  std::vector<SortedByPart<Entry, kParts>> sorted_;  // by run
  size_t rows_ = 0;
  size_t parts_ = 1;
  bool is_direct_ = false;
  bool is_filtered_ = false;
  int stretch_bits_ = 0;  // of the array, of which each part has a stretch
  std::atomic<uint64_t> listed_ = 0;
  std::atomic<uint32_t> keys_ = 0;
  std::vector<uint32_t> longest_;  // by part
};

Result<size_t> KeyTable::insert_lists(std::span<const ListedRows> runs, RawVector<uint32_t>& lists,
                                      MemoryReservation& reservation) {
  return ListsInParts(*this, runs, lists).insert(reservation);
}

}  // namespace corvane
