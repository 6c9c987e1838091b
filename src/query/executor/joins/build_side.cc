#include "query/executor/joins/build_side.h"

#include <numeric>

#include "base/parallel.h"

namespace corvane {

Result<std::unique_ptr<BuildSide>> BuildSide::build(const SchemaPtr& schema, Batches batches,
                                                    std::span<const Expression> keys, std::span<const int> columns,
                                                    MemoryReservation reservation, QueryMemoryBudget& budget,
                                                    bool make_filters) {
  std::unique_ptr<BuildSide> side(new BuildSide(std::move(reservation)));
  side->size_ = count_rows(batches);
  TRY(check_holdable(side->size_));
  side->columns_.resize(schema->num_fields());
  const size_t tasks = 1 + columns.size();
  TRY(parallel_ranges(tasks, side->size_ > kBatchRows ? 1 : tasks, [&](size_t begin, size_t end) -> Status {
    if (begin == 0) TRY(side->list_by_key(batches, keys, budget, make_filters));
    for (size_t task = std::max<size_t>(begin, 1); task < end; ++task) {
      const int column = columns[task - 1];
      side->columns_[column] = MaterializedColumn(TRY(materialize_column(*schema, batches, column)));
    }
    return {};
  }));
  for (const int column : columns) {
    const arrow::ArrayData& values = *side->columns_[column].values()->data();
    side->row_bytes_ += is_text(*values.type) ? sizeof(uint32_t) : byte_size(values) / std::max<size_t>(side->size_, 1);
  }
  return side;
}

Status BuildSide::list_by_key(const Batches& batches, std::span<const Expression> keys, QueryMemoryBudget& budget,
                              bool make_filters) {
  if (keys.empty()) {
    list_begins_ = {0, static_cast<uint32_t>(size_)};
    longest_list_ = size_;
    return {};
  }
  keys_.emplace(types_of(keys), KeyEquality::Comparison);
  keys_->charge_to(budget);
  const std::vector<arrow::ArrayVector> values = TRY(evaluate_all(keys, batches));
  if (make_filters) filters_ = TRY(key_filters(keys, values, reservation_));
  const std::vector<KeyBatch> keyed = TRY(keys_->insert_all(values));
  TRY(keys_->prepare_to_find());
  longest_list_ = 1;
  if (keys_->size() == size_) return {};

  // A counting sort. The counts stand two places on, so that filling the lists leaves their beginnings behind.
  TRY(reservation_.grow((keys_->size() + size_) * sizeof(uint32_t)));
  list_begins_.resize(keys_->size() + 2);
  for (const KeyBatch& batch : keyed) {
    for (const uint32_t number : batch.numbers) {
      if (number != kNoKey) ++list_begins_[number + 2];
    }
  }
  longest_list_ = std::ranges::max(list_begins_);
  std::partial_sum(list_begins_.begin(), list_begins_.end(), list_begins_.begin());
  listed_rows_.resize(list_begins_.back());
  uint32_t row = 0;
  for (const KeyBatch& batch : keyed) {
    for (const uint32_t number : batch.numbers) {
      if (number != kNoKey) listed_rows_[list_begins_[number + 1]++] = row;
      ++row;
    }
  }
  return {};
}

Result<Selection> BuildSide::find(const arrow::ArrayVector& keys, size_t rows) const {
  if (keys_) return keys_->find(keys);
  return Selection(rows, size_ > 0 ? 0 : kNoKey);
}

}  // namespace corvane
