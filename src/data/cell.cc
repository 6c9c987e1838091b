#include "data/cell.h"

#include <arrow/util/binary_view_util.h>
#include <arrow/util/bit_util.h>

#include <unordered_map>

#include "data/array_value.h"
#include "data/bitmap.h"

namespace corvane {
namespace {

using Id = arrow::Type;
using Cells = std::span<const Cell>;

template <class T>
Result<BufferPtr> numbers_buffer(Cells cells) {
  BufferPtr numbers = TRY(allocate<T>(cells.size()));
  std::ranges::transform(cells, numbers->mutable_data_as<T>(), &Cell::number);
  return numbers;
}

Result<BufferPtr> payloads_of(Cells cells, size_t width) {
  BufferPtr payloads = TRY(allocate<char>(cells.size() * width));
  char* target = payloads->mutable_data_as<char>();
  for (const Cell& cell : cells) {
    if (cell.valid && cell.view().size() != width) {
      return invalid_data("vector row has ", cell.number, " bytes, expected ", width);
    }
    target = cell.valid ? std::copy_n(cell.bytes, width, target) : std::fill_n(target, width, 0);
  }
  return payloads;
}

uint64_t text_bytes(Cells cells) {
  uint64_t size = 0;
  for (const Cell& cell : cells) size += cell.number;
  return size;
}

Status add_texts(Cells cells, arrow::BufferVector& buffers) {
  const uint64_t size = text_bytes(cells);
  if (size > INT32_MAX) return invalid_input("the values of one column in one batch exceed 2 GiB");
  buffers.push_back(TRY(allocate<int32_t>(cells.size() + 1)));
  buffers.push_back(TRY(allocate<char>(size)));
  int32_t* offset = buffers[1]->mutable_data_as<int32_t>();
  char* data = buffers[2]->mutable_data_as<char>();
  *offset = 0;
  for (const Cell& cell : cells) {
    std::copy_n(cell.bytes, cell.number, data + *offset);
    offset[1] = *offset + cell.number;
    ++offset;
  }
  return {};
}

// Dictionary-encoded, with each text once that cells share where it lies. Null where they share little.
Result<ArrayPtr> shared_texts(Cells cells) {
  constexpr uint64_t kMuchText = 1 << 20;
  const uint64_t size = text_bytes(cells);
  if (size < kMuchText) return nullptr;
  std::unordered_map<const char*, uint32_t> codes;
  Vector<Cell> entries;
  Vector<uint32_t> keys(cells.size());
  for (size_t row = 0; row < cells.size(); ++row) {
    const Cell cell = cells[row].number > 0 ? cells[row] : Cell::of_bytes({});
    const auto [entry, is_new] = codes.try_emplace(cell.bytes, entries.size());
    if (is_new) entries.push_back(cell);
    keys[row] = entry->second;
  }
  if (text_bytes(entries) > size / 2) return nullptr;
  BufferPtr valid = Bitmap::from(cells.size(), [&](size_t row) { return cells[row].valid; }).into_buffer();
  return std::make_shared<arrow::DictionaryArray>(dictionary_text_type(),
                                                  make_array(arrow::uint32(), std::move(keys), std::move(valid)),
                                                  TRY(array_of(arrow::utf8(), entries)));
}

}  // namespace

Cell cell_at(const arrow::ArrayData& array, int64_t row) {
  const auto bit_of = [&](int buffer) {
    return arrow::bit_util::GetBit(array.buffers[buffer]->data(), array.offset + row);
  };
  const Id::type id = array.type->id();
  if (id == Id::NA || (array.buffers[0] && !bit_of(0))) return {};
  switch (id) {
    case Id::BOOL:
      return Cell::of_integer(bit_of(1));
    case Id::DATE32:
      return Cell::of_integer(array.GetValues<int32_t>(1)[row]);
    case Id::DOUBLE:
      return Cell::of_float(array.GetValues<double>(1)[row]);
    case Id::STRING:
    case Id::BINARY: {
      const int32_t* offsets = array.GetValues<int32_t>(1) + row;
      return Cell::of_bytes({array.GetValues<char>(2, offsets[0]), static_cast<size_t>(offsets[1] - offsets[0])});
    }
    case Id::STRING_VIEW:
    case Id::BINARY_VIEW:
      return Cell::of_bytes(
          arrow::util::FromBinaryView(array.GetValues<arrow::BinaryViewType::c_type>(1)[row], &array.buffers[2]));
    case Id::DICTIONARY:
      return cell_at(*array.dictionary, array.GetValues<uint32_t>(1)[row]);
    case Id::EXTENSION: {
      const size_t width = as_vector_type(*array.type)->storage_type()->byte_width();
      return Cell::of_bytes({array.GetValues<char>(1, (array.offset + row) * width), width});
    }
    default:
      return Cell::of_integer(array.GetValues<int64_t>(1)[row]);
  }
}

Result<Value> value_of(const Cell& cell, const arrow::DataType& type) {
  if (!cell.valid) return Value();
  switch (type.id()) {
    case Id::BOOL:
      return Value::boolean(cell.number);
    case Id::DOUBLE:
      return Value::float64(std::bit_cast<double>(cell.number));
    case Id::DATE32:
      return Value::date(cell.number);
    case Id::TIMESTAMP:
      return Value::timestamp(cell.number);
    case Id::STRING:
    case Id::DICTIONARY:
      return Value::string(std::string(cell.view()));
    case Id::BINARY:
      return Value::binary(std::string(cell.view()));
    case Id::EXTENSION:
      return vector_value(*as_vector_type(type), as_bytes(cell.view()));
    default:
      return Value::int64(cell.number);
  }
}

Result<ArrayPtr> array_of(const TypePtr& type, Cells cells) {
  if (type->id() == Id::STRING) {
    if (ArrayPtr texts = TRY(shared_texts(cells))) return texts;
  }
  const int64_t nulls = std::ranges::count(cells, false, &Cell::valid);
  arrow::BufferVector buffers(1);
  buffers.reserve(3);
  if (nulls > 0) buffers[0] = Bitmap::from(cells.size(), [&](size_t row) { return cells[row].valid; }).into_buffer();

  if (type->id() == Id::BOOL) {
    buffers.push_back(Bitmap::from(cells.size(), [&](size_t row) { return cells[row].number != 0; }).into_buffer());
  } else if (type->id() == Id::DATE32) {
    buffers.push_back(TRY(numbers_buffer<int32_t>(cells)));
  } else if (type->id() == Id::STRING || type->id() == Id::BINARY) {
    TRY(add_texts(cells, buffers));
  } else if (const VectorType* vectors = as_vector_type(*type)) {
    buffers.push_back(TRY(payloads_of(cells, vectors->storage_type()->byte_width())));
  } else {
    buffers.push_back(TRY(numbers_buffer<int64_t>(cells)));
  }
  return arrow::MakeArray(arrow::ArrayData::Make(type, cells.size(), std::move(buffers), nulls));
}

}  // namespace corvane
