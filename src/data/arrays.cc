#include "data/arrays.h"

#include <arrow/compute/api.h>
#include <arrow/compute/initialize.h>
#include <arrow/util/bit_util.h>
#include <arrow/util/bitmap_ops.h>
#include <arrow/util/bitmap_reader.h>

#include <bit>

namespace corvane {

Status initialize_arrow() {
  static const Status status = to_result(arrow::compute::Initialize());
  return status;
}

Result<ArrayPtr> take(const ArrayPtr& array, RowSpan rows) {
  if (rows.empty()) return array->Slice(0, 0);
  if (rows.size() == 1) return array->Slice(rows[0], 1);
  const arrow::UInt32Array indices(std::ssize(rows), arrow::Buffer::Wrap(rows.data(), rows.size()));
  return to_result(arrow::compute::Take(*array, indices, arrow::compute::TakeOptions::NoBoundsCheck()));
}

Result<BatchPtr> take(const BatchPtr& batch, RowSpan rows) {
  arrow::ArrayVector columns;
  for (const ArrayPtr& column : batch->columns()) columns.push_back(TRY(take(column, rows)));
  return arrow::RecordBatch::Make(batch->schema(), std::ssize(rows), std::move(columns));
}

Selection set_bits(const uint8_t* bits, int64_t offset, int64_t length) {
  Selection rows(arrow::internal::CountSetBits(bits, offset, length));
  uint32_t* out = rows.data();
  arrow::internal::BitmapUInt64Reader words(bits, offset, length);
  for (int64_t first = 0; first < length; first += 64) {
    for (uint64_t word = words.NextWord(); word; word &= word - 1) *out++ = first + std::countr_zero(word);
  }
  return rows;
}

Selection true_rows(const arrow::Array& mask) {
  if (mask.null_count() == mask.length()) return {};
  const uint8_t* bits = mask.data()->buffers[1]->data();
  if (mask.null_count() == 0) return set_bits(bits, mask.offset(), mask.length());
  Vector<uint8_t> valid_bits(arrow::bit_util::BytesForBits(mask.length()));
  arrow::internal::BitmapAnd(bits, mask.offset(), mask.null_bitmap_data(), mask.offset(), mask.length(), 0,
                             valid_bits.data());
  return set_bits(valid_bits.data(), 0, mask.length());
}

BatchPtr make_batch(const SchemaPtr& schema, int64_t rows, arrow::ArrayVector columns) {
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

}  // namespace corvane
