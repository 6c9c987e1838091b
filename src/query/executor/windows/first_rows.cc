#include "query/executor/windows/first_rows.h"

#include <cmath>

#include "data/keys/row_keys.h"
#include "query/executor/operators/materialized_rows.h"
#include "query/executor/operators/sort_rows.h"

namespace corvane {
namespace {

// The rows that come first by the beginning of `key`, the first one of the window: `most_rows` for each partition.
// Those that tie with the last of them come too, unless only their order tells them apart.
Selection find_first_rows(const SortColumn& key, RowSpan partitions, size_t partition_count, const Window& window) {
  const auto most = static_cast<int64_t>(*window.most_rows);
  const bool are_distinct = window.ranked_by == WindowKind::DenseRank;
  // A heap for each partition, with the last of its words on top.
  std::vector<SortWord> first(partition_count * most, SortWord{true, UINT64_MAX});
  const auto heap_of = [&](size_t partition) { return first.begin() + static_cast<int64_t>(partition) * most; };
  Selection rows;
  key.with_words(0, [&](auto word_of) {
    for (size_t row = 0; row < partitions.size(); ++row) {
      const SortWord word = word_of(row);
      const auto begin = heap_of(partitions[row]), end = begin + most;
      if (!(word < *begin) || (are_distinct && std::find(begin, end, word) != end)) continue;
      std::pop_heap(begin, end);
      end[-1] = word;
      std::push_heap(begin, end);
    }
    Selection ties(partition_count, UINT32_MAX);
    if (window.ranked_by == WindowKind::RowNumber && window.order_by.size() == 1) {
      for (size_t partition = 0; partition < partition_count; ++partition) {
        const auto begin = heap_of(partition);
        if (!key.goes_on(*begin)) ties[partition] = std::count(begin, begin + most, *begin);
      }
    }
    for (size_t row = 0; row < partitions.size(); ++row) {
      const SortWord word = word_of(row), last = *heap_of(partitions[row]);
      if (last < word || (word == last && ties[partitions[row]] == 0)) continue;
      if (word == last) --ties[partitions[row]];
      rows.push_back(row);
    }
  });
  return rows;
}

}  // namespace

Result<bool> seem_to_have_few(std::span<const Expression> keys, std::span<const arrow::ArrayVector> values,
                              int64_t sample_rows, double most) {
  int64_t rows = 0, taken = 0;
  for (const arrow::ArrayVector& columns : values) rows += columns[0]->length();
  RowKeys partitions(types_of(keys));
  for (const arrow::ArrayVector& columns : values) {
    Selection some;
    for (int64_t row = 0; row < columns[0]->length(); row += std::max<int64_t>(rows / sample_rows, 1)) {
      some.push_back(row);
    }
    arrow::ArrayVector of_some;
    for (const ArrayPtr& column : columns) of_some.push_back(TRY(take(column, some)));
    TRY(partitions.insert(of_some));
    taken += std::ssize(some);
  }
  // So many of them would show if there were `most` of one size.
  const double shown = most * (1 - std::exp(-static_cast<double>(taken) / most));
  return static_cast<double>(partitions.size()) <= shown;
}

SourcePtr near_first_rows(SourcePtr input, const Window& window) {
  constexpr uint64_t kMostDistinct = 16;  // which are looked through for each row
  if (window.order_by.empty() || window.most_rows == 0) return input;
  if (window.ranked_by == WindowKind::DenseRank && *window.most_rows > kMostDistinct) return input;
  SchemaPtr schema = input->schema();
  auto step = [window](const BatchPtr& batch, BatchSink sink) -> Status {
    constexpr int64_t kLeastRows = crossover(1 << 10), kSampleRows = 512;
    const uint64_t most_partitions = batch->num_rows() / kLeastRowsOfEach / *window.most_rows;
    if (most_partitions == 0 || batch->num_rows() < kLeastRows) return sink(batch);
    const std::vector<Expression>& keys = window.partition_by;
    KeyBatch partitions{Selection(batch->num_rows(), 0), {0}};
    if (!keys.empty()) {
      const arrow::ArrayVector values = TRY(evaluate_all(keys, batch));
      if (!TRY(seem_to_have_few(keys, {&values, 1}, kSampleRows, most_partitions))) return sink(batch);
      partitions = TRY(RowKeys(types_of(keys)).insert(values));
    }
    const size_t count = partitions.first_rows.size();
    if (count > most_partitions) return sink(batch);
    const SortKey& order = window.order_by[0];
    const SortColumn key = TRY(SortColumn::of(TRY(order.value.evaluate(batch)), order.descending, order.nulls_first));
    return sink(TRY(take(batch, find_first_rows(key, partitions.numbers, count, window))));
  };
  return transform(std::move(input), std::move(schema), std::move(step));
}

}  // namespace corvane
