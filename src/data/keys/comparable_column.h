// Columns as keys and sorts read them. Every type is brought to one of three kinds that compare as it does.
#pragma once

#include <arrow/util/binary_view_util.h>
#include <arrow/util/bit_util.h>

#include <bit>
#include <limits>

#include "data/arrays.h"

namespace corvane {

// Booleans, dates and bare NULLs as Int64, vectors as Binary. Anything else is as it was.
Result<ArrayPtr> comparable(const ArrayPtr& array);

// The bits of a float, the same for 0.0 and -0.0 and for every NaN.
inline uint64_t canonical_bits(double value) {
  // On integers, because the compiler does not vectorise a choice between floats.
  constexpr auto kInfinity = std::bit_cast<int64_t>(std::numeric_limits<double>::infinity());
  constexpr auto kNaN = std::bit_cast<int64_t>(std::numeric_limits<double>::quiet_NaN());
  const auto bits = std::bit_cast<int64_t>(value + 0.0);
  return (bits & INT64_MAX) > kInfinity ? kNaN : bits;
}

// Words that compare as the numbers do, with NaN above all.
inline uint64_t ordered_word(int64_t value) {
  return static_cast<uint64_t>(value) ^ uint64_t { 1 } << 63;
}
inline uint64_t ordered_word(double value) {
  const uint64_t bits = canonical_bits(value);
  return bits ^ (static_cast<uint64_t>(static_cast<int64_t>(bits) >> 63) | uint64_t{1} << 63);
}

// The rows of an array that `comparable` has given.
class ComparableColumn {
 public:
  enum class Kind : uint8_t { Integer, Float, Bytes };

  explicit ComparableColumn(ArrayPtr array);

  const ArrayPtr& array() const { return array_; }
  Kind kind() const { return kind_; }
  size_t size() const { return array_->length(); }

  bool has_nulls() const { return validity_; }
  bool is_null(size_t row) const { return validity_ && !arrow::bit_util::GetBit(validity_, first_bit_ + row); }

  const int64_t* integers() const { return static_cast<const int64_t*>(values_); }
  const double* floats() const { return static_cast<const double*>(values_); }

  // Of a column of numbers: words that are equal where these are. `room` holds them unless they are the values.
  std::span<const uint64_t> words(RawVector<uint64_t>& room) const {
    if (kind_ == Kind::Integer) return {static_cast<const uint64_t*>(values_), size()};
    room.resize(size());
    std::transform(floats(), floats() + room.size(), room.begin(), canonical_bits);
    return room;
  }

  // Null unless the column is dictionary-encoded text.
  const uint32_t* codes() const { return codes_; }
  size_t dictionary_size() const { return array_->data()->dictionary->length; }

  // Of a row that is not NULL.
  std::string_view bytes(size_t row) const { return entry_bytes(codes_ ? codes_[row] : row); }
  std::string_view entry_bytes(size_t entry) const {
    if (views_) [[unlikely]]
      return arrow::util::FromBinaryView(views_[entry], &array_->data()->buffers[2]);
    return {static_cast<const char*>(values_) + offsets_[entry],
            static_cast<size_t>(offsets_[entry + 1] - offsets_[entry])};
  }
  // How far memory may be read behind any of `bytes`.
  const char* bytes_end() const { return bytes_end_; }

 private:
  ArrayPtr array_;
  Kind kind_;
  const uint8_t* validity_ = nullptr;
  size_t first_bit_;
  const void* values_ = nullptr;
  const uint32_t* codes_ = nullptr;
  const int32_t* offsets_ = nullptr;
  const arrow::BinaryViewType::c_type* views_ = nullptr;
  const char* bytes_end_ = nullptr;
};
using ComparableColumns = std::vector<ComparableColumn>;

// Where logical types are given, a column of another one equals nothing: it comes as NULLs.
Result<ComparableColumns> comparable_columns(const arrow::ArrayVector& columns, std::span<const TypePtr> types = {});

// Whether each key of these types is one number.
inline bool are_numbers(std::span<const TypePtr> types) {
  return types.size() == 1 && (arrow::is_primitive(types[0]->id()) || types[0]->id() == arrow::Type::NA);
}

}  // namespace corvane
