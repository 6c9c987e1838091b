#include "query/executor/windows/first_rows.h"

#include <random>

#include "base/check.h"
#include "data/keys/row_keys.h"
#include "query/executor/operators/materialized_rows.h"
#include "query/executor/operators/sort_rows.h"

namespace corvane {
namespace {

Result<SortColumn> first_key(const ArrayPtr& values, const Window& window) {
  return SortColumn::of(values, window.order_by[0].descending, window.order_by[0].nulls_first);
}

// The rows that come first by the beginning of `key`, the first one of the window: `most` for each partition. Those
// that tie with the last of them come too, unless only their order tells them apart.
Selection find_first_rows(const SortColumn& key, RowSpan partitions, size_t partition_count, int64_t most,
                          const Window& window) {
  constexpr SortWord kNone = {true, UINT64_MAX};
  constexpr int64_t kFew = 32;
  const bool are_distinct = window.ranked_by == WindowKind::DenseRank, are_few = most <= kFew;
  DCHECK(are_few || !are_distinct);
  // The first words of each partition so far. A few are kept in order. More have room for as many again, and when that
  // is full, all but the first ones go.
  const int64_t room = are_few ? most : 2 * most;
  Vector<SortWord> words(partition_count * room, kNone);
  Vector<SortWord> last(partition_count, kNone);  // only words before it are still added
  Selection counts(partition_count);              // how many words there are; stays 0 where a few are kept in order
  const auto words_of = [&](size_t partition) { return words.begin() + static_cast<int64_t>(partition) * room; };
  const auto keep_first = [&](size_t partition) {
    const auto begin = words_of(partition), end = begin + most;
    std::nth_element(begin, end - 1, begin + counts[partition]);
    last[partition] = end[-1];
    counts[partition] = most;
  };
  const auto add = [&](size_t partition, SortWord word) {
    const auto begin = words_of(partition);
    if (are_few) {
      auto place = begin + most - 1;
      if (are_distinct && std::find(begin, place, word) != place) return;
      for (; place != begin && word < place[-1]; --place) *place = place[-1];
      *place = word;
      last[partition] = begin[most - 1];
    } else {
      begin[counts[partition]] = word;
      if (++counts[partition] == room) keep_first(partition);
    }
  };
  Selection rows;
  key.with_words(0, [&](auto word_of) {
    // Where the newest rows are wanted, reading them in their order would add nearly every one. So the first pass reads
    // every 16th block of rows, and each later one the blocks halfway between those already read. A block's length is a
    // prime, so that each pass meets all partitions where these take turns, as 128 devices do.
    constexpr size_t kBlockRows = 251;
    struct Pass {
      size_t first, step;
    };
    for (const auto [first, step] : {Pass{0, 16}, {8, 16}, {4, 8}, {2, 4}, {1, 2}}) {
      for (size_t begin = first * kBlockRows; begin < partitions.size(); begin += step * kBlockRows) {
        for (size_t row = begin, end = std::min(begin + kBlockRows, partitions.size()); row < end; ++row) {
          const SortWord word = word_of(row);
          if (word < last[partitions[row]]) add(partitions[row], word);
        }
      }
    }
    const bool only_order_decides = window.ranked_by == WindowKind::RowNumber && window.order_by.size() == 1;
    Selection ties(partition_count, UINT32_MAX);  // how many rows whose word is `last` are still wanted
    for (size_t partition = 0; partition < partition_count; ++partition) {
      if (counts[partition] >= most) keep_first(partition);
      if (!only_order_decides || key.goes_on(last[partition])) continue;
      const auto begin = words_of(partition);
      ties[partition] =
          most - std::count_if(begin, begin + most, [&](SortWord word) { return word < last[partition]; });
    }
    for (size_t row = 0; row < partitions.size(); ++row) {
      const uint32_t partition = partitions[row];
      const SortWord word = word_of(row);
      if (last[partition] < word || (word == last[partition] && ties[partition] == 0)) continue;
      if (word == last[partition]) --ties[partition];
      rows.push_back(row);
    }
  });
  return rows;
}

// Whether the beginning of the first key tells rows apart, by some of its `values`: texts may have a long one in
// common, a further key may have to decide, and of a few different values all may be wanted.
Result<bool> tells_apart(const ArrayPtr& values, const Window& window) {
  constexpr uint64_t kSampleRows = 256;
  Selection sample(kSampleRows);
  for (uint64_t i = 0; i < kSampleRows; ++i) sample[i] = i * (values->length() - 1) / (kSampleRows - 1);
  const SortColumn key = TRY(first_key(TRY(take(values, sample)), window));
  const auto most = static_cast<int64_t>(std::min(*window.most_rows, kSampleRows / 8));
  return find_first_rows(key, Selection(kSampleRows, 0), 1, most, window).size() <= kSampleRows / 4;
}

// The rows of `batch` that `most_rows` may want. Nothing where it takes longer to find them than to sort all.
Result<std::optional<Selection>> wanted_rows(const BatchPtr& batch, const Window& window) {
  constexpr uint64_t kLeastRows = crossover(1 << 10);
  const uint64_t rows = batch->num_rows(), most = *window.most_rows;
  if (rows < kLeastRows || most > rows / 4) return std::nullopt;
  const ArrayPtr values = TRY(window.order_by[0].value.evaluate(batch));
  // Sorting all rows by one number, or by a text with few values, takes little time.
  const bool sorts_quickly = window.order_by.size() == 1 && values->type_id() != arrow::Type::STRING;
  const uint64_t most_wanted = rows / (sorts_quickly ? 6 : 4);
  if (most > most_wanted || !TRY(tells_apart(values, window))) return std::nullopt;

  Selection partitions(rows, 0);
  size_t partition_count = 1;
  if (const std::vector<Expression>& keys = window.partition_by; !keys.empty()) {
    const arrow::ArrayVector columns = TRY(evaluate_all(keys, batch));
    const int64_t sample_rows = std::min<uint64_t>(rows / 8, 1024);
    if (TRY(estimate_first_rows(keys, {&columns, 1}, sample_rows, most)) > most_wanted) return std::nullopt;
    RowKeys numbered(types_of(keys));
    const uint64_t half = (rows + 1) / 2;
    for (const uint64_t first : {uint64_t{0}, half}) {
      // A sample may miss that there are many small partitions. Half of the rows show it.
      if (numbered.size() > most_wanted) return std::nullopt;
      arrow::ArrayVector slices;
      for (const ArrayPtr& column : columns) slices.push_back(column->Slice(first, half));
      std::ranges::copy(TRY(numbered.insert(slices)).numbers, partitions.begin() + first);
    }
    partition_count = numbered.size();
    if (partition_count > rows / most) return std::nullopt;  // more words would be kept than there are rows
  }
  return find_first_rows(TRY(first_key(values, window)), partitions, partition_count, static_cast<int64_t>(most),
                         window);
}

}  // namespace

Result<double> estimate_first_rows(std::span<const Expression> keys, std::span<const arrow::ArrayVector> values,
                                   int64_t sample_rows, uint64_t most_rows) {
  int64_t rows = 0;
  for (const arrow::ArrayVector& columns : values) rows += columns[0]->length();
  const int64_t step = std::max<int64_t>(rows / sample_rows, 1);
  std::minstd_rand random;  // rows of one partition often lie together, and even steps would never meet two of them
  RowKeys partitions(types_of(keys));
  Selection counts;  // of each partition's rows in the sample
  int64_t next = 0;
  for (const arrow::ArrayVector& columns : values) {
    Selection sample;
    for (; next < columns[0]->length(); next += 1 + random() % (2 * step - 1)) sample.push_back(next);
    next -= columns[0]->length();
    if (sample.empty()) continue;
    arrow::ArrayVector of_sample;
    for (const ArrayPtr& column : columns) of_sample.push_back(TRY(take(column, sample)));
    const KeyBatch numbered = TRY(partitions.insert(of_sample));
    counts.resize(partitions.size());
    for (const uint32_t partition : numbered.numbers) ++counts[partition];
  }
  // A partition in the sample twice or more is large. Those in it once stand for others that are not: the fewer are in
  // it twice, the more (Chao and Lin's estimate of the number of classes, for a sample without replacement).
  const double most = most_rows, once = std::ranges::count(counts, 1u), twice = std::ranges::count(counts, 2u);
  const double unseen = once * once * (step - 1) / std::max(2 * twice * (step - 1) + once, 1.0);
  double first_rows = std::min((once + unseen) * most, once * step);
  for (const uint32_t count : counts) {
    if (count > 1) first_rows += std::min<double>(most, count * step);
  }
  return first_rows;
}

SourcePtr near_first_rows(SourcePtr input, const Window& window) {
  constexpr uint64_t kMostDistinct = 16;  // which are looked through for each row
  if (window.order_by.empty() || window.most_rows == 0) return input;
  if (window.ranked_by == WindowKind::DenseRank && *window.most_rows > kMostDistinct) return input;
  SchemaPtr schema = input->schema();
  auto step = [window](const BatchPtr& batch, BatchSink sink) -> Status {
    const std::optional<Selection> wanted = TRY(wanted_rows(batch, window));
    return sink(wanted ? TRY(take(batch, *wanted)) : batch);
  };
  return transform(std::move(input), std::move(schema), std::move(step));
}

}  // namespace corvane
