#include "storage/on_demand/format/column_encoding.h"

#include <arrow/util/bitmap_ops.h>

#include <cmath>

#include "data/bitmap.h"
#include "data/keys/key_table.h"
#include "data/vector_codec.h"

namespace corvane {
namespace {

constexpr size_t kFewestRowsToEncode = 16;
constexpr int kWidestPacking = 47;
constexpr size_t kFewestRowsToCodeFloats = crossover(32'768);
constexpr size_t kFloatSample = 4096;
constexpr size_t kMostDictionaryFloats = 65'536;
constexpr int64_t kFewestRowsToCodeText = crossover(1000);
// Finding a known text costs far less than adding it again, so text is numbered in slices that begin this short.
constexpr int64_t kFirstTextSlice = crossover(1024);

// An encoding has to save three tenths of the plain payload.
bool saves_enough(uint64_t size, uint64_t plain_size) { return size < 7 * plain_size / 10; }

void begin_payload(ColumnEncoding encoding, uint64_t rows, ByteWriter& out) {
  out.write<uint8_t>(std::to_underlying(encoding));
  out.write<uint64_t>(rows);
}

// Appends `value_at(0)` to `value_at(count - 1)`, each as a `T`.
template <class T>
void write_each(size_t count, auto value_at, ByteWriter& out) {
  uint8_t* target = out.extend(count * sizeof(T));
  for (size_t i = 0; i < count; ++i) {
    const T value = value_at(i);
    std::memcpy(target + i * sizeof(T), &value, sizeof(T));
  }
}

template <class T>
void write_all(std::span<const T> values, ByteWriter& out) {
  out.bytes(Bytes(reinterpret_cast<const uint8_t*>(values.data()), values.size_bytes()));
}

// Appends the value, as a `T`, and the length of each run.
template <class T>
void write_runs(size_t rows, auto value_at, ByteWriter& out) {
  for (size_t first = 0, end; first < rows; first = end) {
    for (end = first + 1; end < rows && value_at(end) == value_at(first);) ++end;
    out.write<T>(value_at(first));
    out.write<uint32_t>(end - first);
  }
}

// The values as `T`, with zero in NULL rows: those of the array itself where they are that already, else in `copy`.
template <class T, class Stored = T>
std::span<const T> with_zeros(const arrow::Array& array, Vector<T>& copy) {
  const std::span<const Stored> values = values_of<Stored>(array);
  if constexpr (std::same_as<T, Stored>) {
    if (array.null_count() == 0) return values;
  }
  copy.assign(values.begin(), values.end());
  for (const uint32_t row : null_rows(array)) copy[row] = 0;
  return copy;
}

void write_booleans(const arrow::Array& array, ByteWriter& out) {
  const size_t rows = array.length(), bytes = (rows + 7) / 8;
  Bitmap bits = Bitmap::copy_of(array.data()->buffers[1]->data(), array.offset(), rows);
  bits.keep(Bitmap::validity_of(array));
  size_t runs = 1;
  for (size_t first = 0; first + 1 < rows; first += 64) {
    const uint64_t word = bits.words()[first / 64], next = first + 64 < rows && bits[first + 64];
    const uint64_t changes = word ^ (word >> 1 | next << 63);
    runs += std::popcount(changes << (64 - std::min<size_t>(64, rows - 1 - first)));
  }
  if (rows < kFewestRowsToEncode || !saves_enough(16 + 5 * runs, 8 + bytes)) {
    begin_payload(ColumnEncoding::Plain, rows, out);
    return out.bytes(Bytes(bits.bytes(), bytes));
  }
  begin_payload(ColumnEncoding::RleBool, rows, out);
  out.write<uint64_t>(runs);
  write_runs<uint8_t>(
      rows, [&](size_t row) { return bits[row]; }, out);
}

void write_packed(std::span<const int64_t> values, int64_t base, int width, ByteWriter& out) {
  begin_payload(ColumnEncoding::BitPackInt64, values.size(), out);
  out.write<uint8_t>(width);
  out.write<int64_t>(base);
  // Each value stores a whole word, of which the next overwrites all that is not yet complete.
  const size_t size = (values.size() * width + 7) / 8;
  uint8_t* target = out.extend(size + sizeof(uint64_t));
  uint64_t pending = 0;
  size_t pending_bits = 0;
  for (const int64_t value : values) {
    pending |= static_cast<uint64_t>(value - base) << pending_bits;
    std::memcpy(target, &pending, sizeof pending);
    pending_bits += width;
    target += pending_bits / 8;
    pending >>= pending_bits / 8 * 8;
    pending_bits %= 8;
  }
  out.truncate(out.size() - sizeof(uint64_t));
}

void write_integers(std::span<const int64_t> values, ByteWriter& out) {
  const size_t rows = values.size();
  if (rows >= kFewestRowsToEncode) {
    int64_t least = values[0], greatest = values[0];
    size_t runs = 1;
    for (size_t row = 1; row < rows; ++row) {
      least = std::min(least, values[row]);
      greatest = std::max(greatest, values[row]);
      runs += values[row] != values[row - 1];
    }
    const int width = std::bit_width(static_cast<uint64_t>(greatest) - static_cast<uint64_t>(least));
    const uint64_t runs_size = 16 + 12 * runs, packed_size = 17 + (rows * width + 7) / 8, plain_size = 8 + 8 * rows;
    if (width > 0 && width <= kWidestPacking && packed_size < runs_size && saves_enough(packed_size, plain_size)) {
      return write_packed(values, least, width, out);
    }
    if (saves_enough(runs_size, plain_size)) {
      begin_payload(ColumnEncoding::RleInt64, rows, out);
      out.write<uint64_t>(runs);
      return write_runs<int64_t>(
          rows, [&](size_t row) { return values[row]; }, out);
    }
  }
  begin_payload(ColumnEncoding::Plain, rows, out);
  write_all(values, out);
}

// `keys` plus `first_code`, each `width` bytes wide.
void write_codes(RowSpan keys, uint32_t first_code, size_t width, ByteWriter& out) {
  const auto code_at = [keys = keys.data(), first_code](size_t row) { return keys[row] + first_code; };
  if (width == 1) return write_each<uint8_t>(keys.size(), code_at, out);
  if (width == 2) return write_each<uint16_t>(keys.size(), code_at, out);
  write_each<uint32_t>(keys.size(), code_at, out);
}

Result<bool> try_write_float_dictionary(std::span<const double> values, ByteWriter& out) {
  const size_t rows = values.size();
  if (rows < kFewestRowsToCodeFloats) return false;
  // By bit pattern, so that -0.0 and every NaN come back as they were.
  const std::span patterns(reinterpret_cast<const uint64_t*>(values.data()), rows);
  KeyTable entries;
  RawVector<uint32_t> codes(rows);
  for (size_t first = 0; first < rows; first += kFloatSample) {
    KeyTable::Run run{patterns.subspan(first, std::min(kFloatSample, rows - first)), &codes[first]};
    TRY(entries.insert({&run, 1}));
    if (entries.size() > (first == 0 ? kFloatSample / 2 : kMostDictionaryFloats)) return false;
  }
  const size_t width = entries.size() <= 256 ? 1 : 2;
  if (!saves_enough(13 + 8 * entries.size() + rows * width, 8 + 8 * rows)) return false;

  RawVector<double> dictionary(entries.size());
  for (size_t row = 0; row < rows; ++row) dictionary[codes[row]] = values[row];
  begin_payload(ColumnEncoding::FloatDict, rows, out);
  out.write<uint32_t>(dictionary.size());
  out.write<uint8_t>(width);
  write_codes(codes, 0, width, out);
  write_all<double>(dictionary, out);
  return true;
}

Status write_floats(std::span<const double> values, bool may_narrow, ByteWriter& out) {
  if (TRY(try_write_float_dictionary(values, out))) return {};
  const auto is_single = [](double value) { return static_cast<float>(value) == value || std::isnan(value); };
  if (may_narrow && std::ranges::all_of(values, is_single)) {
    begin_payload(ColumnEncoding::Float32, values.size(), out);
    write_each<float>(
        values.size(), [&](size_t row) { return values[row]; }, out);
  } else {
    begin_payload(ColumnEncoding::Plain, values.size(), out);
    write_all(values, out);
  }
  return {};
}

// The offsets, the length and the bytes.
void write_texts(const arrow::Array& array, ByteWriter& out) {
  const auto& texts = static_cast<const arrow::BinaryArray&>(array);
  const size_t rows = texts.length();
  if (std::ranges::all_of(null_rows(texts), [&](uint32_t row) { return texts.value_length(row) == 0; })) {
    const int32_t* offsets = texts.raw_value_offsets();
    const int32_t start = offsets[0];
    write_each<uint32_t>(
        rows + 1, [=](size_t i) { return offsets[i] - start; }, out);
    out.write<uint64_t>(offsets[rows] - start);
    return out.bytes(Bytes(texts.raw_data() + start, offsets[rows] - start));
  }
  // Arrow lets a NULL row have bytes; the file does not.
  const auto text_at = [&](size_t row) { return texts.IsValid(row) ? texts.GetView(row) : std::string_view(); };
  uint32_t size = 0;
  write_each<uint32_t>(
      rows + 1, [&](size_t i) { return i == 0 ? 0 : size += text_at(i - 1).size(); }, out);
  out.write<uint64_t>(size);
  for (size_t row = 0; row < rows; ++row) out.bytes(text_at(row));
}

void write_dictionary_texts(const arrow::DictionaryArray& encoded, ByteWriter& out) {
  const size_t entries = encoded.dictionary()->length();
  const size_t width = entries <= UINT8_MAX ? 1 : entries <= UINT16_MAX ? 2 : 4;
  begin_payload(width == 4 ? ColumnEncoding::Plain : ColumnEncoding::StringDict, encoded.length(), out);
  out.write<uint64_t>(entries + 1);
  if (width != 4) out.write<uint8_t>(width);
  static_assert(kNoKey + 1 == 0, "the key of a NULL row becomes code 0");
  write_codes(values_of<uint32_t>(encoded), 1, width, out);
  write_texts(*encoded.dictionary(), out);
}

Status write_vectors(const arrow::Array& vectors, ByteWriter& out) {
  const VectorType& type = *as_vector_type(*vectors.type());
  const size_t rows = type.dimension() == 0 ? 0 : vectors.length();
  begin_payload(ColumnEncoding::Plain, rows, out);
  out.write<uint32_t>(type.dimension());
  if (rows == 0) return {};

  const Bytes first = vector_payload(vectors, 0);
  uint8_t* payloads = out.extend(rows * first.size());
  std::memcpy(payloads, first.data(), rows * first.size());
  if (vectors.null_count() == 0) return {};
  ByteWriter zeros;
  TRY(encode_quantized_vector(type.codec(), std::vector<float>(type.dimension()), zeros));
  for (const uint32_t row : null_rows(vectors)) std::ranges::copy(zeros.view(), payloads + row * first.size());
  return {};
}

}  // namespace

Result<ArrayPtr> dictionary_encoded(const arrow::ArrayVector& pieces) {
  RowKeys texts({arrow::utf8()}, KeyEquality::Comparison);
  Selection keys;
  arrow::ArrayVector entries;
  int64_t slice_rows = kFirstTextSlice;
  for (const ArrayPtr& piece : pieces) {
    for (int64_t first = 0; first < piece->length(); slice_rows = std::min(8 * slice_rows, 2 * kBatchRows)) {
      const ArrayPtr slice = piece->Slice(first, slice_rows);
      const KeyBatch numbered = TRY(texts.insert({slice}));
      keys.insert(keys.end(), numbered.numbers.begin(), numbered.numbers.end());
      if (!numbered.first_rows.empty()) entries.push_back(TRY(take(slice, numbered.first_rows)));
      first += slice->length();
    }
  }
  const size_t rows = keys.size();
  Bitmap valid = Bitmap::from(rows, [keys = keys.data()](size_t row) { return keys[row] != kNoKey; });
  const auto encoded = arrow::ArrayData::Make(dictionary_text_type(), rows,
                                              {std::move(valid).into_buffer(), to_buffer(std::move(keys))});
  encoded->dictionary = TRY(plain(TRY(concatenate(arrow::utf8(), entries))))->data();
  return arrow::MakeArray(encoded);
}

Result<bool> pays_to_code(const arrow::ArrayVector& pieces) {
  int64_t rows = 0;
  for (const ArrayPtr& piece : pieces) rows += piece->length();
  if (rows < kFewestRowsToCodeText) return false;
  const ArrayPtr encoded = TRY(dictionary_encoded(pieces));
  const arrow::StringArray entries(encoded->data()->dictionary);
  int64_t plain_size = 4 * (rows + 1);
  for (const uint32_t key : values_of<uint32_t>(*encoded)) plain_size += key == kNoKey ? 0 : entries.value_length(key);
  const int64_t encoded_size = 4 * rows + 4 * (entries.length() + 1) + entries.total_values_length();
  return encoded_size + 8 < 9 * plain_size / 10;
}

Status write_column_encoded(const arrow::Array& values, ColumnType type, bool width_fidelity, ByteWriter& out) {
  if (type == ColumnType::Null) {
    if (values.null_count() < values.length()) return invalid_input("a column of type Null holds no values");
    begin_payload(ColumnEncoding::Plain, values.length(), out);
    out.zeros(values.length() * sizeof(int64_t));
    return {};
  }
  switch (info(type).storage) {
    case StorageClass::Bool:
      write_booleans(values, out);
      return {};
    case StorageClass::Int64: {
      Vector<int64_t> copy;
      write_integers(type == ColumnType::Date ? with_zeros<int64_t, int32_t>(values, copy) : with_zeros(values, copy),
                     out);
      return {};
    }
    case StorageClass::Float64: {
      Vector<double> copy;
      return write_floats(with_zeros(values, copy), width_fidelity && type == ColumnType::Float32, out);
    }
    case StorageClass::Vector:
      return write_vectors(values, out);
    default:
      if (type == ColumnType::StringDict) {
        write_dictionary_texts(static_cast<const arrow::DictionaryArray&>(values), out);
      } else {
        begin_payload(ColumnEncoding::Plain, values.length(), out);
        write_texts(values, out);
      }
      return {};
  }
}

}  // namespace corvane
