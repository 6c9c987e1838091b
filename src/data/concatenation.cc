#include "data/concatenation.h"

#include <arrow/array/concatenate.h>
#include <arrow/util/binary_view_util.h>
#include <arrow/util/bit_util.h>
#include <arrow/util/bitmap_ops.h>

#include <numeric>

#include "base/parallel.h"
#include "data/array_value.h"
#include "data/cell.h"
#include "data/text_size.h"

namespace corvane {
namespace {

bool has_offsets(const arrow::DataType& type) { return is_text(type) || type.id() == arrow::Type::BINARY; }

using Pieces = std::span<const ArrayPtr>;
// Where each piece begins, and at last where all end.
using Starts = std::vector<int64_t>;

// Copying so many rows takes some tens of microseconds, which is worth another thread.
constexpr int64_t kRowsPerTask = 4 * kBatchRows;

// How text or binary is joined: in any encoding, without a dictionary, or so but with offsets of 64 bits where one
// array needs them or always.
enum class JoinedText : uint8_t { Any, Plain, WideWhereNeeded, Wide };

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

// The texts themselves, where they lie: plain pieces, and each dictionary once for neighbours that share it.
arrow::ArrayVector held_texts(Pieces pieces) {
  arrow::ArrayVector held;
  const std::shared_ptr<arrow::ArrayData>* last = nullptr;
  for (const ArrayPtr& piece : pieces) {
    const std::shared_ptr<arrow::ArrayData>& dictionary = piece->data()->dictionary;
    if (!dictionary || !last || dictionary != *last) held.push_back(dictionary ? arrow::MakeArray(dictionary) : piece);
    last = &dictionary;
  }
  return held;
}

uint64_t text_size(Pieces pieces) {
  uint64_t size = 0;
  for (const ArrayPtr& piece : pieces) size += corvane::text_size(*piece);
  return size;
}

Result<ArrayPtr> join_texts(const arrow::ArrayVector& pieces, JoinedText form);

// Under one dictionary of all texts that are held.
Result<ArrayPtr> join_codes(Pieces pieces, const Starts& rows) {
  const ArrayPtr entries = TRY(join_texts(held_texts(pieces), JoinedText::Plain));
  Vector<uint32_t> codes(rows.back());
  uint32_t first = 0, next = 0;
  for (size_t i = 0; i < pieces.size(); ++i) {
    const std::shared_ptr<arrow::ArrayData>& dictionary = pieces[i]->data()->dictionary;
    if (i == 0 || !dictionary || dictionary != pieces[i - 1]->data()->dictionary) {
      first = std::exchange(next, next + (dictionary ? dictionary->length : pieces[i]->length()));
    }
    const uint32_t* own = dictionary ? values_of<uint32_t>(*pieces[i]).data() : nullptr;
    for (int64_t row = 0; row < pieces[i]->length(); ++row) codes[rows[i] + row] = first + (own ? own[row] : row);
  }
  return std::make_shared<arrow::DictionaryArray>(
      dictionary_text_type(), make_array(arrow::uint32(), std::move(codes), TRY(joined_validity(pieces, rows))),
      as_dictionary(*entries));
}

// Coded pieces go straight into the whole, without becoming plain first.
Result<ArrayPtr> join_texts(const arrow::ArrayVector& pieces, JoinedText form) {
  constexpr int64_t kRepeatedBytes = 8 << 20;
  const Starts rows = row_starts(pieces);
  Starts bytes(rows.size());
  TRY(for_each_piece(rows, [&](size_t i) { bytes[i + 1] = corvane::text_size(*pieces[i]); }));
  std::partial_sum(bytes.begin(), bytes.end(), bytes.begin());

  const bool text = is_text(*pieces[0]->type());
  if (form == JoinedText::Any && text && bytes.back() > kRepeatedBytes &&
      static_cast<uint64_t>(bytes.back() - kRepeatedBytes) > text_size(held_texts(pieces))) {
    return join_codes(pieces, rows);
  }
  if (bytes.back() <= INT32_MAX && form != JoinedText::Wide) {
    return join_measured_texts<int32_t>(text ? arrow::utf8() : arrow::binary(), pieces, rows, bytes);
  }
  if (form < JoinedText::WideWhereNeeded) return invalid_input("the values of one column in one batch exceed 2 GiB");
  return join_measured_texts<int64_t>(text ? arrow::large_utf8() : arrow::large_binary(), pieces, rows, bytes);
}

Result<ArrayPtr> view_texts(const arrow::ArrayVector& pieces) {
  using View = arrow::BinaryViewType::c_type;
  const Starts rows = row_starts(pieces);
  BufferPtr views = TRY(allocate<View>(rows.back()));
  arrow::BufferVector buffers = {TRY(joined_validity(pieces, rows)), views};
  for (const ArrayPtr& piece : pieces) {
    const arrow::ArrayData& texts = piece->data()->dictionary ? *piece->data()->dictionary : *piece->data();
    buffers.push_back(texts.buffers[2] ? texts.buffers[2] : std::make_shared<arrow::Buffer>(nullptr, 0));
  }
  TRY(for_each_piece(rows, [&](size_t i) {
    View* out = views->mutable_data_as<View>() + rows[i];
    const char* start = buffers[2 + i]->data_as<char>();
    for (int64_t row = 0; row < pieces[i]->length(); ++row) {
      const Cell cell = cell_at(*pieces[i]->data(), row);
      out[row] = cell.valid ? arrow::util::ToBinaryView(cell.view(), static_cast<int32_t>(i),
                                                        static_cast<int32_t>(cell.bytes - start))
                            : View{};
    }
  }));
  const TypePtr type = is_text(*pieces[0]->type()) ? arrow::utf8_view() : arrow::binary_view();
  return arrow::MakeArray(arrow::ArrayData::Make(type, rows.back(), std::move(buffers)));
}

// At least one piece.
Result<ArrayPtr> join(const arrow::ArrayVector& pieces, JoinedText form) {
  const TypePtr& type = pieces[0]->type();
  if (pieces.size() == 1 && type->id() != arrow::Type::DICTIONARY) return pieces[0];
  for (const ArrayPtr& piece : pieces) {
    if (piece->type() != type && !logical_type(piece->type())->Equals(*logical_type(type))) {
      return invalid_data("cannot join arrays of the types ", type->ToString(), " and ", piece->type()->ToString());
    }
  }
  if (has_offsets(*type)) return join_texts(pieces, form);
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

uint64_t text_size(const arrow::Array& array) {
  if (arrow::is_binary_view_like(array.type_id())) {
    uint64_t size = 0;
    for (int64_t row = 0; row < array.length(); ++row) size += cell_at(*array.data(), row).number;
    return size;
  }
  if (!array.data()->dictionary) {
    return has_offsets(*array.type()) ? static_cast<const arrow::BinaryArray&>(array).total_values_length() : 0;
  }
  uint64_t size = 0;
  for_each_dictionary_text(array, [&](int64_t, int32_t, int32_t length) { size += length; });
  return size;
}

uint64_t coded_text_size(const arrow::RecordBatch& batch) {
  uint64_t size = 0;
  for (const ArrayPtr& column : batch.columns()) size += column->data()->dictionary ? text_size(*column) : 0;
  return size;
}

Status cut_by_text(const BatchPtr& batch, uint64_t most_bytes, FunctionRef<Status(const BatchPtr&)> sink) {
  const int64_t half = batch->num_rows() / 2;
  if (half == 0 || coded_text_size(*batch) <= most_bytes) return sink(batch);
  TRY(cut_by_text(batch->Slice(0, half), most_bytes, sink));
  return cut_by_text(batch->Slice(half), most_bytes, sink);
}

Result<ArrayPtr> plain(const ArrayPtr& array) {
  return array->type_id() == arrow::Type::DICTIONARY ? join_texts({array}, JoinedText::Plain) : array;
}

Result<ArrayPtr> concatenate(const TypePtr& type, const arrow::ArrayVector& pieces) {
  if (pieces.empty()) return to_result(arrow::MakeEmptyArray(logical_type(type)));
  if (pieces.size() == 1) return pieces[0];
  const std::shared_ptr<arrow::ArrayData>& dictionary = pieces[0]->data()->dictionary;
  const auto shares_dictionary = [&](const ArrayPtr& piece) { return piece->data()->dictionary == dictionary; };
  if (dictionary && std::ranges::all_of(pieces, shares_dictionary)) {
    return join_fixed_width(dictionary_text_type(), sizeof(uint32_t), pieces);
  }
  return join(pieces, JoinedText::Any);
}

Result<BatchPtr> concatenate(const SchemaPtr& schema, const Batches& batches) {
  arrow::ArrayVector columns =
      TRY(join_columns(schema->num_fields(), batches, [&](int column, arrow::ArrayVector pieces) {
        return concatenate(schema->field(column)->type(), pieces);
      }));
  return make_batch(schema, count_rows(batches), std::move(columns));
}

Result<ArrayPtr> line_up(const TypePtr& type, const arrow::ArrayVector& pieces) {
  constexpr uint64_t kMostJoinedBytes = 1 << 30;
  const bool is_long = pieces.size() > 1 && has_offsets(*type) && text_size(held_texts(pieces)) > kMostJoinedBytes;
  return is_long ? view_texts(pieces) : concatenate(type, pieces);
}

Result<BatchPtr> line_up(const SchemaPtr& schema, const Batches& batches) {
  const auto line_up_column = [&](int column, const arrow::ArrayVector& pieces) {
    return line_up(schema->field(column)->type(), pieces);
  };
  return make_batch(schema, count_rows(batches), TRY(join_columns(schema->num_fields(), batches, line_up_column)));
}

Status take_in_batches(const BatchPtr& lined_up, RowSpan rows, FunctionRef<Status(const BatchPtr&)> sink) {
  constexpr uint64_t kMostBytes = 256 << 20;
  do {
    size_t count = rows.size();
    for (const ArrayPtr& column : lined_up->columns()) {
      if (!arrow::is_binary_view_like(column->type_id())) continue;
      uint64_t size = 0;
      for (size_t i = 0; i < count; ++i) {
        size += cell_at(*column->data(), rows[i]).number;
        if (i > 0 && size > kMostBytes) count = i;
      }
    }
    TRY(sink(TRY(take(lined_up, rows.first(count)))));
    rows = rows.subspan(count);
  } while (!rows.empty());
  return {};
}

Result<BatchPtr> exported_as_one(const arrow::Schema& schema, const Batches& batches) {
  const SchemaPtr outside = exported_schema(schema);
  const auto join_column = [&](int column, const arrow::ArrayVector& pieces) -> Result<ArrayPtr> {
    if (pieces.empty()) return to_result(arrow::MakeEmptyArray(outside->field(column)->type()));
    if (schema.field(column)->type() == blob_type()) return join_texts(pieces, JoinedText::Wide);
    return exported(TRY(join(pieces, JoinedText::WideWhereNeeded)));
  };
  arrow::ArrayVector columns = TRY(join_columns(schema.num_fields(), batches, join_column));
  return make_batch(outside, count_rows(batches), std::move(columns));
}

}  // namespace corvane
