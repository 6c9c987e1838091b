#include "storage/on_demand/snapshot/row_block.h"

#include <arrow/util/bit_util.h>
#include <arrow/util/bitmap_ops.h>

#include <atomic>
#include <cstring>

#include "data/bitmap.h"
#include "data/text_size.h"

namespace corvane {
namespace {

using arrow::ArrayData;
namespace bits = arrow::bit_util;

constexpr uint64_t kLeastRows = 16;
constexpr uint64_t kLeastTextBytes = 256, kMostSpareTextBytes = 64 << 20;

bool has_offsets(const arrow::DataType& type) { return arrow::is_binary_like(type.id()); }

// Of a value, or of the offset of one.
uint64_t bit_width(const arrow::DataType& type) {
  if (const VectorType* vector = as_vector_type(type)) return uint64_t{8} * vector->storage_type()->byte_width();
  return has_offsets(type) || type.id() == arrow::Type::DICTIONARY ? 32 : type.bit_width();
}

uint64_t text_bytes(const ArrayData* column, uint64_t rows) {
  if (!column || rows == 0 || !has_offsets(*column->type)) return 0;
  const int32_t* offsets = column->GetValues<int32_t>(1);
  return offsets[rows] - offsets[0];
}

uint64_t column_bytes(const ArrayData* column, uint64_t rows) {
  if (!column) return 0;
  const ArrayData* dictionary = column->dictionary.get();
  return (rows * bit_width(*column->type) + 7) / 8 + text_bytes(column, rows) +
         (dictionary ? text_bytes(dictionary, dictionary->length) : 0);
}

Result<BufferPtr> zeroed_bits(uint64_t count) {
  BufferPtr buffer = TRY(allocate<uint8_t>(bits::BytesForBits(count)));
  std::memset(buffer->mutable_data(), 0, buffer->size());
  return buffer;
}

// A column without rows that has room for these.
Result<std::shared_ptr<ArrayData>> make_room(const TypePtr& type, uint64_t rows, uint64_t text) {
  arrow::BufferVector buffers;
  buffers.push_back(TRY(zeroed_bits(rows)));
  const uint64_t width = bit_width(*type);
  buffers.push_back(width == 1 ? TRY(zeroed_bits(rows)) : TRY(allocate<uint8_t>((rows + 1) * (width / 8))));
  if (has_offsets(*type)) {
    buffers[1]->mutable_data_as<int32_t>()[0] = 0;
    buffers.push_back(TRY(allocate<uint8_t>(text)));
  }
  // Not `ArrayData::Make`, which drops the validity of an array without NULLs.
  return std::make_shared<ArrayData>(type, 0, std::move(buffers), 0);
}

void copy_bits(const uint8_t* from, int64_t offset, uint32_t count, uint8_t* to, uint32_t at) {
  if (count == 1) return bits::SetBitTo(to, at, bits::GetBit(from, offset));
  arrow::internal::CopyBitmap(from, offset, count, to, at);
}

// Bits are clear already.
void write_nulls(ArrayData& to, uint32_t at, uint32_t count) {
  const uint64_t width = bit_width(*to.type) / 8;
  if (has_offsets(*to.type)) {
    int32_t* offsets = to.buffers[1]->mutable_data_as<int32_t>() + at;
    std::fill_n(offsets + 1, count, offsets[0]);
  } else {
    std::memset(to.buffers[1]->mutable_data() + at * width, 0, count * width);
  }
  to.null_count += count;
}

// Writes the first `count` rows of `from`, or NULLs, from row `at` on. The last byte of a bitmap may be read meanwhile
// for an earlier block; the bits that this counts are written back as they were.
void write_rows(ArrayData& to, uint32_t at, const ArrayData* from, uint32_t count) {
  if (count == 0) return;
  if (!from) return write_nulls(to, at, count);

  if (from->MayHaveNulls() && from->GetNullCount() > 0) {
    copy_bits(from->buffers[0]->data(), from->offset, count, to.buffers[0]->mutable_data(), at);
    to.null_count += from->GetNullCount();
  } else {
    bits::SetBitsTo(to.buffers[0]->mutable_data(), at, count, true);
  }

  uint8_t* values = to.buffers[1]->mutable_data();
  if (has_offsets(*to.type)) {
    const int32_t* offsets = from->GetValues<int32_t>(1);
    int32_t* out = reinterpret_cast<int32_t*>(values) + at;
    const int32_t shift = out[0] - offsets[0];
    for (uint32_t row = 1; row <= count; ++row) out[row] = offsets[row] + shift;
    std::copy_n(from->GetValues<uint8_t>(2, offsets[0]), out[count] - out[0], to.buffers[2]->mutable_data() + out[0]);
  } else if (const uint64_t width = bit_width(*to.type) / 8) {
    std::memcpy(values + at * width, from->buffers[1]->data() + from->offset * width, count * width);
  } else {
    copy_bits(from->buffers[1]->data(), from->offset, count, values, at);
  }
}

const ArrayData* values_at(std::span<const ArrayPtr> columns, size_t column) {
  return column < columns.size() && !is_valueless(*columns[column]->type()) ? columns[column]->data().get() : nullptr;
}

// Whether a column is dictionary-encoded, and would be far larger if each row had its own text.
bool names_long_texts(const std::shared_ptr<ArrayData>& column) {
  constexpr uint64_t kMuchText = 1 << 20, kLongText = 1 << 10;
  return column->dictionary &&
         text_size(*arrow::MakeArray(column)) > std::max<uint64_t>(kMuchText, kLongText * column->length);
}

// Without the texts of a dictionary that no row names: earlier changes and deleted rows may have left most of them.
Result<ArrayPtr> without_unnamed_texts(const ArrayPtr& column) {
  const std::shared_ptr<ArrayData>& dictionary = column->data()->dictionary;
  if (!dictionary) return column;
  Vector<uint32_t> codes(column->length()), named;
  Selection numbers(dictionary->length);  // from 1 on
  for (int64_t row = 0; row < column->length(); ++row) {
    if (column->IsNull(row)) continue;
    const uint32_t entry = column->data()->GetValues<uint32_t>(1)[row];
    if (numbers[entry] == 0) {
      named.push_back(entry);
      numbers[entry] = named.size();
    }
    codes[row] = numbers[entry] - 1;
  }
  if (named.empty() || std::ssize(named) == dictionary->length) return column;
  const auto encoded = [](Vector<uint32_t> own, BufferPtr validity, const ArrayPtr& texts) {
    return std::make_shared<arrow::DictionaryArray>(
        dictionary_text_type(), make_array(arrow::uint32(), std::move(own), std::move(validity)), texts);
  };
  const ArrayPtr texts = TRY(plain(encoded(std::move(named), nullptr, arrow::MakeArray(dictionary))));
  return encoded(std::move(codes), validity_buffer(*column), texts);
}

}  // namespace

struct RowBlock::Storage {
  // Null for a column without values. In one that grows, a `null_count` above 0 only says that there may be NULLs.
  std::vector<std::shared_ptr<ArrayData>> columns;
  uint32_t capacity = 0;  // 0 for arrays that were kept as they came
  std::atomic<uint32_t> rows_taken = 0;

