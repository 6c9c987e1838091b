// A radix sort from the most significant end. Each pass moves a range between the result and a spare array, by the
// highest bits in which its entries differ.
#include "query/executor/operators/sort_rows.h"

#include <arrow/compute/api.h>

#include "base/parallel.h"

namespace corvane {
namespace {

constexpr size_t kInsertionEntries = 24;
constexpr size_t kChunkEntries = crossover(1 << 15);
constexpr int kMostDigitBits = 11;
// More places to write to than these, and a pass over memory waits for the address cache.
constexpr int kChunkedDigitBits = 10;
// Texts that agree this far are compared whole.
constexpr size_t kDeepestByte = 9 * SortColumn::kBytesPerWord;

struct Range {
  size_t begin, end;
  size_t size() const { return end - begin; }
};

// Which word the entries of a range hold.
struct Level {
  size_t key = 0;
  size_t depth = 0;
};

struct Digit {
  bool of_lead;
  int shift;
  uint32_t mask;

  size_t operator()(const SortEntry& entry) const { return (of_lead ? entry.lead : entry.bits) >> shift & mask; }
};

unsigned __int128 key_of(const SortEntry& entry) {
  return static_cast<unsigned __int128>(entry.lead) << 64 | entry.bits;
}

// The bits in which any of `entries` differs from `model`.
SortEntry differences(std::span<const SortEntry> entries, const SortEntry& model) {
  SortEntry different = {};
  for (const SortEntry& entry : entries) {
    different.bits |= entry.bits ^ model.bits;
    different.lead |= entry.lead ^ model.lead;
  }
  return different;
}

size_t chunk_count(Range range) { return std::max<size_t>(range.size() / kChunkEntries, 1); }

Status for_each_chunk(Range range, FunctionRef<void(size_t chunk, Range)> visit) {
  const size_t chunks = chunk_count(range);
  if (chunks == 1) return visit(0, range), Status();
  return parallel_for(chunks, [&](size_t chunk) {
    visit(chunk, {range.begin + range.size() * chunk / chunks, range.begin + range.size() * (chunk + 1) / chunks});
    return Status();
  });
}

class Sorter {
 public:
  Sorter(const SortRequest& request, const QueryContext& context, SortedRows& result)
      : request_(request),
        context_(context),
        entries_(result.entries.data()),
        ties_(request.find_ties ? result.ties.data() : nullptr),
        spare_(request.rows > kInsertionEntries ? request.rows : 0) {}

  Status run() {
    const Range all = {0, request_.rows};
    TRY(for_each_chunk(all, [&](size_t, Range chunk) {
      for (size_t row = chunk.begin; row < chunk.end; ++row) {
        entries_[row] = {0, request_.partitions.empty() ? 0 : 2 * request_.partitions[row], static_cast<uint32_t>(row)};
      }
      if (!request_.keys.empty()) load_words(chunk, {});
    }));
    return sort(all, {}, entries_);
  }

 private:
  bool is_wanted(Range range) const { return range.end > request_.begin && range.begin < request_.end; }

  void load_words(Range range, Level level) {
    request_.keys[level.key].with_words(level.depth, [&](auto word_of) {
      for (SortEntry& entry : std::span(entries_ + range.begin, range.size())) {
        const SortWord word = word_of(entry.row);
        entry.bits = word.bits;
        entry.lead = (entry.lead & ~1u) | word.late;
      }
    });
  }

  // Sorts by whole texts, and gives each entry a last word that tells them apart. The texts behind the last one that is
  // wanted share theirs.
  void rank_texts(Range range, const SortColumn& key) {
    const std::span entries(entries_ + range.begin, range.size());
    const auto before = [&](const SortEntry& a, const SortEntry& b) {
      const int order = key.values().bytes(a.row).compare(key.values().bytes(b.row));
      return key.descending() ? order > 0 : order < 0;
    };
    size_t ranked = entries.size();
    if (!std::ranges::is_sorted(entries, before)) {
      const size_t wanted = std::min(request_.end, range.end) - range.begin;
      if (wanted < ranked) {
        std::vector<SortEntry> unordered(entries.begin(), entries.end());
        const auto last = unordered.begin() + wanted - 1;
        std::ranges::nth_element(unordered, last, before);
        const auto behind =
            std::ranges::stable_partition(entries, [&](const SortEntry& entry) { return !before(*last, entry); });
        ranked -= behind.size();
      }
      std::ranges::stable_sort(entries.first(ranked), before);
    }
    entries[0].bits = 0;
    for (size_t i = 1; i < ranked; ++i) {
      entries[i].bits = entries[i - 1].bits + (before(entries[i - 1], entries[i]) << 8);
    }
    for (SortEntry& entry : entries.subspan(ranked)) entry.bits = entries[ranked - 1].bits + (1 << 8);
  }

