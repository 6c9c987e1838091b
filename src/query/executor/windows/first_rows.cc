#include "query/executor/windows/first_rows.h"

#include "data/keys/row_keys.h"
#include "query/executor/operators/materialized_rows.h"
#include "query/executor/operators/sort_rows.h"

namespace corvane {
namespace {

// The rows that come first by the beginning of `key`, `most` for each partition, and all that tie with the last of them.
Selection find_first_rows(const SortColumn& key, RowSpan partitions, size_t partition_count, size_t most) {
  std::vector<SortWord> first(partition_count * most, SortWord{true, UINT64_MAX});  // ascending for each partition
  Selection rows;
  key.with_words(0, [&](auto word_of) {
    const auto last_of = [&](size_t row) {
      return first.begin() + static_cast<int64_t>((partitions[row] + 1) * most - 1);
    };
    for (size_t row = 0; row < partitions.size(); ++row) {
      const SortWord word = word_of(row);
      const auto last = last_of(row);
      if (!(word < *last)) continue;
      *last = word;
      const auto place = std::upper_bound(last - static_cast<int64_t>(most - 1), last, word);
      std::rotate(place, last, last + 1);
    }
    for (size_t row = 0; row < partitions.size(); ++row) {
      if (!(*last_of(row) < word_of(row))) rows.push_back(row);
    }
  });
  return rows;
}

}  // namespace

SourcePtr near_first_rows(SourcePtr input, const Window& window) {
  if (window.order_by.empty() || window.most_rows == 0) return input;
  SchemaPtr schema = input->schema();
  auto step = [keys = window.partition_by, order = window.order_by[0], most = *window.most_rows](
                  const BatchPtr& batch, BatchSink sink) -> Status {
    constexpr uint64_t kLeastRowsOfEach = 4;
    const uint64_t most_wanted = batch->num_rows() / kLeastRowsOfEach;
    if (most > most_wanted) return sink(batch);
    const KeyBatch partitions = TRY(RowKeys(types_of(keys)).insert(TRY(evaluate_all(keys, batch))));
    const size_t count = partitions.first_rows.size();
    if (count * most > most_wanted) return sink(batch);
    const ArrayPtr values = TRY(order.value.evaluate(batch));
    const SortColumn key = TRY(SortColumn::of(values, order.descending, order.nulls_first));
    return sink(TRY(take(batch, find_first_rows(key, partitions.numbers, count, most))));
  };
  return transform(std::move(input), std::move(schema), std::move(step));
}

}  // namespace corvane
