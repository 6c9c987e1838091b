// Keys of text or of several columns, as they are hashed, compared and kept: 16 bytes for each value.
//
//              low                  high
//   number     its bits             0
//   to 15 B    bytes 0 to 7         bytes 8 to 14, and the length in the top byte; the rest is zero
//   longer     address of the bytes length, and 0xFF in the top byte
//   NULL       0                    0xFE in the top byte
#pragma once

#include "data/keys/comparable_column.h"

namespace corvane {

struct KeyCell {
  uint64_t low;
  uint64_t high;

  // Memory may be read up to `readable_end`. A long text stays where it is.
  static KeyCell of_text(std::string_view text, const char* readable_end);

  bool is_long() const { return high >= kLongMark; }
  // Of a text. A short one stands in this object.
  std::string_view text() const {
    if (is_long()) return {reinterpret_cast<const char*>(low), high & ~kLongMark};
    return {reinterpret_cast<const char*>(this), high >> 56};
  }

  bool operator==(const KeyCell& other) const {
    return high == other.high && (low == other.low || (is_long() && has_text_of(other)));
  }

 private:
  static constexpr uint64_t kLongMark = uint64_t{0xFF} << 56;

  // Whether two long texts of one length are equal.
  bool has_text_of(const KeyCell& other) const;
};

// Fills `cells` row after row, with one cell for each column. Long texts stay in the columns.
void make_cells(std::span<const ComparableColumn> columns, RowSpan rows, KeyCell* cells);

// One hash for each `width` cells.
void hash_cells(std::span<const KeyCell> cells, size_t width, uint64_t seed, uint64_t* hashes);

// Where the key that `numbers` names among `known` is not the one in `cells`, the number becomes `kNoKey`. Says whether
// all were right.
bool confirm_numbers(std::span<const KeyCell> cells, size_t width, const KeyCell* known, uint32_t* numbers);

size_t long_text_bytes(std::span<const KeyCell> cells);
// Copies the long texts of `cells` to `room`, and points the cells there.
void move_long_texts(std::span<KeyCell> cells, char* room);

}  // namespace corvane
