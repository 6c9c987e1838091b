#include "query/executor/bind/subquery_table.h"

#include <arrow/util/byte_size.h>

namespace corvane {

Status AnswerTable::fill(std::span<const arrow::ArrayVector> keys) {
  TRY(keys_.insert_all(keys));
  TRY(keys_.prepare_to_find());
  return reservation_.grow(keys_.byte_size());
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

Result<Bitmap> AnswerTable::contains(const arrow::ArrayVector& keys) const {
  const Selection numbers = TRY(keys_.find(keys));
  return Bitmap::from(numbers.size(), [numbers = numbers.data()](size_t row) { return numbers[row] != kNoKey; });
}

Result<ArrayPtr> AnswerTable::values_of(const arrow::ArrayVector& keys) const {
  Selection numbers = TRY(keys_.find(keys));
  const auto otherwise = static_cast<uint32_t>(keys_.size());
  for (uint32_t& number : numbers) number = std::min(number, otherwise);
  if (is_repeated_ && std::ranges::any_of(numbers, [&](uint32_t number) { return (*is_repeated_)[number]; })) {
    return more_than_one_row();
  }
  return take(values_, numbers);
}

Failure more_than_one_row() { return invalid_data("Scalar subquery returned more than one row"); }

}  // namespace corvane