  const ArrayData* column(size_t index) const { return index < columns.size() ? columns[index].get() : nullptr; }

  bool has_room(uint32_t at, std::span<const ArrayPtr> more, uint32_t rows) const {
    if (uint64_t{at} + rows > capacity) return false;
    for (size_t index = 0; index < more.size(); ++index) {
      const ArrayData *from = values_at(more, index), *to = column(index);
      if (!from) continue;
      if (!to || from->type->id() != to->type->id()) return false;
      const uint64_t text = text_bytes(from, rows);
      if (text > 0 && text_bytes(to, at) + text > static_cast<uint64_t>(to->buffers[2]->size())) return false;
    }
    return true;
  }
};

RowBlock::RowBlock(std::span<const ArrayPtr> columns, uint32_t rows)
    : storage_(std::make_shared<Storage>()), rows_(rows) {
  for (const ArrayPtr& column : columns) {
    storage_->columns.push_back(is_valueless(*column->type()) ? nullptr : column->data());
  }
}

ArrayPtr RowBlock::column(size_t column) const {
  const ArrayData* data = storage_ ? storage_->column(column) : nullptr;
  if (!data) return nullptr;
  if (storage_->capacity == 0) return arrow::MakeArray(storage_->columns[column]);
  return arrow::MakeArray(
      ArrayData::Make(data->type, rows_, data->buffers, data->null_count == 0 ? 0 : arrow::kUnknownNullCount));
}

Cell RowBlock::cell(size_t column, uint32_t row) const {
  const ArrayData* data = storage_ ? storage_->column(column) : nullptr;
  return data ? cell_at(*data, row) : Cell();
}

uint64_t RowBlock::byte_size() const {
  if (!storage_) return 0;
  uint64_t bytes = 0;
  for (const std::shared_ptr<ArrayData>& column : storage_->columns) {
    bytes += column_bytes(column.get(), rows_);
  }
  return bytes;
}

uint64_t RowBlock::byte_size(std::span<const ArrayPtr> columns) {
  uint64_t bytes = 0;
  for (size_t index = 0; index < columns.size(); ++index) {
    bytes += column_bytes(values_at(columns, index), columns[index]->length());
    if (columns[index]->data()->dictionary) bytes += text_size(*columns[index]);
  }
  return bytes;
}

bool RowBlock::repeats_long_texts() const {
  if (!storage_) return false;
  return std::ranges::any_of(storage_->columns, [](const auto& column) { return column && names_long_texts(column); });
}

bool RowBlock::has_successor() const { return storage_ && storage_->rows_taken > rows_; }

const void* RowBlock::first_value(size_t column, size_t width) const {
  if (rows_ == 0) return nullptr;
  const ArrayData& data = *storage_->columns[column];
  return data.buffers[1]->data() + data.offset * width;
}

Result<RowBlock> RowBlock::joined(std::span<const ArrayPtr> columns, uint32_t rows) const {
  arrow::ArrayVector whole;
  for (size_t index = 0; index < std::max(columns.size(), storage_->columns.size()); ++index) {
    ArrayPtr earlier = column(index), more = values_at(columns, index) ? columns[index] : nullptr;
    if (!earlier && !more) {
      whole.push_back(std::make_shared<arrow::NullArray>(rows_ + rows));
      continue;
    }
    const TypePtr type = logical_type((earlier ? earlier : more)->type());
    if (!earlier) earlier = TRY(arrow::MakeArrayOfNull(type, rows_));
    if (!more) more = TRY(arrow::MakeArrayOfNull(type, rows));
    whole.push_back(TRY(concatenate(type, {earlier, more})));
  }
  return RowBlock(whole, rows_ + rows);
}

Result<RowBlock> RowBlock::appended(std::span<const ArrayPtr> columns, uint32_t rows) const {
  const auto repeats = [](const ArrayPtr& column) { return names_long_texts(column->data()); };
  if (repeats_long_texts() || std::ranges::any_of(columns, repeats)) {
    arrow::ArrayVector compact;
    for (const ArrayPtr& column : columns) compact.push_back(TRY(without_unnamed_texts(column)));
    return rows_ == 0 ? RowBlock(compact, rows) : joined(compact, rows);
  }
  const auto is_dictionary_encoded = [](const ArrayPtr& column) {
    return column->type_id() == arrow::Type::DICTIONARY;
  };
  if (std::ranges::any_of(columns, is_dictionary_encoded)) {
    arrow::ArrayVector decoded;
    for (const ArrayPtr& column : columns) decoded.push_back(TRY(plain(column)));
    return appended(decoded, rows);
  }

  RowBlock longer = *this;
  longer.rows_ += rows;
  uint32_t expected = rows_;
  if (!storage_ || !storage_->has_room(rows_, columns, rows) ||
      !storage_->rows_taken.compare_exchange_strong(expected, longer.rows_)) {
    longer.storage_ = std::make_shared<Storage>();
    longer.storage_->capacity = std::max(kLeastRows, uint64_t{2} * rows_ + rows);
    longer.storage_->rows_taken = longer.rows_;
    for (size_t index = 0; index < std::max(columns.size(), storage_ ? storage_->columns.size() : 0); ++index) {
      ArrayPtr earlier = column(index);
      if (earlier) earlier = TRY(plain(earlier));
      const ArrayData *first = earlier ? earlier->data().get() : nullptr, *second = values_at(columns, index);
      std::shared_ptr<ArrayData>& grown = longer.storage_->columns.emplace_back();
      if (!first && !second) continue;
      if (first && second && !first->type->Equals(second->type)) return invalid_input("rows of two types in a column");
      const uint64_t text = text_bytes(first, rows_) + text_bytes(second, rows);
      if (text > INT32_MAX) return invalid_input("more than 2 GiB of changed values in one column of a row group");
      const uint64_t spare = std::min(text_bytes(first, rows_), kMostSpareTextBytes);
      const uint64_t text_room = std::clamp<uint64_t>(text + spare, kLeastTextBytes, INT32_MAX);
      grown = TRY(make_room((first ? first : second)->type, longer.storage_->capacity, text_room));
      write_rows(*grown, 0, first, rows_);
    }
  }

  for (size_t index = 0; index < longer.storage_->columns.size(); ++index) {
    if (const auto& column = longer.storage_->columns[index])
      write_rows(*column, rows_, values_at(columns, index), rows);
  }
  return longer;
}

}  // namespace corvane
