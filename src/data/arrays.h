// Everyday work on Arrow arrays and batches of the engine's kinds (see column_type.h).
#pragma once

#include <arrow/api.h>
#include <arrow/util/bit_run_reader.h>

#include <span>

#include "base/memory.h"
#include "base/result.h"
#include "data/column_type.h"

namespace corvane {

using ArrayPtr = std::shared_ptr<arrow::Array>;
using SchemaPtr = std::shared_ptr<arrow::Schema>;
using BatchPtr = std::shared_ptr<arrow::RecordBatch>;
using Batches = std::vector<BatchPtr>;

// A size at which another algorithm begins. A build with CORVANE_SMALL_SIZES divides them all by 128, so that small
// tests reach the code for large tables.
constexpr auto crossover(auto size) {
#ifdef CORVANE_SMALL_SIZES
  return std::max<decltype(size)>(size / 128, 1);
#else
  return size;
#endif
}

// The columns of a batch this long stay in a core's cache, and Arrow's cost per call is still small beside them.
inline constexpr int64_t kBatchRows = crossover(32'768);

// Rows of one array or batch, by number.
using Selection = Vector<uint32_t>;
using RowSpan = std::span<const uint32_t>;

// Registers Arrow's compute kernels, and has Arrow set up all that the first array and the first kernel need: a child
// that is forked meanwhile would wait for it for ever. To be called when the module is loaded.
Status initialize_arrow();

// The values of a fixed-width array; for dictionary text, its keys. Those of NULL rows are arbitrary.
template <class T>
std::span<const T> values_of(const arrow::Array& array) {
  return {array.data()->GetValues<T>(1), static_cast<size_t>(array.length())};
}

// A fixed-width array that takes over `values`. A set bit of `validity` is a value; no buffer means no NULLs.
template <class T>
ArrayPtr make_array(TypePtr type, Vector<T> values, BufferPtr validity = nullptr) {
  const auto length = static_cast<int64_t>(values.size());
  return arrow::MakeArray(
      arrow::ArrayData::Make(std::move(type), length, {std::move(validity), to_buffer(std::move(values))}));
}

// Calls `visit(first, count)` for each run of rows that are not NULL.
void for_each_valid_run(const arrow::Array& array, auto visit) {
  arrow::internal::VisitSetBitRunsVoid(array.null_bitmap_data(), array.offset(), array.length(), visit);
}

// The rows in the order given; each must lie inside. Dictionary text keeps its dictionary.
Result<ArrayPtr> take(const ArrayPtr& array, RowSpan rows);
Result<BatchPtr> take(const BatchPtr& batch, RowSpan rows);

// The numbers of the set bits among `length` bits, the first of which is bit `offset` of `bits`.
Selection set_bits(const uint8_t* bits, int64_t offset, int64_t length);

// Dictionary text as Utf8; any other array as it is.
Result<ArrayPtr> plain(const ArrayPtr& array);

// Arrays of one logical type as one. Text stays dictionary-encoded where all pieces share a dictionary.
Result<ArrayPtr> concatenate(const TypePtr& type, const arrow::ArrayVector& pieces);
Result<BatchPtr> concatenate(const SchemaPtr& schema, const Batches& batches);

// A batch with the names of `schema`. Text columns may be plain or dictionary-encoded, whatever `schema` says.
BatchPtr make_batch(const SchemaPtr& schema, int64_t rows, arrow::ArrayVector columns);

int64_t count_rows(const Batches& batches);

// Whether these are integers or times without a NULL, each greater than the one before.
bool ascends(const arrow::Array& numbers);

}  // namespace corvane
