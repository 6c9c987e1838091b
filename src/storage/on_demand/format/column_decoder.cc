// The half of `StoredColumn` that turns many rows into an array. Its loops load whole words at the end of a column,
// which the padding of the body allows.
#include "data/bitmap.h"
#include "storage/on_demand/format/compression.h"
#include "storage/on_demand/format/stored_column.h"

#ifdef __AVX2__
#include <immintrin.h>
#endif

namespace corvane {
namespace {

// A value of up to this width lies within the eight bytes from its first on.
constexpr size_t kWidestInOneWord = 56;
// Fewer rows than these are not worth a dictionary array: whoever gets it mostly makes plain text of it at once.
constexpr size_t kFewestRowsToKeepCodes = 64;

// Unpacks `groups` times eight values, which fill whole bytes.
void unpack_groups(const uint8_t* packed, size_t width, uint64_t base, size_t groups, int64_t* out) {
  const uint64_t mask = (uint64_t{1} << width) - 1;
#ifdef __AVX2__
  // Each half of a register loads the bytes of two values, and moves the eight of each into its own lane.
  alignas(32) uint64_t moves[8], shifts[8];
  size_t starts[4];
  for (size_t i = 0; i < 8; ++i) {
    if (i % 2 == 0) starts[i / 2] = i * width / 8;
    moves[i] = 0x0706050403020100 + 0x0101010101010101 * (i * width / 8 - starts[i / 2]);
    shifts[i] = i * width % 8;
  }
  const __m256i masks = _mm256_set1_epi64x(mask), bases = _mm256_set1_epi64x(base);
  for (size_t group = 0; group < groups; ++group, packed += width, out += 8) {
    for (size_t half = 0; half < 2; ++half) {
      __m256i values =
          _mm256_set_m128i(load<__m128i>(packed + starts[2 * half + 1]), load<__m128i>(packed + starts[2 * half]));
      values = _mm256_shuffle_epi8(values, load<__m256i>(moves + 4 * half));
      values = _mm256_add_epi64(_mm256_srlv_epi64(values, load<__m256i>(shifts + 4 * half)) & masks, bases);
      std::memcpy(out + 4 * half, &values, sizeof values);
    }
  }
#else
  for (size_t i = 0; i < 8 * groups; ++i) {
    out[i] = base + (load<uint64_t>(packed + i * width / 8) >> i * width % 8 & mask);
  }
#endif
}

// Calls `use(index, value)` with the `T` of each row.
template <class T>
void for_each_value(Bytes stored, RowChoice rows, auto use) {
  rows.for_each(
      [=, values = stored.data()](size_t index, size_t row) { use(index, load<T>(values + row * sizeof(T))); });
}

template <class T, class Out>
void copy_values(Bytes stored, RowChoice rows, Out* __restrict out) {
  for_each_value<T>(stored, rows, [out](size_t index, T value) { out[index] = value; });
}

// Copies the codes, each lowered by `first_code` but not below 0, and gives the least and greatest as they were.
template <class T>
std::pair<uint32_t, uint32_t> copy_codes(Bytes stored, RowChoice rows, uint32_t first_code, uint32_t* __restrict out) {
  copy_values<T>(stored, rows, out);
  uint32_t least = UINT32_MAX, greatest = 0;
  for (size_t i = 0, count = rows.size(); i < count; ++i) {
    const uint32_t code = out[i];
    least = std::min(least, code);
    greatest = std::max(greatest, code);
    out[i] = code - std::min(code, first_code);
  }
  return {least, greatest};
}

auto copy_codes(Bytes stored, size_t bits, RowChoice rows, uint32_t first_code, uint32_t* out) {
  if (bits == 8) return copy_codes<uint8_t>(stored, rows, first_code, out);
  return bits == 16 ? copy_codes<uint16_t>(stored, rows, first_code, out)
                    : copy_codes<uint32_t>(stored, rows, first_code, out);
}

Bitmap choose_bits(Bytes bits, RowChoice rows) {
  if (rows.is_range()) return Bitmap::copy_of(bits.data(), rows.first(), rows.size());
  return Bitmap::from(rows.size(), [bits = bits.data(), list = rows.list().data(), first = rows.first()](size_t index) {
    const size_t row = first + list[index];
    return bits[row / 8] >> row % 8 & 1;
  });
}

// Whether each of `count` texts is UTF-8, given their u32 offsets, which are in order.
bool are_utf8(const uint8_t* offsets, size_t count, const uint8_t* data) {
  const auto offset_at = [&](size_t index) { return load<uint32_t>(offsets + 4 * index); };
  const Bytes all(data + offset_at(0), data + offset_at(count));
  uint8_t high_bits = 0;
  for (const uint8_t byte : all) high_bits |= byte;
  if (high_bits < 0x80) return true;
  if (!is_valid_utf8(as_text(all))) return false;
  for (size_t i = 1; i < count && offset_at(i) < offset_at(count); ++i) {
    if (is_utf8_continuation(data[offset_at(i)])) return false;
  }
  return true;
}

ArrayPtr array_from(const TypePtr& type, size_t rows, arrow::BufferVector buffers) {
  return arrow::MakeArray(arrow::ArrayData::Make(type, rows, std::move(buffers)));
}

}  // namespace

BufferPtr StoredColumn::in_place(const uint8_t* start, size_t size) const {
  return arrow::SliceBuffer(body_, start - body_->data(), size);
}

BufferPtr StoredColumn::validity(RowChoice rows) const {
  if (!has_nulls_) return nullptr;
  Bitmap bits = choose_bits(null_bits_, rows);
  bits.invert();
  return std::move(bits).into_buffer();
}

void StoredColumn::unpack(RowChoice rows, int64_t* __restrict out) const {
  const size_t width = value_bits_;
  if (width == 0 || width > kWidestInOneWord) {
    return rows.for_each([&](size_t index, size_t row) { out[index] = packed_at(row); });
  }
  const uint64_t base = base_, mask = (uint64_t{1} << width) - 1;
  if (rows.is_range() && rows.first() % 8 == 0) {
    const uint32_t whole = rows.size() / 8 * 8;
    unpack_groups(values_.data() + rows.first() / 8 * width, width, base, whole / 8, out);
    out += whole;
    rows = {rows.first() + whole, rows.size() - whole};
  }
  rows.for_each([=, packed = values_.data()](size_t index, size_t row) {
    out[index] = base + (load<uint64_t>(packed + row * width / 8) >> row * width % 8 & mask);
  });
}

void StoredColumn::expand_runs(RowChoice rows, int64_t* out) const {
  size_t run = run_of(rows[0]);
  if (rows.is_range()) {
    for (uint32_t row = rows.first(), end = row + rows.size(); row < end; row = run_ends_[run++]) {
      out = std::fill_n(out, std::min(run_ends_[run], end) - row, run_value(run));
    }
    return;
  }
  rows.for_each([&](size_t index, size_t row) {
    if (run > 0 && row < run_ends_[run - 1]) run = run_of(row);
    while (row >= run_ends_[run]) ++run;
    out[index] = run_value(run);
  });
}

Status StoredColumn::decode_dictionary_floats(RowChoice rows, int64_t* out) const {
  const BufferPtr codes = TRY(allocate<uint32_t>(rows.size()));
  if (copy_codes(values_, value_bits_, rows, 0, codes->mutable_data_as<uint32_t>()).second >= data_.size() / 8) {
    return invalid_data("FloatDict: a code lies outside the dictionary");
  }
  copy_values<int64_t>(data_, codes->span_as<uint32_t>(), out);
  return {};
}

// Eight bytes for each row.
Result<BufferPtr> StoredColumn::decode_fixed_width(RowChoice rows) const {
  if (layout_ == Layout::Words && rows.is_range()) {
    const uint8_t* start = &values_[size_t{rows.first()} * 8];
    if (reinterpret_cast<uintptr_t>(start) % 8 == 0) return in_place(start, size_t{rows.size()} * 8);
  }
  BufferPtr buffer = TRY(allocate<int64_t>(rows.size()));
  int64_t* out = buffer->mutable_data_as<int64_t>();
  switch (layout_) {
    case Layout::Words:
      copy_values<int64_t>(values_, rows, out);
      break;
    case Layout::Packed:
      unpack(rows, out);
      break;
    case Layout::Runs:
      expand_runs(rows, out);
      break;
    case Layout::Singles:
      copy_values<float>(values_, rows, buffer->mutable_data_as<double>());
      break;
    case Layout::DictionaryFloats:
      TRY(decode_dictionary_floats(rows, out));
      break;
    case Layout::None:
    case Layout::Bits:
    case Layout::Texts:
    case Layout::DictionaryTexts:
    case Layout::Vectors:
      std::unreachable();  // `decode` has other ways for these
  }
  return buffer;
}

// Four bytes for each row.
Result<BufferPtr> StoredColumn::decode_days(RowChoice rows) const {
  BufferPtr days = TRY(allocate<int32_t>(rows.size()));
  constexpr uint32_t kRowsAtOnce = 4096;  // whose words stay in a core's cache
  for (uint32_t first = 0; first < rows.size(); first += kRowsAtOnce) {
    const RowChoice some = rows.part(first, std::min(kRowsAtOnce, rows.size() - first));
    std::ranges::copy(TRY(decode_fixed_width(some))->span_as<int64_t>(), days->mutable_data_as<int32_t>() + first);
  }
  return days;
}

Result<BufferPtr> StoredColumn::decode_vectors(RowChoice rows) const {
  const size_t width = value_bits_ / 8;
  BufferPtr payloads;
  if (rows.is_range()) {
    payloads = in_place(&values_[rows.first() * width], rows.size() * width);
  } else {
    payloads = TRY(allocate<uint8_t>(rows.size() * width));
    rows.for_each([&, out = payloads->mutable_data()](size_t index, size_t row) {
      std::memcpy(out + index * width, &values_[row * width], width);
    });
  }
  if (info(type_).codec < VectorCodec::TurboQuant2 || std::has_single_bit(dimension_)) return payloads;
  std::call_once(squares_made_, [&] { squares_.reset(new std::atomic<float>[rows_]()); });
  const RowSpan list = rows.is_range() ? RowSpan() : rows.list();
  return std::make_shared<MeasuredPayloads>(std::move(payloads), squares_, rows.first(), list);
}

bool StoredColumn::texts_are_sound(size_t first, size_t count) const {
  const size_t block_size = (text_count() + 63) / 64;
  for (size_t block = first / block_size; block * block_size < first + count; ++block) {
    if (sound_blocks_.load(std::memory_order_relaxed) >> block & 1) continue;
    const size_t begin = block * block_size, end = std::min(begin + block_size, text_count());
    uint32_t disorder = offset_at(end) > data_.size();
    for (size_t i = begin; i < end; ++i) disorder |= offset_at(i) > offset_at(i + 1);
    if (disorder) return false;
    if (info(type_).storage == StorageClass::String && !are_utf8(&offsets_[4 * begin], end - begin, data_.data())) {
      return false;
    }
    // The last block answers for those that the texts do not reach.
    sound_blocks_.fetch_or((end == text_count() ? UINT64_MAX : 1) << block, std::memory_order_relaxed);
  }
  return true;
}

Result<ArrayPtr> StoredColumn::slice_texts(const TypePtr& type, size_t first, size_t count, BufferPtr validity) const {
  const uint32_t start = offset_at(first), size = offset_at(first + count) - start;
  if (size > INT32_MAX) return invalid_input("the values of one column in one batch exceed 2 GiB");
  BufferPtr offsets = TRY(allocate<int32_t>(count + 1));
  int32_t* __restrict out = offsets->mutable_data_as<int32_t>();
  for_each_value<uint32_t>(offsets_, RowChoice(first, count + 1),
                           [=](size_t i, uint32_t offset) { out[i] = offset - start; });
  return array_from(type, count, {std::move(validity), std::move(offsets), in_place(data_.data() + start, size)});
}

// Null where an offset or a text is not as it should be.
Result<ArrayPtr> StoredColumn::copy_texts(const TypePtr& type, RowChoice rows) const {
  BufferPtr offsets = TRY(allocate<uint32_t>(rows.size() + size_t{1}));
  uint32_t* __restrict ends = offsets->mutable_data_as<uint32_t>();
  const uint8_t *stored_offsets = offsets_.data(), *stored = data_.data();
  uint64_t size = *ends++ = 0;
  uint32_t last_end = 0, disorder = 0;
  rows.for_each([&](size_t index, size_t row) {
    const auto start = load<uint32_t>(stored_offsets + 4 * row), end = load<uint32_t>(stored_offsets + 4 * row + 4);
    disorder |= start > end;
    last_end = std::max(last_end, end);
    ends[index] = size += end - start;
  });
  if (disorder || last_end > data_.size() || size > INT32_MAX) return nullptr;

  // A short text is copied with whatever follows it, which the next one overwrites.
  BufferPtr data = TRY(allocate<uint8_t>(size + kBodyPadding));
  rows.for_each([=, out = data->mutable_data(), starts = ends - 1](size_t index, size_t row) {
    const uint8_t* text = stored + load<uint32_t>(stored_offsets + 4 * row);
    const size_t start = starts[index], length = starts[index + 1] - start;
    if (length <= kBodyPadding) {
      std::memcpy(out + start, text, kBodyPadding);
    } else {
      std::memcpy(out + start, text, length);
    }
  });
  const bool known_sound = sound_blocks_.load(std::memory_order_relaxed) == UINT64_MAX || type_ != ColumnType::String;
  if (!known_sound && !are_utf8(offsets->data(), rows.size(), data->data())) return nullptr;
  return array_from(type, rows.size(),
                    {validity(rows), std::move(offsets), arrow::SliceBuffer(std::move(data), 0, size)});
}

Result<ArrayPtr> StoredColumn::decode_texts(const TypePtr& type, RowChoice rows) const {
  if (!rows.is_range()) {
    if (ArrayPtr texts = TRY(copy_texts(type, rows))) return texts;
  } else if (texts_are_sound(rows.first(), rows.size())) {
    return slice_texts(type, rows.first(), rows.size(), validity(rows));
  }
  return decode_by_cell(type, rows);
}

// Null unless every entry is sound.
const std::shared_ptr<arrow::ArrayData>& StoredColumn::text_dictionary() const {
  std::call_once(dictionary_made_, [&] {
    const size_t entries = text_count();
    if (!texts_are_sound(0, entries)) return;
    if (const Result<ArrayPtr> texts = slice_texts(arrow::utf8(), 0, entries, nullptr)) dictionary_ = (*texts)->data();
  });
  return dictionary_;
}

Result<ArrayPtr> StoredColumn::decode_dictionary_texts(RowChoice rows) const {
  const size_t entries = text_count();
  if (entries == 0 || rows.size() < std::max(kFewestRowsToKeepCodes, entries / 8)) {
    return decode_by_cell(arrow::utf8(), rows);
  }
  const std::shared_ptr<arrow::ArrayData>& dictionary = text_dictionary();
  BufferPtr keys = TRY(allocate<uint32_t>(rows.size()));
  const auto [least, greatest] = copy_codes(values_, value_bits_, rows, 1, keys->mutable_data_as<uint32_t>());
  if (!dictionary || greatest > entries) return decode_by_cell(arrow::utf8(), rows);

  BufferPtr valid;
  if (least == 0 || has_nulls_) {
    // A row is NULL by its bit or by its code.
    const BufferPtr codes = TRY(allocate<uint32_t>(rows.size()));
    copy_codes(values_, value_bits_, rows, 0, codes->mutable_data_as<uint32_t>());
    Bitmap bits = Bitmap::from(rows.size(), [codes = codes->data_as<uint32_t>()](size_t i) { return codes[i] != 0; });
    bits.remove(choose_bits(null_bits_, rows));
    valid = std::move(bits).into_buffer();
  }
  const auto encoded = arrow::ArrayData::Make(dictionary_text_type(), rows.size(), {std::move(valid), std::move(keys)});
  encoded->dictionary = dictionary;
  return arrow::MakeArray(encoded);
}

// For few rows, and for those among which one is damaged or no UTF-8.
Result<ArrayPtr> StoredColumn::decode_by_cell(const TypePtr& type, RowChoice rows) const {
  std::vector<Cell> cells(rows.size());
  for (size_t index = 0; index < cells.size(); ++index) cells[index] = TRY(cell(rows[index]));
  return array_of(type, cells);
}

Result<ArrayPtr> StoredColumn::decode(const TypePtr& type, RowChoice rows) const {
  if (rows.size() == 0 || layout_ == Layout::None) return to_result(arrow::MakeArrayOfNull(type, rows.size()));
  if (layout_ == Layout::Texts) return decode_texts(type, rows);
  if (layout_ == Layout::DictionaryTexts) return decode_dictionary_texts(rows);

  BufferPtr values;
  if (layout_ == Layout::Bits) {
    values = choose_bits(values_, rows).into_buffer();
  } else if (layout_ == Layout::Vectors) {
    values = TRY(decode_vectors(rows));
  } else {
    values = TRY(type_ == ColumnType::Date ? decode_days(rows) : decode_fixed_width(rows));
  }
  return array_from(type, rows.size(), {validity(rows), std::move(values)});
}

}  // namespace corvane
