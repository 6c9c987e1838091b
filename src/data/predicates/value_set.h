// The sets of values that a `ColumnPredicate` asks about, each for one class of column.
#pragma once

#include <unordered_set>

#include "data/bitmap.h"
#include "data/predicates/like_pattern.h"

namespace corvane {

// Each set has `members`, a bit for each row of a plain array of its class (arbitrary for NULL), and `meets`: whether a
// member may lie between two values, both included.

// From `low` to `high`, both included. Integers, booleans, dates and timestamps, or floats.
template <class T>
struct NumberRange {
  T low;
  T high;

  Bitmap members(const arrow::Array& column) const;
  bool meets(T least, T greatest) const { return low <= high && low <= greatest && least <= high; }
  bool covers(T least, T greatest) const { return low <= least && greatest <= high; }
};

template <class T>
class NumberList {
 public:
  // At least one, and no NaN.
  explicit NumberList(std::vector<T> values);

  Bitmap members(const arrow::Array& column) const;
  bool meets(T least, T greatest) const;
  // Ascending, each once.
  const std::vector<T>& values() const { return values_; }

 private:
  static constexpr size_t kFew = 8;

  void make_bits();
  void make_slots();
  size_t home_slot(T value) const;
  bool contains(T value) const;

  std::vector<T> values_;
  // Beyond `kFew` values: of integers that lie close together, one bit for each number from the least on.
  std::vector<uint64_t> bits_;
  // Else a hash table with linear probing. The least value marks an empty slot.
  std::vector<T> slots_;
  int hash_shift_ = 0;
};

// The keys of a join's build side: a bit for each integer between the least and the greatest. Where those lie too far
// apart it is a Bloom filter, for which a few others are members too, so it must never be negated.
class IntegerKeys {
 public:
  // Of arrays without an offset between the key's parts; NULLs are left out.
  explicit IntegerKeys(std::span<const ArrayPtr> pieces);

  Bitmap members(const arrow::Array& column) const;
  bool meets(int64_t least, int64_t greatest) const;
  size_t byte_size() const { return bits_.size() * sizeof(uint32_t); }

 private:
  bool is_dense() const { return hash_shift_ == 0; }
  template <class Stored>
  Bitmap members_of(const arrow::Array& column) const;

  int64_t least_ = INT64_MAX, greatest_ = INT64_MIN;
  Vector<uint32_t> bits_;  // dense: with a clear word at the end, for all integers outside
  int hash_shift_ = 0;
};

// Text or binary, by bytes.
struct TextRange {
  std::string low;                  // included
  std::optional<std::string> high;  // not included

  Bitmap members(const arrow::Array& column) const;
  bool meets(std::string_view least, std::string_view greatest) const;
};

class TextList {
 public:
  explicit TextList(std::vector<std::string> values);
  TextList(TextList&&) = default;

  Bitmap members(const arrow::Array& column) const;
  bool meets(std::string_view least, std::string_view greatest) const;

 private:
  // The bit of a text in `filter_`.
  static uint64_t hash_of(std::string_view text);

  std::vector<std::string> values_;              // ascending
  std::unordered_set<std::string_view> lookup_;  // of `values_`, where they are more than two
  std::vector<uint64_t> filter_;                 // has the bits of all in `lookup_`, and few others
  int filter_shift_ = 0;
  uint64_t lengths_ = 0;  // a bit for each length in `lookup_`, modulo 64, so that few other texts are read at all
};

struct TextPattern {
  LikePattern pattern;

  Bitmap members(const arrow::Array& column) const;
  bool meets(std::string_view least, std::string_view greatest) const;
};

}  // namespace corvane
