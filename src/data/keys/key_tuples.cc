#include "data/keys/key_tuples.h"

#include "base/bytes.h"
#include "data/bitmap.h"

namespace corvane {
namespace {

constexpr uint8_t kNull = 255, kLongText = 254;
constexpr size_t kNumberRoom = 9, kTextRoom = 5;

uint64_t packed(int64_t value) { return static_cast<uint64_t>(value) << 1 ^ static_cast<uint64_t>(value >> 63); }
uint64_t packed(double value) { return std::byteswap(canonical_bits(value)); }
int64_t unpacked_integer(uint64_t word) { return static_cast<int64_t>(word >> 1 ^ -(word & 1)); }
double unpacked_float(uint64_t word) { return std::bit_cast<double>(std::byteswap(word)); }

// The number of `size` bytes, without a call of memcpy.
uint64_t load_bytes(const char* bytes, size_t size) {
  if (size >= 4) return load<uint32_t>(bytes) | uint64_t{load<uint32_t>(bytes + size - 4)} << 8 * (size - 4);
  uint64_t word = 0;
  while (size-- > 0) word = word << 8 | static_cast<uint8_t>(bytes[size]);
  return word;
}

char* put_number(char* out, uint64_t word) {
  const int size = (64 - std::countl_zero(word) + 7) / 8;
  *out = static_cast<char>(size);
  std::memcpy(out + 1, &word, sizeof word);  // what is too much is written over
  return out + 1 + size;
}

char* put_text(char* out, std::string_view text) {
  if (text.size() < kLongText) {
    *out++ = static_cast<char>(text.size());
  } else {
    *out++ = static_cast<char>(kLongText);
    const auto size = static_cast<uint32_t>(text.size());
    std::memcpy(out, &size, sizeof size);
    out += sizeof size;
  }
  return out + text.copy(out, text.size());
}

char* put(char* out, const ComparableColumn& column, size_t row) {
  if (column.is_null(row)) {
    *out = static_cast<char>(kNull);
    return out + 1;
  }
  switch (column.kind()) {
    case ComparableColumn::Kind::Integer:
      return put_number(out, packed(column.integers()[row]));
    case ComparableColumn::Kind::Float:
      return put_number(out, packed(column.floats()[row]));
    case ComparableColumn::Kind::Bytes:
      return put_text(out, column.bytes(row));
  }
  return out;
}

// Reads one column, and moves the tuples on to behind it.
template <class T>
ArrayPtr take_numbers(std::span<const char*> tuples, T (*unpack)(uint64_t)) {
  Vector<T> values(tuples.size());
  std::optional<Bitmap> valid;
  for (size_t row = 0; row < tuples.size(); ++row) {
    const auto size = static_cast<uint8_t>(*tuples[row]++);
    if (size == kNull) {
      if (!valid) valid.emplace(tuples.size(), true);
      valid->clear(row);
      continue;
    }
    values[row] = unpack(load_bytes(tuples[row], size));
    tuples[row] += size;
  }
  return make_array(arrow::CTypeTraits<T>::type_singleton(), std::move(values),
                    valid ? std::move(*valid).into_buffer() : nullptr);
}

Result<ArrayPtr> take_texts(std::span<const char*> tuples) {
  std::vector<std::string_view> texts(tuples.size());
  for (size_t row = 0; row < tuples.size(); ++row) {
    size_t size = static_cast<uint8_t>(*tuples[row]++);
    if (size == kNull) continue;
    if (size == kLongText) {
      size = load<uint32_t>(tuples[row]);
      tuples[row] += sizeof(uint32_t);
    }
    texts[row] = {tuples[row], size};
    tuples[row] += size;
  }
  return text_array(texts);
}

}  // namespace

uint64_t text_bytes(std::span<const ComparableColumn> columns) {
  uint64_t bytes = 0;
  for (const ComparableColumn& column : columns) {
    if (column.kind() != ComparableColumn::Kind::Bytes) continue;
    for (size_t row = 0; row < column.size(); ++row) bytes += column.is_null(row) ? 0 : column.bytes(row).size();
  }
  return bytes;
}

KeyTuples encode_tuples(std::span<const ComparableColumn> columns) {
  const size_t rows = columns[0].size();
  uint64_t room = text_bytes(columns) + kNumberRoom;
  for (const ComparableColumn& column : columns) {
    room += rows * (column.kind() == ComparableColumn::Kind::Bytes ? kTextRoom : kNumberRoom);
  }
  KeyTuples tuples{RawVector<char>(room, busy_allocator<char>()),
                   RawVector<size_t>(rows + 1, busy_allocator<size_t>())};
  char *const begin = tuples.bytes.data(), *out = begin;
  tuples.ends[0] = 0;
  for (size_t row = 0; row < rows; ++row) {
    for (const ComparableColumn& column : columns) out = put(out, column, row);
    tuples.ends[row + 1] = out - begin;
  }
  return tuples;
}

Result<arrow::ArrayVector> decode_tuples(std::span<const std::string_view> tuples, std::span<const TypePtr> types) {
  std::vector<const char*> places;
  places.reserve(tuples.size());
  for (const std::string_view tuple : tuples) places.push_back(tuple.data());
  arrow::ArrayVector columns;
  for (const TypePtr& type : types) {
    columns.push_back(is_text(*type)                      ? TRY(take_texts(places))
                      : type->id() == arrow::Type::DOUBLE ? take_numbers<double>(places, unpacked_float)
                                                          : take_numbers<int64_t>(places, unpacked_integer));
  }
  return columns;
}

Result<ArrayPtr> text_array(std::span<const std::string_view> texts) {
  Vector<int32_t> ends(texts.size() + 1);
  uint64_t size = 0;
  std::optional<Bitmap> valid;
  for (size_t row = 0; row < texts.size(); ++row) {
    if (!texts[row].data()) {
      if (!valid) valid.emplace(texts.size(), true);
      valid->clear(row);
    }
    size += texts[row].size();
    if (size > INT32_MAX) return fail(ErrorKind::OutOfMemory, "the texts of one batch take more than 2 GiB");
    ends[row + 1] = size;
  }
  const BufferPtr bytes = TRY(allocate<char>(size));
  char* out = bytes->mutable_data_as<char>();
  for (const std::string_view text : texts) out += text.copy(out, text.size());
  return arrow::MakeArray(
      arrow::ArrayData::Make(arrow::utf8(), texts.size(),
                             {valid ? std::move(*valid).into_buffer() : nullptr, to_buffer(std::move(ends)), bytes}));
}

}  // namespace corvane
