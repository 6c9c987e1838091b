#include "data/close_gaps.h"

#include <arrow/util/bit_run_reader.h>

#include <cstring>

#ifdef __BMI2__
#include <immintrin.h>
#endif

#include "base/bytes.h"

namespace corvane {
namespace {

// 0 for a type whose values are not whole bytes of one width.
size_t value_width(const arrow::DataType& type) {
  if (type.id() == arrow::Type::DICTIONARY) return sizeof(uint32_t);
  return arrow::is_primitive(type.id()) ? type.bit_width() / 8 : 0;
}

// The bits of `word` that stand at the set bits of `places`, one behind the other.
uint64_t extract(uint64_t word, uint64_t places) {
#ifdef __BMI2__
  return _pext_u64(word, places);
#else
  uint64_t bits = 0;
  for (int count = 0; places; places &= places - 1, ++count) bits |= (word >> std::countr_zero(places) & 1) << count;
  return bits;
#endif
}

// The validity of the `count` rows whose bit is set.
BufferPtr keep_validity(const arrow::Array& array, const Bitmap& rows, size_t count) {
  if (array.null_count() == 0) return nullptr;
  const Bitmap valid = Bitmap::validity_of(array);
  Vector<uint64_t> words(count / 64 + 2);
  size_t used = 0;
  for (size_t first = 0; first < rows.size(); first += 64) {
    const auto places = load<uint64_t>(rows.bytes() + first / 8);
    const auto bits = extract(load<uint64_t>(valid.bytes() + first / 8), places);
    words[used / 64] |= bits << used % 64;
    words[used / 64 + 1] = used % 64 == 0 ? 0 : bits >> (64 - used % 64);
    used += std::popcount(places);
  }
  return to_buffer(std::move(words));
}

// The values whose bit is set.
template <class T>
Result<BufferPtr> keep_values(const arrow::ArrayData& array, const Bitmap& rows, size_t count) {
  BufferPtr kept = TRY(allocate<T>(count + 1));  // a value that is left out may stand behind the last
  const T* values = array.GetValues<T>(1);
  T* out = kept->mutable_data_as<T>();
  for (size_t first = 0; first < rows.size(); first += 64) {
    const auto word = load<uint64_t>(rows.bytes() + first / 8);
    if (word == UINT64_MAX) {
      std::memcpy(out, values + first, 64 * sizeof(T));
      out += 64;
      continue;
    }
    for (size_t row = first, end = std::min(first + 64, rows.size()); row < end; ++row) {
      *out = values[row];
      out += word >> row % 64 & 1;
    }
  }
  return kept;
}

// What lies between two gaps is copied at once.
Result<arrow::BufferVector> keep_texts(const arrow::ArrayData& array, const Bitmap& rows, size_t count) {
  const auto for_each_run = [&](auto visit) {
    arrow::internal::VisitSetBitRunsVoid(rows.bytes(), 0, rows.size(), visit);
  };
  const int32_t* offsets = array.GetValues<int32_t>(1);
  const uint8_t* stored = array.GetValues<uint8_t>(2, 0);  // null where all texts are empty
  size_t size = 0;
  for_each_run([&](int64_t first, int64_t length) { size += offsets[first + length] - offsets[first]; });

  BufferPtr ends = TRY(allocate<int32_t>(count + 1)), texts = TRY(allocate<uint8_t>(size));
  int32_t *out = ends->mutable_data_as<int32_t>(), position = *out++ = 0;
  for_each_run([&](int64_t first, int64_t length) {
    const int32_t begin = offsets[first], bytes = offsets[first + length] - begin;
    for (int64_t row = 1; row <= length; ++row) *out++ = offsets[first + row] - begin + position;
    std::copy_n(stored + begin, bytes, texts->mutable_data() + position);
    position += bytes;
  });
  return arrow::BufferVector{nullptr, std::move(ends), std::move(texts)};
}

}  // namespace

Result<ArrayPtr> keep(const ArrayPtr& array, const Bitmap& rows) {
  const TypePtr& type = array->type();
  const size_t width = value_width(*type), count = rows.count();
  const bool is_text = arrow::is_binary_like(type->id());
  if (!is_text && width != sizeof(uint32_t) && width != sizeof(uint64_t)) return take(array, rows.rows());

  BufferPtr validity = keep_validity(*array, rows, count);
  arrow::BufferVector buffers(2);
  if (is_text) {
    buffers = TRY(keep_texts(*array->data(), rows, count));
  } else {
    buffers[1] = TRY(width == sizeof(uint32_t) ? keep_values<uint32_t>(*array->data(), rows, count)
                                               : keep_values<uint64_t>(*array->data(), rows, count));
  }
  buffers[0] = std::move(validity);
  const auto kept = arrow::ArrayData::Make(type, count, std::move(buffers));
  kept->dictionary = array->data()->dictionary;
  return arrow::MakeArray(kept);
}

}  // namespace corvane
