#include "data/bitmap.h"

#include <arrow/util/bitmap_ops.h>

#include "base/bytes.h"

#ifdef __AVX2__
#include <immintrin.h>
#endif

namespace corvane {
namespace {

// 64 bytes, each 0 or 1, as bits.
uint64_t pack_word(const uint8_t* answers) {
  uint64_t word = 0;
#ifdef __AVX2__
  for (int half = 0; half < 2; ++half) {
    const auto top_bits = _mm256_slli_epi16(load<__m256i>(answers + 32 * half), 7);
    word |= uint64_t{static_cast<uint32_t>(_mm256_movemask_epi8(top_bits))} << 32 * half;
  }
#else
  for (int byte = 0; byte < 8; ++byte) {
    word |= load<uint64_t>(answers + 8 * byte) * 0x0102040810204080 >> 56 << 8 * byte;
  }
#endif
  return word;
}

// The low bits of `bits`, laid into the places of the set bits of `places`.
uint64_t deposit(uint64_t bits, uint64_t places) {
#ifdef __BMI2__
  return _pdep_u64(bits, places);
#else
  uint64_t word = 0;
  for (; places; places &= places - 1, bits >>= 1) word |= (bits & 1) << std::countr_zero(places);
  return word;
#endif
}

}  // namespace

Bitmap::Bitmap(size_t size, bool value) : words_((size + 63) / 64), size_(size) {
  if (value) invert();
}

Bitmap Bitmap::copy_of(const uint8_t* bits, size_t offset, size_t size) {
  Bitmap bitmap(size, false);
  if (size > 0) arrow::internal::CopyBitmap(bits, offset, size, reinterpret_cast<uint8_t*>(bitmap.words()), 0);
  bitmap.clear_padding();
  return bitmap;
}

Bitmap Bitmap::validity_of(const arrow::Array& array) {
  if (array.null_bitmap_data()) return copy_of(array.null_bitmap_data(), array.offset(), array.length());
  return Bitmap(array.length(), array.type_id() != arrow::Type::NA);
}

void Bitmap::pack(uint8_t* answers, size_t count, uint64_t* words) {
  const size_t word_count = (count + 63) / 64;
  std::fill(answers + count, answers + 64 * word_count, 0);
  for (size_t i = 0; i < word_count; ++i) words[i] = pack_word(answers + 64 * i);
}

void Bitmap::clear_padding() {
  if (size_ % 64 != 0) words_.back() &= (uint64_t{1} << size_ % 64) - 1;
}

size_t Bitmap::count() const {
  size_t count = 0;
  for (const uint64_t word : words_) count += std::popcount(word);
  return count;
}

Selection Bitmap::rows() const { return size_ == 0 ? Selection() : set_bits(bytes(), 0, size_); }

void Bitmap::invert() {
  for (uint64_t& word : words_) word = ~word;
  clear_padding();
}

void Bitmap::keep(const Bitmap& other) {
  DCHECK(size_ == other.size_);
  std::ranges::transform(words_, other.words_, words(), std::bit_and());
}

void Bitmap::add(const Bitmap& other) {
  DCHECK(size_ == other.size_);
  std::ranges::transform(words_, other.words_, words(), std::bit_or());
}

void Bitmap::remove(const Bitmap& other) {
  DCHECK(size_ == other.size_);
  std::ranges::transform(words_, other.words_, words(), [](uint64_t mine, uint64_t theirs) { return mine & ~theirs; });
}

void Bitmap::keep_among(const Bitmap& answers) {
  DCHECK(answers.size_ == count());
  size_t used = 0;
  for (uint64_t& word : words_) {
    if (word == 0) continue;
    const size_t count = std::popcount(word), shift = used % 64;
    uint64_t bits = answers.words_[used / 64] >> shift;
    if (shift + count > 64) bits |= answers.words_[used / 64 + 1] << (64 - shift);
    word = deposit(bits, word);
    used += count;
  }
}

BufferPtr validity_buffer(const arrow::Array& array) {
  if (array.null_count() == 0) return nullptr;
  if (array.offset() == 0 && array.null_bitmap()) return array.null_bitmap();
  return Bitmap::validity_of(array).into_buffer();
}

Selection null_rows(const arrow::Array& array) {
  if (array.null_count() == 0) return {};
  Bitmap nulls = Bitmap::validity_of(array);
  nulls.invert();
  return nulls.rows();
}

}  // namespace corvane
