#include "query/executor/operators/materialized_rows.h"

#include <arrow/compute/api.h>

#include "base/parallel.h"
#include "data/bitmap.h"
#include "data/cell.h"
#include "data/concatenation.h"
#include "data/keys/row_keys.h"
#include "data/text_size.h"

namespace corvane {
namespace {

// The dictionaries of `pieces`, where they are worth merging. Neighbours that share one have it once.
std::vector<arrow::ArrayVector> dictionaries_to_merge(const arrow::ArrayVector& pieces, int64_t rows) {
  std::vector<arrow::ArrayVector> dictionaries;
  int64_t entries = 0;
  uint64_t bytes = 0;
  for (const ArrayPtr& piece : pieces) {
    const std::shared_ptr<arrow::ArrayData>& dictionary = piece->data()->dictionary;
    if (!dictionary) return {};
    if (!dictionaries.empty() && dictionaries.back()[0]->data() == dictionary) continue;
    dictionaries.push_back({arrow::MakeArray(dictionary)});
    entries += dictionary->length;
    bytes += text_size(*dictionaries.back()[0]);
  }
  if (dictionaries.size() == 1 || entries > rows / 2 || bytes > INT32_MAX) return {};
  return dictionaries;
}

Result<ArrayPtr> merge_dictionaries(const arrow::ArrayVector& pieces,
                                    const std::vector<arrow::ArrayVector>& dictionaries) {
  const std::vector<KeyBatch> merged = TRY(RowKeys({arrow::utf8()}).insert_all(dictionaries));
  arrow::ArrayVector entries;
  for (size_t i = 0; i < merged.size(); ++i) entries.push_back(TRY(take(dictionaries[i][0], merged[i].first_rows)));

  std::vector<size_t> dictionary_of(pieces.size());
  for (size_t i = 1; i < pieces.size(); ++i) {
    dictionary_of[i] = dictionary_of[i - 1] + (pieces[i]->data()->dictionary != pieces[i - 1]->data()->dictionary);
  }
  arrow::ArrayVector codes(pieces.size());
  TRY(parallel_for(pieces.size(), [&](size_t i) -> Status {
    const Selection& numbers = merged[dictionary_of[i]].numbers;
    const arrow::UInt32Array new_codes(std::ssize(numbers), arrow::Buffer::Wrap(numbers.data(), numbers.size()));
    codes[i] = TRY(arrow::compute::Take(new_codes, *static_cast<const arrow::DictionaryArray&>(*pieces[i]).indices(),
                                        arrow::compute::TakeOptions::NoBoundsCheck()));
    return {};
  }));
  const ArrayPtr all_codes = TRY(concatenate(arrow::uint32(), codes));
  const ArrayPtr dictionary = TRY(concatenate(arrow::utf8(), entries));
  return std::make_shared<arrow::DictionaryArray>(dictionary_text_type(), all_codes, dictionary);
}

class GeneratedSource final : public BatchSource {
 public:
  GeneratedSource(SchemaPtr schema, size_t pieces, std::function<Status(size_t, BatchSink)> make_piece)
      : BatchSource(std::move(schema)), pieces_(pieces), make_piece_(std::move(make_piece)) {}

  Result<size_t> next_run() override { return std::exchange(pieces_, 0); }
  Status read(size_t piece, BatchSink sink) override { return make_piece_(piece, sink); }

