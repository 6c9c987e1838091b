#include "data/arrays.h"

#include <arrow/array/concatenate.h>
#include <arrow/compute/api.h>
#include <arrow/compute/initialize.h>
#include <arrow/util/bit_util.h>
#include <arrow/util/bitmap_ops.h>
#include <arrow/util/bitmap_reader.h>

#include <bit>

#include "base/parallel.h"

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

Result<ArrayPtr> plain(const ArrayPtr& array) {
  if (array->type_id() != arrow::Type::DICTIONARY) return array;
  const auto& coded = static_cast<const arrow::DictionaryArray&>(*array);
  return to_result(
      arrow::compute::Take(*coded.dictionary(), *coded.indices(), arrow::compute::TakeOptions::NoBoundsCheck()));
}

Result<ArrayPtr> concatenate(const TypePtr& type, const arrow::ArrayVector& pieces) {
  if (pieces.empty()) return to_result(arrow::MakeEmptyArray(logical_type(type)));
  if (pieces.size() == 1) return pieces[0];

  const std::shared_ptr<arrow::ArrayData>& dictionary = pieces[0]->data()->dictionary;
  const bool keep_codes = dictionary && std::ranges::all_of(pieces, [&](const ArrayPtr& piece) {
                            return piece->data()->dictionary == dictionary;
                          });
  arrow::ArrayVector alike;
  for (const ArrayPtr& piece : pieces) {
    alike.push_back(keep_codes ? static_cast<const arrow::DictionaryArray&>(*piece).indices() : TRY(plain(piece)));
  }
  ArrayPtr whole = TRY(arrow::Concatenate(alike));
  if (!keep_codes) return whole;
  const std::shared_ptr<arrow::ArrayData> coded = whole->data()->Copy();
  coded->type = dictionary_text_type();
  coded->dictionary = dictionary;
  return arrow::MakeArray(coded);
}

Result<BatchPtr> concatenate(const SchemaPtr& schema, const Batches& batches) {
  const int64_t rows = count_rows(batches);
  arrow::ArrayVector columns(schema->num_fields());
  const size_t columns_per_task = rows > kBatchRows ? 1 : columns.size() + 1;
  TRY(parallel_ranges(columns.size(), columns_per_task, [&](size_t begin, size_t end) -> Status {
    for (size_t column = begin; column < end; ++column) {
      arrow::ArrayVector pieces;
      for (const BatchPtr& batch : batches) pieces.push_back(batch->column(column));
      columns[column] = TRY(concatenate(schema->field(column)->type(), pieces));
    }
    return {};
  }));
  return make_batch(schema, rows, std::move(columns));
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
