// The part of `StoredColumn` that tests many rows without an array of their values.
#include "data/bitmap.h"
#include "storage/on_demand/format/stored_column.h"

#ifdef __AVX2__
#include <immintrin.h>
#endif

namespace corvane {
namespace {

#ifdef __AVX2__
// The rows whose code is a set bit of `passing`. Whole registers are loaded, which the padding of the body allows.
Bitmap rows_with_bytes(const Bitmap& passing, const uint8_t* codes, size_t rows) {
  alignas(32) uint8_t set[32] = {};
  std::memcpy(set, passing.bytes(), std::min<size_t>((passing.size() + 7) / 8, 32));
  const auto both = [](const void* half) { return _mm256_broadcastsi128_si256(load<__m128i>(half)); };
  const __m256i low = both(set), high = both(set + 16), bits = _mm256_set1_epi64x(0x8040201008040201);
  return Bitmap::from_blocks(rows, [=](size_t first, size_t count, uint8_t* answers) {
    for (size_t i = 0; i < count; i += 32) {
      // A code's upper five bits choose a byte of the set, the others a bit of that.
      const auto code = load<__m256i>(codes + first + i);
      const __m256i byte = _mm256_srli_epi16(code, 3) & _mm256_set1_epi8(15);
      const __m256i found = _mm256_blendv_epi8(_mm256_shuffle_epi8(low, byte), _mm256_shuffle_epi8(high, byte), code);
      const __m256i bit = _mm256_shuffle_epi8(bits, code & _mm256_set1_epi8(7));
      const __m256i answer = _mm256_cmpeq_epi8(found & bit, bit) & _mm256_set1_epi8(1);
      std::memcpy(answers + i, &answer, sizeof answer);
    }
  });
}
#endif

// The rows whose code is a set bit of `passing`; nothing where one lies outside.
template <class Code>
std::optional<Bitmap> rows_with(const Bitmap& passing, const uint8_t* stored, size_t rows) {
  const auto code_of = [=](size_t row) { return load<Code>(stored + row * sizeof(Code)); };
  Code greatest = 0;
  for (size_t row = 0; row < rows; ++row) greatest = std::max(greatest, code_of(row));
  if (greatest >= passing.size()) return std::nullopt;

#ifdef __AVX2__
  if constexpr (sizeof(Code) == 1) return rows_with_bytes(passing, stored, rows);
#endif
  const Selection codes = passing.rows();
  if (codes.empty()) return Bitmap(rows, false);
  const Code first = codes.front(), span = codes.back() - codes.front();
  if (span + size_t{1} == codes.size()) {
    return Bitmap::from(rows, [=](size_t row) { return static_cast<Code>(code_of(row) - first) <= span; });
  }
  return Bitmap::from(rows, [=, bits = passing.bytes()](size_t row) -> bool {
    const Code code = code_of(row);
    return bits[code / 8] >> code % 8 & 1;
  });
}

}  // namespace

Result<std::optional<Bitmap>> StoredColumn::passing_by_code(const ColumnPredicate& test, uint32_t first,
                                                            uint32_t count) const {
  const bool is_text = layout_ == Layout::DictionaryTexts;
  if ((!is_text && layout_ != Layout::DictionaryFloats) || test.is_about_null()) return std::nullopt;
  const size_t entries = is_text ? text_count() : data_.size() / 8;
  if (entries == 0 || entries > count) return std::nullopt;

  std::shared_ptr<arrow::ArrayData> dictionary;
  if (is_text) {
    dictionary = text_dictionary();
    if (!dictionary) return std::nullopt;
  } else {
    Vector<double> values(entries);
    std::memcpy(values.data(), data_.data(), data_.size());
    dictionary = make_array(arrow::float64(), std::move(values))->data();
  }
  Bitmap passing(entries + is_text, false);
  for (const uint32_t entry : TRY(test.passing(*arrow::MakeArray(dictionary))).rows()) passing.set(entry + is_text);

  const uint8_t* codes = &values_[first * value_bits_ / 8];
  std::optional<Bitmap> rows = value_bits_ == 8    ? rows_with<uint8_t>(passing, codes, count)
                               : value_bits_ == 16 ? rows_with<uint16_t>(passing, codes, count)
                                                   : rows_with<uint32_t>(passing, codes, count);
  if (rows && has_nulls_) rows->remove(Bitmap::copy_of(null_bits_.data(), first, count));
  return rows;
}

}  // namespace corvane
