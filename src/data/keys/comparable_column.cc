#include "data/keys/comparable_column.h"

#include <arrow/compute/api.h>

#include "data/bitmap.h"

namespace corvane {
namespace {

// Arrow's cast would copy the whole buffer of which these may be a few rows.
Result<ArrayPtr> vectors_as_bytes(const arrow::ExtensionArray& vectors) {
  const auto& stored = static_cast<const arrow::FixedSizeBinaryArray&>(*vectors.storage());
  const int64_t rows = stored.length(), width = stored.byte_width();
  if (rows * width > INT32_MAX) return fail(ErrorKind::OutOfMemory, "the vectors of one batch take more than 2 GiB");
  Vector<int32_t> ends(rows + 1);
  for (int64_t row = 0; row <= rows; ++row) ends[row] = static_cast<int32_t>(row * width);
  const BufferPtr& values = stored.data()->buffers[1];
  const BufferPtr bytes = values ? arrow::SliceBuffer(values, stored.offset() * width, rows * width) : nullptr;
  return arrow::MakeArray(
      arrow::ArrayData::Make(arrow::binary(), rows, {validity_buffer(vectors), to_buffer(std::move(ends)), bytes}));
}

}  // namespace

Result<ArrayPtr> comparable(const ArrayPtr& array) {
  switch (array->type_id()) {
    case arrow::Type::NA:
      return to_result(arrow::MakeArrayOfNull(arrow::int64(), array->length()));
    case arrow::Type::BOOL:
      return to_result(arrow::compute::Cast(*array, arrow::int64()));
    case arrow::Type::DATE32:
      return to_result(arrow::compute::Cast(*TRY(array->View(arrow::int32())), arrow::int64()));
    case arrow::Type::EXTENSION:
      return vectors_as_bytes(static_cast<const arrow::ExtensionArray&>(*array));
    default:
      return array;
  }
}

ComparableColumn::ComparableColumn(ArrayPtr array) : array_(std::move(array)), first_bit_(array_->offset()) {
  const arrow::ArrayData& data = *array_->data();
  if (array_->null_count() > 0) validity_ = array_->null_bitmap_data();
  if (arrow::is_binary_view_like(data.type->id())) {
    kind_ = Kind::Bytes;
    views_ = data.GetValues<arrow::BinaryViewType::c_type>(1);
    return;
  }
  if (!data.dictionary && !arrow::is_binary_like(data.type->id())) {
    kind_ = data.type->id() == arrow::Type::DOUBLE ? Kind::Float : Kind::Integer;
    values_ = data.GetValues<int64_t>(1);
    return;
  }
  kind_ = Kind::Bytes;
  if (data.dictionary) codes_ = data.GetValues<uint32_t>(1);
  const arrow::ArrayData& entries = data.dictionary ? *data.dictionary : data;
  offsets_ = entries.GetValues<int32_t>(1);
  const BufferPtr& bytes = entries.buffers[2];
  const std::string_view all = bytes && bytes->size() > 0 ? std::string_view(*bytes) : "";
  values_ = all.data();
  bytes_end_ = all.data() + all.size();
}

Result<ComparableColumns> comparable_columns(const arrow::ArrayVector& columns, std::span<const TypePtr> types) {
  ComparableColumns keys;
  keys.reserve(columns.size());
  for (size_t i = 0; i < columns.size(); ++i) {
    const bool is_alike = types.empty() || logical_type(columns[i]->type())->Equals(*types[i]);
    keys.emplace_back(
        TRY(comparable(is_alike ? columns[i] : TRY(arrow::MakeArrayOfNull(types[i], columns[i]->length())))));
  }
  return keys;
}

}  // namespace corvane
