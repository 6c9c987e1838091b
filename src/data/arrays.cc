#include "data/arrays.h"

#include <arrow/compute/api.h>
#include <arrow/compute/initialize.h>
#include <arrow/util/bit_util.h>
#include <arrow/util/bitmap_ops.h>
#include <arrow/util/bitmap_reader.h>

#include <bit>

#include "base/check.h"
#include "data/bitmap.h"
#include "data/cell.h"
#include "data/concatenation.h"

namespace corvane {
namespace {

BufferPtr take_bits(const arrow::Buffer& bits, int64_t offset, RowSpan rows) {
  const auto bit = [=, bytes = bits.data()](size_t i) { return arrow::bit_util::GetBit(bytes, offset + rows[i]); };
  return Bitmap::from(rows.size(), bit).into_buffer();
}

template <class T>
Result<BufferPtr> take_values(const arrow::Array& array, RowSpan rows) {
  BufferPtr taken = TRY(allocate<T>(rows.size()));
  std::ranges::transform(rows, taken->mutable_data_as<T>(),
                         [values = values_of<T>(array).data()](uint32_t row) { return values[row]; });
  return taken;
}

// Null for a type whose values are not 1, 32 or 64 bits wide.
Result<BufferPtr> take_fixed_width(const arrow::Array& array, RowSpan rows) {
  switch (array.type_id()) {
    case arrow::Type::BOOL:
      return take_bits(*array.data()->buffers[1], array.offset(), rows);
    case arrow::Type::DATE32:
    case arrow::Type::INT32:
    case arrow::Type::DICTIONARY:
      return take_values<uint32_t>(array, rows);
    case arrow::Type::INT64:
    case arrow::Type::DOUBLE:
    case arrow::Type::TIMESTAMP:
      return take_values<uint64_t>(array, rows);
    default:
      return nullptr;
  }
}

Result<ArrayPtr> take_views(const arrow::Array& views, RowSpan rows) {
  Vector<Cell> cells(rows.size());
  std::ranges::transform(rows, cells.begin(), [&](uint32_t row) { return cell_at(*views.data(), row); });
  return array_of(views.type_id() == arrow::Type::STRING_VIEW ? arrow::utf8() : arrow::binary(), cells);
}

// Whether the rows have much more text than the whole array, so that some of it would be copied again and again.
bool repeat_long_texts(const arrow::Array& array, RowSpan rows) {
  constexpr int64_t kMuchText = 1 << 20;
  if (array.type_id() != arrow::Type::STRING) return false;
  const auto& texts = static_cast<const arrow::StringArray&>(array);
  const int64_t all = texts.total_values_length(), most = all * std::ssize(rows);
  if (most <= kMuchText) return false;
  int64_t size = 0;
  for (const uint32_t row : rows) size += texts.value_length(row);
  return size > all + kMuchText;
}

}  // namespace

Status initialize_arrow() {
  TRY(arrow::compute::Initialize());
  const ArrayPtr first = TRY(arrow::MakeArrayFromScalar(arrow::Int64Scalar(0), 1));
  TRY(arrow::compute::Take(*first, *first));
  return {};
}

Result<ArrayPtr> take(const ArrayPtr& array, RowSpan rows) {
  DCHECK(std::ranges::all_of(rows, [&](uint32_t row) { return row < array->length(); }));
  if (arrow::is_binary_view_like(array->type_id())) return take_views(*array, rows);
  if (rows.empty()) return array->Slice(0, 0);
  // A slice keeps all of the array in memory.
  constexpr int64_t kFewRows = 64;
  if (rows.size() == 1 && array->length() <= kFewRows) return array->Slice(rows[0], 1);
  // Where there are NULLs, Arrow's kernel branches at every row and takes 7 ns for one.
  if (BufferPtr values = TRY(take_fixed_width(*array, rows))) {
    BufferPtr validity = array->null_count() > 0 ? take_bits(*array->null_bitmap(), array->offset(), rows) : nullptr;
    const auto taken =
        arrow::ArrayData::Make(array->type(), std::ssize(rows), {std::move(validity), std::move(values)});
    taken->dictionary = array->data()->dictionary;
    return arrow::MakeArray(taken);
  }
  if (repeat_long_texts(*array, rows)) {
    BufferPtr validity = array->null_count() > 0 ? take_bits(*array->null_bitmap(), array->offset(), rows) : nullptr;
    const ArrayPtr codes = make_array(arrow::uint32(), Vector<uint32_t>(rows.begin(), rows.end()), std::move(validity));
    return std::make_shared<arrow::DictionaryArray>(dictionary_text_type(), codes, as_dictionary(*array));
  }
  const arrow::UInt32Array indices(std::ssize(rows), arrow::Buffer::Wrap(rows.data(), rows.size()));
  return to_result(arrow::compute::Take(*array, indices, arrow::compute::TakeOptions::NoBoundsCheck()));
}

Result<BatchPtr> take(const BatchPtr& batch, RowSpan rows) {
  arrow::ArrayVector columns;
  for (const ArrayPtr& column : batch->columns()) columns.push_back(TRY(take(column, rows)));
  return arrow::RecordBatch::Make(batch->schema(), std::ssize(rows), std::move(columns));
}

ArrayPtr as_dictionary(const arrow::Array& texts) {
  const arrow::ArrayData& data = *texts.data();
  return std::make_shared<arrow::StringArray>(data.length, data.buffers[1], data.buffers[2], nullptr, 0, data.offset);
}

Selection set_bits(const uint8_t* bits, int64_t offset, int64_t length) {
  // Four are written at once, wanted or not: a branch for each bit is often mispredicted.
  constexpr int kAtOnce = 4;
  const size_t count = arrow::internal::CountSetBits(bits, offset, length);
  Selection rows(count + kAtOnce);
  uint32_t* out = rows.data();
  arrow::internal::BitmapUInt64Reader words(bits, offset, length);
  for (int64_t first = 0; first < length; first += 64) {
    uint64_t word = words.NextWord();
    const int found = std::popcount(word);
    for (int done = 0; done < found; done += kAtOnce) {
      for (int i = 0; i < kAtOnce; ++i, word &= word - 1) out[done + i] = first + std::countr_zero(word);
    }
    out += found;
  }
  rows.resize(count);
  return rows;
}

BatchPtr make_batch(const SchemaPtr& schema, int64_t rows, arrow::ArrayVector columns) {
  DCHECK(std::ssize(columns) == schema->num_fields());
  DCHECK(std::ranges::all_of(columns, [&](const ArrayPtr& column) { return column->length() == rows; }));
  arrow::FieldVector fields;
  for (size_t i = 0; i < columns.size(); ++i) {
    if (columns[i]->type_id() == schema->field(i)->type()->id()) continue;
    if (fields.empty()) fields = schema->fields();
    fields[i] = fields[i]->WithType(columns[i]->type());
  }
  return arrow::RecordBatch::Make(fields.empty() ? schema : arrow::schema(std::move(fields)), rows, std::move(columns));
}

int64_t count_rows(const Batches& batches) {
  int64_t rows = 0;
  for (const BatchPtr& batch : batches) rows += batch->num_rows();
  return rows;
}

bool ascends(const arrow::Array& numbers) {
  const bool is_integer = numbers.type_id() == arrow::Type::INT64 || numbers.type_id() == arrow::Type::TIMESTAMP;
  if (!is_integer || numbers.null_count() > 0) return false;
  const std::span<const int64_t> values = values_of<int64_t>(numbers);
  bool ascends = true;
  for (size_t i = 1; i < values.size(); ++i) ascends &= values[i - 1] < values[i];
  return ascends;
}

}  // namespace corvane