 private:
  size_t pieces_;
  std::function<Status(size_t, BatchSink)> make_piece_;
};

}  // namespace

Status check_holdable(uint64_t rows) {
  if (rows > INT32_MAX) return fail(ErrorKind::OutOfMemory, "an operator cannot hold more than ", INT32_MAX, " rows");
  return {};
}

Result<ArrayPtr> hold(const TypePtr& type, const arrow::ArrayVector& pieces) {
  int64_t rows = 0;
  for (const ArrayPtr& piece : pieces) rows += piece->length();
  TRY(check_holdable(rows));
  const std::vector<arrow::ArrayVector> dictionaries = dictionaries_to_merge(pieces, rows);
  return dictionaries.empty() ? line_up(type, pieces) : merge_dictionaries(pieces, dictionaries);
}

Result<ArrayPtr> materialize_column(const arrow::Schema& schema, const Batches& batches, int column) {
  arrow::ArrayVector pieces;
  for (const BatchPtr& batch : batches) pieces.push_back(batch->column(column));
  return hold(schema.field(column)->type(), pieces);
}

Result<BatchPtr> hold(const SchemaPtr& schema, const Batches& batches) {
  const int64_t rows = count_rows(batches);
  TRY(check_holdable(rows));
  if (batches.size() == 1) return batches[0];
  arrow::ArrayVector columns(schema->num_fields());
  const size_t columns_per_task = rows > kBatchRows ? 1 : columns.size() + 1;
  TRY(parallel_ranges(columns.size(), columns_per_task, [&](size_t begin, size_t end) -> Status {
    for (size_t column = begin; column < end; ++column)
      columns[column] = TRY(materialize_column(*schema, batches, column));
    return {};
  }));
  return make_batch(schema, rows, std::move(columns));
}

MaterializedColumn::MaterializedColumn(ArrayPtr values) : values_(std::move(values)) {
  if (values_->type_id() != arrow::Type::STRING || values_->length() == 0) return;
  entries_ = as_dictionary(*values_);
}

size_t MaterializedColumn::fitting_rows(RowSpan rows) const {
  constexpr uint64_t kMostBytes = 256 << 20;
  if (!values_ || !arrow::is_binary_view_like(values_->type_id())) return rows.size();
  uint64_t size = 0;
  for (size_t i = 0; i < rows.size(); ++i) {
    size += rows[i] == kNoRow ? 0 : cell_at(*values_->data(), rows[i]).number;
    if (i > 0 && size > kMostBytes) return i;
  }
  return rows.size();
}

Result<ArrayPtr> MaterializedColumn::gather(RowSpan rows) const {
  if (values_->length() == 0) return to_result(arrow::MakeArrayOfNull(logical_type(values_->type()), std::ssize(rows)));
  if (arrow::is_binary_view_like(values_->type_id())) {
    Vector<Cell> cells(rows.size());
    std::ranges::transform(rows, cells.begin(),
                           [&](uint32_t row) { return row == kNoRow ? Cell() : cell_at(*values_->data(), row); });
    return array_of(values_->type_id() == arrow::Type::STRING_VIEW ? arrow::utf8() : arrow::binary(), cells);
  }
  Bitmap valid = Bitmap::from(rows.size(), [&](size_t i) { return rows[i] != kNoRow; });
  if (!entries_ && valid.count() == rows.size()) return take(values_, rows);

  Selection inside(rows.size());
  std::ranges::transform(rows, inside.begin(), [](uint32_t row) { return row == kNoRow ? 0 : row; });
  if (entries_ && values_->null_count() > 0) {
    valid.keep(Bitmap::from(rows.size(), [&](size_t i) { return values_->IsValid(inside[i]); }));
  }
  const BufferPtr validity = valid.count() < rows.size() ? std::move(valid).into_buffer() : nullptr;
  const ArrayPtr indices = make_array(arrow::uint32(), std::move(inside), validity);
  if (entries_) return std::make_shared<arrow::DictionaryArray>(dictionary_text_type(), indices, entries_);
  return to_result(arrow::compute::Take(*values_, *indices, arrow::compute::TakeOptions::NoBoundsCheck()));
}

Result<std::vector<arrow::ArrayVector>> evaluate_all(std::span<const Expression> expressions, const Batches& batches) {
  for (const Expression& expression : expressions) expression.prepare();
  std::vector<arrow::ArrayVector> results(batches.size());
  TRY(parallel_for(batches.size(), [&](size_t i) -> Status {
    results[i] = TRY(evaluate_all(expressions, batches[i]));
    return {};
  }));
  return results;
}

Result<ArrayPtr> hold_values(std::span<const Expression> expressions, const Batches& batches,
                             MemoryReservation& reservation) {
  const std::vector<arrow::ArrayVector> by_batch = TRY(evaluate_all(expressions, batches));
  arrow::ArrayVector pieces;
  for (size_t i = 0; i < expressions.size(); ++i) {
    for (const arrow::ArrayVector& columns : by_batch) {
      TRY(reservation.grow(byte_size(*columns[i]->data())));
      pieces.push_back(columns[i]);
    }
  }
  return hold(expressions[0].type(), pieces);
}

Result<std::optional<Batches>> collect_few(SourcePtr source, double most, MemoryReservation& reservation,
                                           const QueryContext& context) {
  std::atomic<int64_t> rows = 0;
  const auto count = [&](const BatchPtr& batch, BatchSink sink) -> Status {
    if (static_cast<double>(rows += batch->num_rows()) > most) return fail(ErrorKind::OutOfMemory);
    return sink(batch);
  };
  SchemaPtr schema = source->schema();
  MemoryReservation held(context.budget);
  Result<Batches> few = collect(*transform(std::move(source), std::move(schema), count), context, {}, &held);
  if (!few && few.error().kind == ErrorKind::OutOfMemory) return std::nullopt;
  if (few) reservation.take(held);
  return few;
}

std::vector<TypePtr> types_of(std::span<const Expression> expressions) {
  std::vector<TypePtr> types;
  for (const Expression& expression : expressions) types.push_back(expression.type());
  return types;
}

SchemaPtr with_columns(const arrow::Schema& schema, std::span<const TypePtr> types) {
  arrow::FieldVector fields = schema.fields();
  for (const TypePtr& type : types) fields.push_back(arrow::field("", type));
  return arrow::schema(std::move(fields));
}

SourcePtr generated(SchemaPtr schema, size_t pieces, std::function<Result<BatchPtr>(size_t)> make_piece) {
  const auto make = [make_piece = std::move(make_piece)](size_t piece, BatchSink sink) -> Status {
    return sink(TRY(make_piece(piece)));
  };
  return generated_in_batches(std::move(schema), pieces, make);
}

SourcePtr generated_in_batches(SchemaPtr schema, size_t pieces, std::function<Status(size_t, BatchSink)> make_piece) {
  return std::make_unique<GeneratedSource>(std::move(schema), pieces, std::move(make_piece));
}

}  // namespace corvane