  // Gives entries that tie at `level` their next word, and says whether there is one.
  Result<bool> advance(Range range, Level& level) {
    const SortEntry& entry = entries_[range.begin];
    if (level.key < request_.keys.size() && request_.keys[level.key].goes_on({(entry.lead & 1) != 0, entry.bits})) {
      level.depth += SortColumn::kBytesPerWord;
    } else {
      level = {level.key + 1, 0};
    }
    if (level.key >= request_.keys.size()) {
      if (ties_) std::fill(ties_ + range.begin + 1, ties_ + range.end, true);
      return false;
    }
    if (level.depth >= kDeepestByte) {
      rank_texts(range, request_.keys[level.key]);
    } else {
      TRY(for_each_chunk(range, [&](size_t, Range chunk) { load_words(chunk, level); }));
    }
    return true;
  }

  Status move_home(Range range, const SortEntry* from) {
    if (from == entries_) return {};
    return for_each_chunk(
        range, [&](size_t, Range chunk) { std::copy(from + chunk.begin, from + chunk.end, entries_ + chunk.begin); });
  }

  Result<SortEntry> find_differences(Range range, const SortEntry* from) const {
    if (chunk_count(range) == 1) return differences({from + range.begin, range.size()}, from[range.begin]);
    std::vector<SortEntry> by_chunk(chunk_count(range));
    TRY(for_each_chunk(range, [&](size_t chunk, Range part) {
      by_chunk[chunk] = differences({from + part.begin, part.size()}, from[range.begin]);
    }));
    return differences(by_chunk, {});
  }

  // `range` lies in `from`, and ends up in the result.
  Status sort(Range range, Level level, SortEntry* from) {
    if (range.begin >= request_.end) return {};
    if (range.size() <= 1 || !is_wanted(range)) return move_home(range, from);
    SortEntry different;
    while (key_of(different = TRY(find_differences(range, from))) == 0) {
      TRY(move_home(range, std::exchange(from, entries_)));
      if (!TRY(advance(range, level))) return {};
    }
    if (range.size() <= kInsertionEntries) return finish(range, level, from);

    const bool chunked = chunk_count(range) > 1;
    if (chunked) TRY(context_.check_cancelled());
    const uint64_t varying = different.lead ? different.lead : different.bits;
    const int top = std::bit_width(varying);
    const int bits = std::min({chunked ? kChunkedDigitBits : kMostDigitBits,
                               static_cast<int>(std::bit_width(range.size())), top - std::countr_zero(varying)});
    SortEntry* to = from == entries_ ? spare_.data() : entries_;
    const std::vector<uint32_t> ends =
        TRY(distribute(range, {different.lead != 0, top - bits, (1u << bits) - 1}, from, to));
    if (!chunked) return sort_buckets(range.begin, ends, level, to);
    return parallel_for(ends.size(), [&](size_t bucket) {
      return sort({bucket ? ends[bucket - 1] : range.begin, ends[bucket]}, level, to);
    });
  }

