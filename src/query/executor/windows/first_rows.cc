#include "query/executor/windows/first_rows.h"

#include "data/keys/row_keys.h"
#include "query/executor/operators/materialized_rows.h"
#include "query/executor/operators/sort_rows.h"

namespace corvane {
namespace {

// The rows that come first by the beginning of `key`, `most` for each partition, and all that tie with the last of them.
// With `are_distinct`, those that tie count as one.
Selection find_first_rows(const SortColumn& key, RowSpan partitions, size_t partition_count, size_t most,
                          bool are_distinct) {
  std::vector<SortWord> first(partition_count * most, SortWord{true, UINT64_MAX});  // ascending for each partition
  Selection rows;
  key.with_words(0, [&](auto word_of) {
    const auto last_of = [&](size_t row) {
      return first.begin() + static_cast<int64_t>((partitions[row] + 1) * most - 1);
    };
    for (size_t row = 0; row < partitions.size(); ++row) {
      const SortWord word = word_of(row);
      const auto last = last_of(row), begin = last - static_cast<int64_t>(most - 1);
      if (!(word < *last)) continue;
      const auto place = std::upper_bound(begin, last, word);
      if (are_distinct && place != begin && place[-1] == word) continue;
      *last = word;
      std::rotate(place, last, last + 1);
    }
    for (size_t row = 0; row < partitions.size(); ++row) {
      if (!(*last_of(row) < word_of(row))) rows.push_back(row);
    }
  });
  return rows;
}

// Whether most rows have a partition of their own, by some of them.
Result<bool> are_mostly_apart(std::span<const Expression> keys, const arrow::ArrayVector& values) {
  constexpr int64_t kStep = 8;
  constexpr double kMostRows = 0.9;
  Selection some;
  for (int64_t row = 0; row < values[0]->length(); row += kStep) some.push_back(static_cast<uint32_t>(row));
  arrow::ArrayVector of_some;
  for (const ArrayPtr& column : values) of_some.push_back(TRY(take(column, some)));
  const KeyBatch partitions = TRY(RowKeys(types_of(keys)).insert(of_some));
  return static_cast<double>(partitions.first_rows.size()) > kMostRows * static_cast<double>(some.size());
}

}  // namespace

SourcePtr near_first_rows(SourcePtr input, const Window& window) {
  if (window.order_by.empty() || window.most_rows == 0) return input;
  SchemaPtr schema = input->schema();
  auto step = [keys = window.partition_by, order = window.order_by[0], most = *window.most_rows,
               are_distinct = window.ranked_by == WindowKind::DenseRank](const BatchPtr& batch,
                                                                         BatchSink sink) -> Status {
    constexpr int64_t kLeastRows = crossover(1 << 10);
    constexpr uint64_t kLeastRowsOfEach = 4;
    const uint64_t most_wanted = batch->num_rows() / kLeastRowsOfEach;
    if (most > most_wanted || batch->num_rows() < kLeastRows) return sink(batch);
    KeyBatch partitions{Selection(batch->num_rows(), 0), {0}};
    if (!keys.empty()) {
      const arrow::ArrayVector values = TRY(evaluate_all(keys, batch));
      if (TRY(are_mostly_apart(keys, values))) return sink(batch);
      partitions = TRY(RowKeys(types_of(keys)).insert(values));
    }
    const size_t count = partitions.first_rows.size();
    if (count * most > most_wanted) return sink(batch);
    const ArrayPtr values = TRY(order.value.evaluate(batch));
    const SortColumn key = TRY(SortColumn::of(values, order.descending, order.nulls_first));
    return sink(TRY(take(batch, find_first_rows(key, partitions.numbers, count, most, are_distinct))));
  };
  return transform(std::move(input), std::move(schema), std::move(step));
}

}  // namespace corvane
