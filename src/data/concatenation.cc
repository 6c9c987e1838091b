#include "data/concatenation.h"

#include <arrow/array/concatenate.h>
#include <arrow/compute/api.h>
#include <arrow/util/bit_util.h>
#include <arrow/util/bitmap_ops.h>

#include <numeric>

#include "base/parallel.h"
#include "data/array_value.h"

namespace corvane {
namespace {

using Pieces = std::span<const ArrayPtr>;
// Where each piece begins, and at last where all end.
using Starts = std::vector<int64_t>;

// Copying so many rows takes some tens of microseconds, which is worth another thread.
constexpr int64_t kRowsPerTask = 4 * kBatchRows;

// Whether joined text or binary may have offsets of 64 bits.
enum class WideOffsets : uint8_t { Never, WhereNeeded, Always };

Starts row_starts(Pieces pieces) {
  Starts starts{0};
  for (const ArrayPtr& piece : pieces) starts.push_back(starts.back() + piece->length());
  return starts;
}

Status for_each_piece(const Starts& rows, auto copy) {
  const size_t count = rows.size() - 1, tasks = 1 + rows.back() / kRowsPerTask;
  return parallel_ranges(count, (count + tasks - 1) / tasks, [&](size_t begin, size_t end) -> Status {
    for (size_t piece = begin; piece < end; ++piece) {
      if (rows[piece] < rows[piece + 1]) copy(piece);
    }
    return {};
  });
}

Result<BufferPtr> joined_validity(Pieces pieces, const Starts& rows) {
  if (std::ranges::none_of(pieces, [](const ArrayPtr& piece) { return piece->null_count() > 0; })) return nullptr;
  BufferPtr bits = TRY(arrow::AllocateEmptyBitmap(rows.back()));
  for (size_t i = 0; i < pieces.size(); ++i) {
    const arrow::Array& piece = *pieces[i];
    if (piece.null_count() == 0) {
      arrow::bit_util::SetBitsTo(bits->mutable_data(), rows[i], piece.length(), true);
    } else {
      arrow::internal::CopyBitmap(piece.null_bitmap_data(), piece.offset(), piece.length(), bits->mutable_data(),
                                  rows[i]);
    }
  }
  return bits;
}

Result<ArrayPtr> join_fixed_width(const TypePtr& type, size_t width, Pieces pieces) {
  const Starts rows = row_starts(pieces);
  BufferPtr values = TRY(allocate<uint8_t>(rows.back() * width));
  TRY(for_each_piece(rows, [&](size_t i) {
    const arrow::ArrayData& piece = *pieces[i]->data();
    std::memcpy(values->mutable_data() + rows[i] * width, piece.buffers[1]->data() + piece.offset * width,
                piece.length * width);
  }));
  BufferPtr validity = TRY(joined_validity(pieces, rows));
  const auto whole = arrow::ArrayData::Make(type, rows.back(), {std::move(validity), std::move(values)});
  whole->dictionary = pieces[0]->data()->dictionary;
  return arrow::MakeArray(whole);
}

// Calls `visit(row, start, length)` with the place of each row's text in the dictionary's data; of NULL, an empty one.
void for_each_dictionary_text(const arrow::Array& encoded, auto visit) {
  const int32_t* offsets = encoded.data()->dictionary->GetValues<int32_t>(1);
  const uint32_t* keys = values_of<uint32_t>(encoded).data();
  const uint8_t* valid = encoded.null_count() > 0 ? encoded.null_bitmap_data() : nullptr;
  for (int64_t row = 0, count = encoded.length(), first = encoded.offset(); row < count; ++row) {
    if (valid && !arrow::bit_util::GetBit(valid, first + row)) {
      visit(row, 0, 0);
    } else {
      visit(row, offsets[keys[row]], offsets[keys[row] + size_t{1}] - offsets[keys[row]]);
    }
  }
}

int64_t text_size(const arrow::Array& piece) {
  if (!piece.data()->dictionary) return static_cast<const arrow::BinaryArray&>(piece).total_values_length();
  int64_t size = 0;
  for_each_dictionary_text(piece, [&](int64_t, int32_t, int32_t length) { size += length; });
  return size;
}

// Fills `data` from `position` to `end`, and `ends` with where each text ends.
template <class Offset>
void copy_texts(const arrow::Array& piece, uint8_t* data, int64_t position, int64_t end, Offset* __restrict ends) {
  if (!piece.data()->dictionary) {
    const auto& texts = static_cast<const arrow::BinaryArray&>(piece);
    const int32_t* offsets = texts.raw_value_offsets();
    const Offset shift = position - offsets[0];
    for (int64_t row = 0, count = texts.length(); row < count; ++row) ends[row] = offsets[row + 1] + shift;
    std::copy_n(texts.raw_data() + offsets[0], end - position, data + position);
    return;
  }
  // A short text is copied with whatever follows it, which the next one overwrites: no call, and no branch on its
  // length.
  constexpr int64_t kShort = 16;
  const BufferPtr& entries = piece.data()->dictionary->buffers[2];
  const uint8_t* source = entries ? entries->data() : nullptr;
  const int64_t last_start = (entries ? entries->size() : 0) - kShort, last_position = end - kShort;
  for_each_dictionary_text(piece, [&](int64_t row, int32_t start, int32_t length) {
    if (length <= kShort && start <= last_start && position <= last_position) {
      std::memcpy(data + position, source + start, kShort);
    } else {
      std::copy_n(source + start, length, data + position);
    }
    ends[row] = position += length;
  });
}

template <class Offset>
Result<ArrayPtr> join_measured_texts(const TypePtr& type, Pieces pieces, const Starts& rows, const Starts& bytes) {
  BufferPtr offsets = TRY(allocate<Offset>(rows.back() + 1));
  BufferPtr data = TRY(allocate<uint8_t>(bytes.back()));
  Offset* ends = offsets->mutable_data_as<Offset>();
  *ends++ = 0;
  TRY(for_each_piece(
      rows, [&](size_t i) { copy_texts(*pieces[i], data->mutable_data(), bytes[i], bytes[i + 1], ends + rows[i]); }));
  BufferPtr validity = TRY(joined_validity(pieces, rows));
  return arrow::MakeArray(
      arrow::ArrayData::Make(type, rows.back(), {std::move(validity), std::move(offsets), std::move(data)}));
}

// Coded pieces go straight into the whole, without becoming plain first.
Result<ArrayPtr> join_texts(arrow::ArrayVector pieces, WideOffsets wide) {
  for (ArrayPtr& piece : pieces) {
    if (!piece->data()->dictionary || piece->data()->dictionary->GetNullCount() == 0) continue;
    const auto& encoded = static_cast<const arrow::DictionaryArray&>(*piece);
    piece = TRY(arrow::compute::Take(*encoded.dictionary(), *encoded.indices()));
  }
  const Starts rows = row_starts(pieces);
  Starts bytes(rows.size());
  TRY(for_each_piece(rows, [&](size_t i) { bytes[i + 1] = text_size(*pieces[i]); }));
  std::partial_sum(bytes.begin(), bytes.end(), bytes.begin());

  const bool text = is_text(*pieces[0]->type());
  if (bytes.back() <= INT32_MAX && wide != WideOffsets::Always) {
    return join_measured_texts<int32_t>(text ? arrow::utf8() : arrow::binary(), pieces, rows, bytes);
  }
  if (wide == WideOffsets::Never) return invalid_input("the values of one column in one batch exceed 2 GiB");
  return join_measured_texts<int64_t>(text ? arrow::large_utf8() : arrow::large_binary(), pieces, rows, bytes);
}

bool has_offsets(const arrow::DataType& type) { return is_text(type) || type.id() == arrow::Type::BINARY; }

// At least one piece.
Result<ArrayPtr> join(const arrow::ArrayVector& pieces, WideOffsets wide) {
  const TypePtr& type = pieces[0]->type();
  if (pieces.size() == 1 && type->id() != arrow::Type::DICTIONARY) return pieces[0];
  for (const ArrayPtr& piece : pieces) {
    if (piece->type() != type && !logical_type(piece->type())->Equals(*logical_type(type))) {
      return invalid_data("cannot join arrays of the types ", type->ToString(), " and ", piece->type()->ToString());
    }
  }
  if (has_offsets(*type)) return join_texts(pieces, wide);
  const VectorType* vectors = as_vector_type(*type);
  const int width = vectors ? vectors->storage_type()->byte_width() : type->byte_width();
  return width > 0 ? join_fixed_width(type, width, pieces) : to_result(arrow::Concatenate(pieces));
}

Result<arrow::ArrayVector> join_columns(int count, const Batches& batches, auto join_column) {
  arrow::ArrayVector columns(count);
  const size_t columns_per_task = count_rows(batches) > kBatchRows ? 1 : count + 1;
  TRY(parallel_ranges(count, columns_per_task, [&](size_t begin, size_t end) -> Status {
    for (size_t column = begin; column < end; ++column) {
      arrow::ArrayVector pieces;
      pieces.reserve(batches.size());
      for (const BatchPtr& batch : batches) pieces.push_back(batch->column(column));
      columns[column] = TRY(join_column(column, std::move(pieces)));
    }
    return {};
  }));
  return columns;
}

}  // namespace

Result<ArrayPtr> plain(const ArrayPtr& array) {
  return array->type_id() == arrow::Type::DICTIONARY ? join_texts({array}, WideOffsets::Never) : array;
}

Result<ArrayPtr> concatenate(const TypePtr& type, const arrow::ArrayVector& pieces) {
  if (pieces.empty()) return to_result(arrow::MakeEmptyArray(logical_type(type)));
  if (pieces.size() == 1) return pieces[0];
  const std::shared_ptr<arrow::ArrayData>& dictionary = pieces[0]->data()->dictionary;
  const auto shares_dictionary = [&](const ArrayPtr& piece) { return piece->data()->dictionary == dictionary; };
  if (dictionary && std::ranges::all_of(pieces, shares_dictionary)) {
    return join_fixed_width(dictionary_text_type(), sizeof(uint32_t), pieces);
  }
  return join(pieces, WideOffsets::Never);
}

Result<BatchPtr> concatenate(const SchemaPtr& schema, const Batches& batches) {
  arrow::ArrayVector columns =
      TRY(join_columns(schema->num_fields(), batches, [&](int column, arrow::ArrayVector pieces) {
        return concatenate(schema->field(column)->type(), pieces);
      }));
  return make_batch(schema, count_rows(batches), std::move(columns));
}

Result<BatchPtr> exported_as_one(const arrow::Schema& schema, const Batches& batches) {
  const SchemaPtr outside = exported_schema(schema);
  const auto join_column = [&](int column, arrow::ArrayVector pieces) -> Result<ArrayPtr> {
    if (pieces.empty()) return to_result(arrow::MakeEmptyArray(outside->field(column)->type()));
    if (schema.field(column)->type() == blob_type()) return join_texts(pieces, WideOffsets::Always);
    // The items of lists may be dictionary-encoded in one piece and plain in the next.
    if (pieces[0]->type_id() == arrow::Type::LIST) {
      for (ArrayPtr& piece : pieces) piece = TRY(exported(piece));
    }
    return exported(TRY(join(pieces, WideOffsets::WhereNeeded)));
  };
  arrow::ArrayVector columns = TRY(join_columns(schema.num_fields(), batches, join_column));
  return make_batch(outside, count_rows(batches), std::move(columns));
}

}  // namespace corvane