  // Moves the entries into one bucket for each value of `digit`, and says where these end.
  Result<std::vector<uint32_t>> distribute(Range range, Digit digit, const SortEntry* from, SortEntry* to) const {
    const size_t buckets = digit.mask + 1, chunks = chunk_count(range);
    std::vector<uint32_t> next(chunks * buckets);
    TRY(for_each_chunk(range, [&, digit](size_t chunk, Range part) {
      uint32_t* counts = &next[chunk * buckets];
      for (size_t i = part.begin; i < part.end; ++i) ++counts[digit(from[i])];
    }));
    uint32_t position = range.begin;
    for (size_t bucket = 0; bucket < buckets; ++bucket) {
      for (size_t chunk = 0; chunk < chunks; ++chunk)
        position += std::exchange(next[chunk * buckets + bucket], position);
    }
    TRY(for_each_chunk(range, [&](size_t chunk, Range part) {
      const Digit digit_of = digit;
      uint32_t* places = &next[chunk * buckets];
      for (size_t i = part.begin; i < part.end; ++i) to[places[digit_of(from[i])]++] = from[i];
    }));
    next.erase(next.begin(), next.end() - buckets);
    return next;
  }

  // Small buckets that lie side by side are finished together.
  Status sort_buckets(size_t begin, std::span<const uint32_t> ends, Level level, SortEntry* from) {
    size_t unfinished = begin;
    for (const uint32_t end : ends) {
      if (end - begin > kInsertionEntries) {
        TRY(finish({unfinished, begin}, level, from));
        TRY(sort({begin, end}, level, from));
        unfinished = end;
      }
      begin = end;
    }
    return finish({unfinished, begin}, level, from);
  }

  // For a range in which no entry is far from its place.
  Status finish(Range range, Level level, const SortEntry* from) {
    if (!is_wanted(range)) return range.begin < request_.end ? move_home(range, from) : Status();
    for (size_t i = range.begin; i < range.end; ++i) {
      const SortEntry entry = from[i];
      size_t place = i;
      for (; place > range.begin && key_of(entry) < key_of(entries_[place - 1]); --place) {
        entries_[place] = entries_[place - 1];
      }
      entries_[place] = entry;
    }
    for (size_t begin = range.begin, end; begin < range.end; begin = end) {
      for (end = begin + 1; end < range.end && key_of(entries_[end]) == key_of(entries_[begin]);) ++end;
      if (end - begin > 1) TRY(sort({begin, end}, level, entries_));
    }
    return {};
  }

  const SortRequest& request_;
  const QueryContext& context_;
  SortEntry* const entries_;
  uint8_t* const ties_;
  RawVector<SortEntry> spare_;
};

// Dictionary-encoded text with few entries as their ranks, which take one word each.
Result<SortColumn> with_ranks(const SortColumn& key, QueryContext& context) {
  const ComparableColumn& values = key.values();
  if (!key.has_few_entries()) return key;
  const auto& encoded = static_cast<const arrow::DictionaryArray&>(*values.array());
  const SortColumn entries = TRY(SortColumn::of(encoded.dictionary(), false, {}));
  const SortedRows sorted =
      TRY(sort_rows({.rows = values.dictionary_size(), .keys = {entries}, .find_ties = true}, context));
  Vector<int64_t> ranks(values.dictionary_size());
  for (size_t i = 0, rank = 0; i < ranks.size(); ++i) ranks[sorted.entries[i].row] = rank += !sorted.ties[i];
  return key.over(TRY(arrow::compute::Take(*make_array(arrow::int64(), std::move(ranks)), *encoded.indices(),
                                           arrow::compute::TakeOptions::NoBoundsCheck())));
}

}  // namespace

Result<SortColumn> SortColumn::of(const ArrayPtr& values, bool descending, std::optional<bool> nulls_first) {
  return SortColumn(TRY(comparable(values)), descending, nulls_first.value_or(descending));
}

Selection SortedRows::rows(size_t begin, size_t end) const {
  Selection rows(end - begin);
  for (size_t i = begin; i < end; ++i) rows[i - begin] = entries[i].row;
  return rows;
}

Result<SortedRows> sort_rows(SortRequest request, QueryContext& context) {
  SortedRows result{.reservation = MemoryReservation(context.budget)};
  const uint64_t entry_bytes = request.rows * sizeof(SortEntry);
  TRY(result.reservation.grow(2 * entry_bytes + (request.find_ties ? request.rows : 0)));
  for (SortColumn& key : request.keys) key = TRY(with_ranks(key, context));
  result.entries.resize(request.rows);
  if (request.find_ties) result.ties.resize(request.rows);
  TRY(Sorter(request, context, result).run());
  result.reservation.shrink(entry_bytes);
  return result;
}

}  // namespace corvane
