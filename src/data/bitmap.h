// One bit for each row of a batch, in whole words.
#pragma once

#include <bit>

#include "base/check.h"
#include "data/arrays.h"

namespace corvane {

// Laid out as Arrow's bitmaps are. The bits behind the last row are always clear.
class Bitmap {
 public:
  static constexpr size_t kAnswersAtOnce = 1024;

  Bitmap(size_t size, bool value);
  // `size` bits, the first of which is bit `offset` of `bits`.
  static Bitmap copy_of(const uint8_t* bits, size_t offset, size_t size);
  // The rows of `array` that are not NULL.
  static Bitmap validity_of(const arrow::Array& array);

  // Bit i is `test(i)`. The answers are gathered as bytes, which the compiler vectorises, and packed afterwards.
  static Bitmap from(size_t size, auto test) {
    return from_blocks(size, [=](size_t first, size_t count, uint8_t* answers) {
      for (size_t i = 0; i < count; ++i) answers[i] = test(first + i);
    });
  }
  // The same for a test in several steps: `fill(first, count, answers)` writes 0 or 1 for each of the next rows, of
  // which there are at most `kAnswersAtOnce`.
  static Bitmap from_blocks(size_t size, auto fill) {
    Bitmap bitmap(size, false);
    for (size_t first = 0; first < size; first += kAnswersAtOnce) {
      alignas(64) uint8_t answers[kAnswersAtOnce];
      const size_t count = std::min(kAnswersAtOnce, size - first);
      fill(first, count, answers);
      pack(answers, count, bitmap.words() + first / 64);
    }
    return bitmap;
  }

  size_t size() const { return size_; }
  uint64_t* words() { return words_.data(); }
  const uint8_t* bytes() const { return reinterpret_cast<const uint8_t*>(words_.data()); }

  bool operator[](size_t row) const {
    DCHECK(row < size_);
    return words_[row / 64] >> row % 64 & 1;
  }
  void set(size_t row) {
    DCHECK(row < size_);
    words_[row / 64] |= uint64_t{1} << row % 64;
  }
  void clear(size_t row) {
    DCHECK(row < size_);
    words_[row / 64] &= ~(uint64_t{1} << row % 64);
  }

  size_t count() const;
  // The set bits, ascending.
  Selection rows() const;

  void invert();
  // `other` has the same size.
  void keep(const Bitmap& other);
  void add(const Bitmap& other);
  void remove(const Bitmap& other);
  // `answers` has a bit for each bit that is set here, and says whether it stays.
  void keep_among(const Bitmap& answers);

  BufferPtr into_buffer() && { return to_buffer(std::move(words_)); }

 private:
  static void pack(uint8_t* answers, size_t count, uint64_t* words);
  void clear_padding();

  Vector<uint64_t> words_;
  size_t size_;
};

// The validity of `array` for another array that has no offset; null when it has no NULLs.
BufferPtr validity_buffer(const arrow::Array& array);

// Ascending.
Selection null_rows(const arrow::Array& array);

}  // namespace corvane
