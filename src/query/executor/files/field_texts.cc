#include "query/executor/files/field_texts.h"

#include "base/bytes.h"
#include "base/unicode.h"
#include "data/bitmap.h"
#include "data/keys/key_table.h"

namespace corvane {
namespace {

using FieldSpan = std::span<const Field>;
using Built = std::expected<ArrayPtr, size_t>;

// So many rows show whether there are few values: of 2,000 different ones, about 240 would be among them.
constexpr size_t kTrialRows = 256;
constexpr size_t kMostInTrial = 240;
constexpr size_t kMostValues = crossover(2048);

bool is_null(const Field& field) { return field.form == Field::Form::Null; }

BufferPtr validity_of(FieldSpan fields, bool has_nulls) {
  if (!has_nulls) return nullptr;
  return Bitmap::from(fields.size(), [&](size_t row) { return !is_null(fields[row]); }).into_buffer();
}

Built plain_texts(FieldSpan fields) {
  Vector<int32_t> offsets(fields.size() + 1);
  size_t size = offsets[0] = 0;
  bool has_nulls = false;
  for (size_t row = 0; row < fields.size(); ++row) {
    size += fields[row].size;
    if (size > INT32_MAX) return std::unexpected(row);
    offsets[row + 1] = size;
    has_nulls |= is_null(fields[row]);
  }
  Vector<char> bytes(size + kFieldPadding);
  char* out = bytes.data();
  for (const Field field : fields) {
    // A copy of fixed length is one instruction, and the next text overwrites what was too much.
    field.size <= kFieldPadding ? std::memcpy(out, field.data, kFieldPadding)
                                : std::memcpy(out, field.data, field.size);
    out += field.size;
  }
  bytes.resize(size);

  if (const std::string_view all(bytes.data(), size); !is_ascii(all)) {
    const auto begins_inside_character = [](const Field& field) {
      return field.size && is_utf8_continuation(*field.data);
    };
    if (!is_valid_utf8(all) || std::ranges::any_of(fields, begins_inside_character)) {
      return std::unexpected(std::ranges::find_if_not(fields, is_valid_utf8, &Field::text) - fields.begin());
    }
  }
  return std::make_shared<arrow::StringArray>(fields.size(), to_buffer(std::move(offsets)), to_buffer(std::move(bytes)),
                                              validity_of(fields, has_nulls), arrow::kUnknownNullCount);
}

// Numbers a few different texts.
class SmallDictionary {
 public:
  // For `most` values, and those of one trial more.
  explicit SmallDictionary(size_t most)
      : slots_(std::bit_ceil(8 * std::max(most, kTrialRows)), kFree), shift_(std::countl_zero(slots_.size() - 1)) {}

  FieldSpan values() const { return values_; }

  uint32_t number(const Field& field) {
    const Outline outline = outline_of(field);
    uint64_t hash = folded_product(outline.head ^ seed_, (outline.tail + field.size) ^ kHashMultiplier);
    for (size_t at = 8; at + 8 < field.size; at += 8)
      hash = folded_product(hash ^ load<uint64_t>(field.data + at), kHashMultiplier);
    for (size_t slot = hash * kHashMultiplier >> shift_;; slot = (slot + 1) & (slots_.size() - 1)) {
      const uint16_t number = slots_[slot];
      if (number == kFree) [[unlikely]] {
        outlines_.push_back(outline);
        values_.push_back(field);
        return slots_[slot] = values_.size() - 1;
      }
      if (outlines_[number] == outline && (field.size <= 16 || values_[number].text() == field.text())) return number;
    }
  }

 private:
  static constexpr uint16_t kFree = UINT16_MAX;

  // The first and the last eight bytes, which are all of most texts.
  struct Outline {
    uint64_t head, tail, size;
    bool operator==(const Outline&) const = default;
  };

  static Outline outline_of(const Field& field) {
    const size_t size = field.size, in_word = std::min<size_t>(size, 8);
    const uint64_t mask = size ? UINT64_MAX >> (64 - 8 * in_word) : 0;
    return {load<uint64_t>(field.data) & mask, load<uint64_t>(field.data + size - in_word) & mask, size};
  }

  std::vector<uint16_t> slots_;
  std::vector<Outline> outlines_;
  std::vector<Field> values_;
  const int shift_;
  const uint64_t seed_ = hash_seed();
};

// Null when there are too many values, or one that is no text.
ArrayPtr dictionary_texts(FieldSpan fields) {
  if (fields.size() < kTrialRows) return nullptr;
  const size_t most = std::min(fields.size() / 4, kMostValues);
  SmallDictionary dictionary(most);
  Vector<uint32_t> keys(fields.size());
  bool has_nulls = false;
  for (size_t first = 0; first < fields.size(); first += kTrialRows) {
    for (size_t row = first, end = std::min(first + kTrialRows, fields.size()); row < end; ++row) {
      has_nulls |= is_null(fields[row]);
      keys[row] = is_null(fields[row]) ? 0 : dictionary.number(fields[row]);
    }
    if (dictionary.values().size() > (first == 0 ? std::min(most, kMostInTrial) : most)) return nullptr;
  }
  const Built values = plain_texts(dictionary.values());
  if (!values || dictionary.values().empty()) return nullptr;
  const auto codes = std::make_shared<arrow::UInt32Array>(fields.size(), to_buffer(std::move(keys)),
                                                          validity_of(fields, has_nulls), arrow::kUnknownNullCount);
  return std::make_shared<arrow::DictionaryArray>(dictionary_text_type(), codes, *values);
}

}  // namespace

Built text_column(FieldSpan fields) {
  const ArrayPtr encoded = dictionary_texts(fields);
  return encoded ? encoded : plain_texts(fields);
}

}  // namespace corvane
