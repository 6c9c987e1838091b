#include "storage/on_demand/format/stored_column.h"

#include <arrow/util/bit_util.h>

#include <cmath>

#include "storage/on_demand/format/column_encoding.h"

namespace corvane {
namespace {

constexpr std::string_view kNoCount = "ColumnData::from_bytes_typed: unexpected EOF reading u64";

uint64_t bytes_for_bits(uint64_t bits) { return bits / 8 + (bits % 8 != 0); }

bool has_set_bit(Bytes bits) {
  uint8_t all = 0;
  for (const uint8_t byte : bits) all |= byte;
  return all != 0;
}

template <class Float>
bool holds_nan(Bytes floats) {
  bool found = false;
  for (size_t at = 0; at < floats.size(); at += sizeof(Float)) found |= std::isnan(load<Float>(&floats[at]));
  return found;
}

// `count` items, with a message of its own for a size that has no 64 bits.
Result<Bytes> read_items(ByteReader& reader, uint64_t count, uint64_t width, std::string_view overflow,
                         std::string_view truncated) {
  uint64_t size;
  if (__builtin_mul_overflow(count, width, &size)) return invalid_data(overflow);
  return reader.bytes(size, truncated);
}

}  // namespace

Result<std::unique_ptr<StoredColumn>> StoredColumn::parse(const BufferPtr& body, size_t offset, uint32_t rows,
                                                          ColumnType type, bool has_encoding_byte) {
  std::unique_ptr<StoredColumn> column(new StoredColumn(body, rows, type));
  ByteReader reader(body->span_as<uint8_t>());
  TRY(reader.bytes(offset, "RG column offset lies outside the body"));
  column->null_bits_ = TRY(reader.bytes(bytes_for_bits(rows), "RG null bitmap truncated"));
  column->has_nulls_ = has_set_bit(column->null_bits_);
  TRY(column->parse_payload(reader,
                            has_encoding_byte ? TRY(reader.read<uint8_t>("read_column_encoded: empty input")) : 0));
  if (type == ColumnType::Null) column->layout_ = Layout::None;
  column->end_ = reader.position();
  return column;
}

// A byte that names no encoding of the column's type stands for a plain payload.
Status StoredColumn::parse_payload(ByteReader& reader, uint8_t encoding) {
  const StorageClass storage = info(type_).storage;
  const auto misfit = [&] { return invalid_data("encoding ", encoding, " does not fit the type of its column"); };
  switch (static_cast<ColumnEncoding>(encoding)) {
    case ColumnEncoding::RleInt64:
      return storage == StorageClass::Int64 ? parse_integer_runs(reader) : parse_plain(reader);
    case ColumnEncoding::BitPackInt64:
      return storage == StorageClass::Int64 ? parse_packed(reader) : parse_plain(reader);
    case ColumnEncoding::RleBool:
      return storage == StorageClass::Bool ? parse_boolean_runs(reader) : misfit();
    case ColumnEncoding::StringDict:
      return type_ == ColumnType::StringDict ? parse_compact_dictionary_texts(reader) : parse_plain(reader);
    case ColumnEncoding::FloatDict:
      return storage == StorageClass::Float64 ? parse_dictionary_floats(reader) : parse_plain(reader);
    case ColumnEncoding::Float32:
      return storage == StorageClass::Float64 ? parse_singles(reader) : misfit();
    case ColumnEncoding::Plain:
      break;
  }
  return parse_plain(reader);
}

Status StoredColumn::set_values(Layout layout, Bytes values, uint64_t count, uint64_t value_bits) {
  if (count != rows_) return invalid_data("a column has ", count, " values in a row group of ", rows_, " rows");
  layout_ = layout;
  values_ = values;
  value_bits_ = value_bits;
  return {};
}

Status StoredColumn::parse_plain(ByteReader& reader) {
  const uint64_t count = TRY(reader.read<uint64_t>(kNoCount));
  if (type_ == ColumnType::StringDict) return parse_plain_dictionary_texts(reader, count);
  if (type_ == ColumnType::Null) {
    TRY(reader.bytes(std::min<uint64_t>(reader.remaining(), uint64_t{8} * rows_), ""));
    return set_values(Layout::None, {}, count, 0);
  }
  switch (info(type_).storage) {
    case StorageClass::Bool:
      return set_values(Layout::Bits, TRY(reader.bytes(bytes_for_bits(count), "Bool column data truncated")), count, 1);
    case StorageClass::Int64:
      return set_values(Layout::Words, TRY(reader.items(count, 8, "Int64 column data truncated")), count, 64);
    case StorageClass::Float64:
      return set_values(Layout::Words, TRY(reader.items(count, 8, "Float64 column data truncated")), count, 64);
    case StorageClass::Vector:
      return parse_vectors(reader, count);
    default:
      return parse_texts(reader, count);
  }
}

Status StoredColumn::parse_integer_runs(ByteReader& reader) {
  const Bytes head = TRY(reader.bytes(16, "RLE Int64: truncated header"));
  const Bytes runs = TRY(reader.items(load<uint64_t>(&head[8]), 12, "RLE Int64: truncated runs"));
  TRY(set_values(Layout::Runs, runs, load<uint64_t>(&head[0]), 0));
  uint64_t end = 0;
  run_ends_.reserve(runs.size() / 12);
  for (size_t offset = 0; offset < runs.size(); offset += 12) {
    run_ends_.push_back(end += load<uint32_t>(&runs[offset + 8]));
  }
  return set_values(Layout::Runs, runs, end, 0);
}

Status StoredColumn::parse_boolean_runs(ByteReader& reader) {
  const Bytes head = TRY(reader.bytes(16, "RLE Bool: truncated header"));
  const Bytes runs = TRY(reader.items(load<uint64_t>(&head[8]), 5, "RLE Bool: truncated runs"));
  expanded_bits_.resize(bytes_for_bits(rows_));
  uint64_t end = 0;
  for (size_t offset = 0; offset < runs.size(); offset += 5) {
    const uint32_t length = load<uint32_t>(&runs[offset + 1]);
    if (runs[offset] == 1 && end + length <= rows_) {
      arrow::bit_util::SetBitsTo(expanded_bits_.data(), end, length, true);
    }
    end += length;
  }
  TRY(set_values(Layout::Bits, expanded_bits_, load<uint64_t>(&head[0]), 1));
  return set_values(Layout::Bits, expanded_bits_, end, 1);
}

Status StoredColumn::parse_packed(ByteReader& reader) {
  const Bytes head = TRY(reader.bytes(17, "BitPack Int64: truncated header"));
  const uint64_t count = load<uint64_t>(&head[0]), width = head[8];
  base_ = load<int64_t>(&head[9]);
  if (width > 64) return invalid_data("BitPack Int64: invalid bit width");
  const uint64_t bits = std::min<uint64_t>(count, UINT64_MAX / 64) * width;
  return set_values(Layout::Packed, TRY(reader.bytes(bytes_for_bits(bits), "BitPack Int64: truncated packed data")),
                    count, width);
}

Status StoredColumn::parse_singles(ByteReader& reader) {
  const uint64_t count = TRY(reader.read<uint64_t>("Float32 column header truncated"));
  const Bytes values =
      TRY(read_items(reader, count, 4, "Float32 column count overflow", "Float32 column data truncated"));
  return set_values(Layout::Singles, values, count, 32);
}

Status StoredColumn::parse_dictionary_floats(ByteReader& reader) {
  const Bytes head = TRY(reader.bytes(13, "FloatDict: truncated header"));
  const uint64_t count = load<uint64_t>(&head[0]), entries = load<uint32_t>(&head[8]), width = head[12];
  if (entries == 0 || (width != 1 && width != 2)) return invalid_data("FloatDict: invalid dictionary");
  const Bytes codes =
      TRY(read_items(reader, count, width, "FloatDict: index size overflow", "FloatDict: truncated payload"));
  data_ = TRY(reader.items(entries, 8, "FloatDict: truncated payload"));
  return set_values(Layout::DictionaryFloats, codes, count, 8 * width);
}

Status StoredColumn::parse_texts(ByteReader& reader, uint64_t count) {
  const bool text = type_ == ColumnType::String;
  offsets_ = TRY(reader.items(std::min(count, UINT64_MAX - 1) + 1, 4,
                              text ? "String offsets truncated" : "Binary offsets truncated"));
  const uint64_t size = TRY(reader.read<uint64_t>(kNoCount));
  data_ = TRY(reader.bytes(size, text ? "String data truncated" : "Binary data truncated"));
  return set_values(Layout::Texts, offsets_, count, 32);
}

Status StoredColumn::parse_plain_dictionary_texts(ByteReader& reader, uint64_t count) {
  const uint64_t offset_count = TRY(reader.read<uint64_t>(kNoCount));
  const Bytes codes = TRY(reader.items(count, 4, "StringDict indices truncated"));
  offsets_ = TRY(reader.items(offset_count, 4, "StringDict dict_offsets truncated"));
  const uint64_t size = TRY(reader.read<uint64_t>(kNoCount));
  data_ = TRY(reader.bytes(size, "StringDict dict_data truncated"));
  return set_values(Layout::DictionaryTexts, codes, count, 32);
}

Status StoredColumn::parse_compact_dictionary_texts(ByteReader& reader) {
  constexpr std::string_view kTruncated = "StringDict: indices or offsets truncated";
  const Bytes head = TRY(reader.bytes(17, "StringDict: truncated header"));
  const uint64_t count = load<uint64_t>(&head[0]), offset_count = load<uint64_t>(&head[8]), width = head[16];
  if (width != 1 && width != 2 && width != 4) return invalid_data("StringDict: invalid compact index width");
  const Bytes codes = TRY(read_items(reader, count, width, "StringDict: index size overflow", kTruncated));
  offsets_ = TRY(read_items(reader, offset_count, 4, "StringDict: offset size overflow", kTruncated));
  const uint64_t size = TRY(reader.read<uint64_t>(kTruncated));
  data_ = TRY(reader.bytes(size, "StringDict: data truncated"));
  return set_values(Layout::DictionaryTexts, codes, count, 8 * width);
}

Status StoredColumn::parse_vectors(ByteReader& reader, uint64_t count) {
  const std::string_view form = type_ == ColumnType::Float32Vector   ? "FixedList"
                                : type_ == ColumnType::Float16Vector ? "Float16List"
                                                                     : "QuantizedList";
  dimension_ = TRY(reader.read<uint32_t>(concat(form, ": dim truncated")));
  if (dimension_ == 0) {
    if (count == 0) return {};
    return invalid_data(form, ": ", count, " vectors of dimension 0");
  }
  const uint64_t width = quantized_vector_byte_len(info(type_).codec, dimension_);
  const Bytes payloads =
      TRY(read_items(reader, count, width, concat(form, ": data length overflow"), concat(form, ": data truncated")));
  if (dimension_ > INT32_MAX / 4) return invalid_data("vector row width overflow");
  return set_values(Layout::Vectors, payloads, count, 8 * width);
}

uint32_t StoredColumn::code_at(size_t row) const {
  return load<uint32_t>(&values_[row * value_bits_ / 8]) & UINT32_MAX >> (32 - value_bits_);
}

int64_t StoredColumn::packed_at(size_t row) const {
  if (value_bits_ == 0) return base_;
  const size_t bit = row * value_bits_;
  const uint64_t bits = load<unsigned __int128>(&values_[bit / 8]) >> bit % 8;
  return base_ + (bits & UINT64_MAX >> (64 - value_bits_));
}

uint64_t StoredColumn::text_size(uint32_t first, uint32_t count) const {
  return layout_ == Layout::Texts ? offset_at(size_t{first} + count) - offset_at(first) : 0;
}

Result<Cell> StoredColumn::text_cell(size_t index) const {
  if (index >= text_count()) return invalid_data("StringDict: a code lies outside the dictionary");
  const uint32_t start = offset_at(index), end = offset_at(index + 1);
  if (start > end || end > data_.size()) return invalid_data("the offsets of a text lie outside its column");
  const std::string_view text = as_text(data_.subspan(start, end - start));
  const bool known_sound = sound_blocks_.load(std::memory_order_relaxed) == UINT64_MAX;
  return known_sound || info(type_).storage == StorageClass::Binary || is_valid_utf8(text) ? Cell::of_bytes(text)
                                                                                           : Cell();
}

bool StoredColumn::has_nan() const {
  if (nan_ == NaN::Unknown) {
    const bool found = layout_ == Layout::Singles            ? holds_nan<float>(values_)
                       : layout_ == Layout::DictionaryFloats ? holds_nan<double>(data_)
                                                             : holds_nan<double>(values_);
    nan_ = found ? NaN::Present : NaN::Absent;
  }
  return nan_ == NaN::Present;
}

void StoredColumn::prefetch(uint32_t row) const {
  __builtin_prefetch(values_.data() + row * value_bits_ / 8);
  if (has_nulls_) __builtin_prefetch(&null_bits_[row / 8]);
}

Result<Cell> StoredColumn::cell(uint32_t row) const {
  if (has_nulls_ && bit_at(null_bits_, row)) return Cell();
  switch (layout_) {
    case Layout::None:
      break;
    case Layout::Bits:
      return Cell::of_integer(bit_at(values_, row));
    case Layout::Words:
      return Cell::of_integer(load<int64_t>(&values_[size_t{row} * 8]));
    case Layout::Runs:
      return Cell::of_integer(run_value(run_of(row)));
    case Layout::Packed:
      return Cell::of_integer(packed_at(row));
    case Layout::Singles:
      return Cell::of_float(load<float>(&values_[size_t{row} * 4]));
    case Layout::DictionaryFloats:
      if (code_at(row) >= data_.size() / 8) return invalid_data("FloatDict: a code lies outside the dictionary");
      return Cell::of_float(load<double>(&data_[size_t{code_at(row)} * 8]));
    case Layout::Texts:
      return text_cell(row);
    case Layout::DictionaryTexts:
      return code_at(row) == 0 ? Cell() : text_cell(code_at(row) - 1);
    case Layout::Vectors:
      return Cell::of_bytes(as_text(values_.subspan(row * (value_bits_ / 8), value_bits_ / 8)));
  }
  return Cell();
}

}  // namespace corvane
