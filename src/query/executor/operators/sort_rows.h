// The one sort. A key becomes words that compare as its values do; rows are sorted by their first word, and only those
// that tie are asked for the next.
#pragma once

#include "base/bytes.h"
#include "data/keys/comparable_column.h"
#include "data/stream/query_context.h"

namespace corvane {

// What is compared of a key at one time.
struct SortWord {
  bool late;  // sets NULL and the values apart: true for whichever comes last
  uint64_t bits;

  auto operator<=>(const SortWord&) const = default;
};

// One key of a sort: its values, with direction and the place of NULL.
class SortColumn {
 public:
  // A word of a text has seven of its bytes, and then how many were left, or this when there are more.
  static constexpr size_t kBytesPerWord = 7;
  static constexpr uint64_t kGoesOn = kBytesPerWord + 1;

  static Result<SortColumn> of(const ArrayPtr& values, bool descending, std::optional<bool> nulls_first);

  const ComparableColumn& values() const { return values_; }
  bool descending() const { return flip_ != 0; }
  bool has_few_entries() const { return values_.codes() && values_.dictionary_size() <= values_.size() / 4; }
  // A key with this direction and order of NULLs over other values.
  Result<SortColumn> over(const ArrayPtr& values) const { return of(values, descending(), nulls_first_); }

  // Calls `loop` with a function from a row to its word. Texts are read from byte `depth` on.
  void with_words(size_t depth, auto loop) const {
    const auto run = [&](auto bits_of) {
      if (!values_.has_nulls()) {
        return loop([=, late = nulls_first_, flip = flip_](size_t row) { return SortWord{late, bits_of(row) ^ flip}; });
      }
      loop([=, this](size_t row) {
        return values_.is_null(row) ? SortWord{!nulls_first_, 0} : SortWord{nulls_first_, bits_of(row) ^ flip_};
      });
    };
    switch (values_.kind()) {
      case ComparableColumn::Kind::Integer:
        return run([values = values_.integers()](size_t row) { return ordered_word(values[row]); });
      case ComparableColumn::Kind::Float:
        return run([values = values_.floats()](size_t row) { return ordered_word(values[row]); });
      case ComparableColumn::Kind::Bytes:
        if (depth > 0 || !has_few_entries()) {
          return run([this, depth](size_t row) { return text_bits(values_.bytes(row), depth); });
        }
        std::vector<uint64_t> by_entry(values_.dictionary_size());
        for (size_t i = 0; i < by_entry.size(); ++i) by_entry[i] = text_bits(values_.entry_bytes(i), 0);
        return run([bits = by_entry.data(), codes = values_.codes()](size_t row) { return bits[codes[row]]; });
    }
  }

  // Whether the rows that have `word` may still differ in this key.
  bool goes_on(SortWord word) const {
    return values_.kind() == ComparableColumn::Kind::Bytes && word.late == nulls_first_ &&
           ((word.bits ^ flip_) & 0xFF) == kGoesOn;
  }

 private:
  SortColumn(ArrayPtr values, bool descending, bool nulls_first)
      : values_(std::move(values)), flip_(descending ? UINT64_MAX : 0), nulls_first_(nulls_first) {}

  uint64_t text_bits(std::string_view text, size_t depth) const {
    const char* rest = text.data() + depth;
    const size_t left = text.size() - depth, taken = std::min(left, kBytesPerWord);
    uint64_t bytes = 0;
    if (values_.bytes_end() - rest >= 8) [[likely]] {
      bytes = load<uint64_t>(rest) & ((uint64_t{1} << 8 * taken) - 1);
    } else {
      std::memcpy(&bytes, rest, taken);
    }
    return std::byteswap(bytes) | std::min(left, kGoesOn);
  }

  ComparableColumn values_;
  uint64_t flip_;
  bool nulls_first_;
};

struct SortEntry {
  uint64_t bits;
  uint32_t lead;  // compared first: twice the partition, plus `SortWord::late`
  uint32_t row;

  uint32_t partition() const { return lead / 2; }
};

struct SortRequest {
  size_t rows;
  std::vector<SortColumn> keys;
  RowSpan partitions;  // none, or a number for each row that goes before all keys
  // The positions that are wanted. The rows before them are the right ones, in no order but that ties keep theirs.
  size_t begin = 0;
  size_t end = SIZE_MAX;
  bool find_ties = false;
};

struct SortedRows {
  RawVector<SortEntry> entries;  // those behind the wanted ones mean nothing
  Vector<uint8_t> ties;          // if asked for: whether the row at a position equals the one before it in everything
  MemoryReservation reservation;

  Selection rows(size_t begin, size_t end) const;
};

// Stable, and on all cores.
Result<SortedRows> sort_rows(SortRequest request, QueryContext& context);

}  // namespace corvane
