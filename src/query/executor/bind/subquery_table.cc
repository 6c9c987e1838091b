#include "query/executor/bind/subquery_table.h"

#include <arrow/util/byte_size.h>

#include "base/parallel.h"

namespace corvane {

Status AnswerTable::add(std::span<const arrow::ArrayVector> keys) {
  TRY(keys_.insert_all(keys));
  return reservation_.resize(keys_.byte_size());
}

Status AnswerTable::fill(std::span<const arrow::ArrayVector> keys) {
  if (keys_.size() == 0) {
    lists_.emplace(TRY(RowLists::of(key_types_, keys, budget_)));
    return {};
  }
  TRY(keys_.prepare_to_find());
  return reservation_.resize(keys_.byte_size());
}

Status AnswerTable::fill(std::span<const arrow::ArrayVector> keys, const arrow::ArrayVector& values,
                         const ArrayPtr& otherwise) {
  const std::vector<KeyBatch> batches = TRY(keys_.insert_all(keys));
  TRY(keys_.prepare_to_find());
  arrow::ArrayVector pieces;
  uint32_t seen = 0;
  for (size_t i = 0; i < batches.size(); ++i) {
    pieces.push_back(TRY(take(values[i], batches[i].first_rows)));
    for (const uint32_t number : batches[i].numbers) {
      if (number == seen) {
        ++seen;
      } else if (number != kNoKey) {
        if (!is_repeated_) is_repeated_.emplace(keys_.size() + 1, false);
        is_repeated_->set(number);
      }
    }
  }
  pieces.push_back(otherwise);
  values_ = TRY(concatenate(otherwise->type(), pieces));
  return reservation_.grow(keys_.byte_size() + arrow::util::TotalBufferSize(*values_));
}

// On all cores, since many outer rows come at once.
Result<Selection> AnswerTable::find(const arrow::ArrayVector& keys) const {
  Selection numbers(keys[0]->length());
  TRY(parallel_ranges(numbers.size(), kBatchRows, [&](size_t begin, size_t end) -> Status {
    arrow::ArrayVector part;
    for (const ArrayPtr& column : keys) part.push_back(column->Slice(begin, end - begin));
    std::ranges::copy(TRY(lists_ ? lists_->find(part) : keys_.find(part)), numbers.begin() + begin);
    return {};
  }));
  return numbers;
}

Result<Bitmap> AnswerTable::contains(const arrow::ArrayVector& keys) const {
  const Selection numbers = TRY(find(keys));
  return Bitmap::from(numbers.size(), [numbers = numbers.data()](size_t row) { return numbers[row] != kNoKey; });
}

Result<ArrayPtr> AnswerTable::values_of(const arrow::ArrayVector& keys) const {
  Selection numbers = TRY(find(keys));
  const auto otherwise = static_cast<uint32_t>(keys_.size());
  for (uint32_t& number : numbers) number = std::min(number, otherwise);
  if (is_repeated_ && std::ranges::any_of(numbers, [&](uint32_t number) { return (*is_repeated_)[number]; })) {
    return more_than_one_row();
  }
  return take(values_, numbers);
}

Failure more_than_one_row() { return invalid_data("Scalar subquery returned more than one row"); }

}  // namespace corvane
