#include "query/executor/aggregation/group_partition.h"

#include <numeric>

#include "query/executor/operators/order.h"

namespace corvane {
namespace {

// Words are inserted in pieces of this size, lest `KeyTable` spread them over many threads: the partitions already are.
constexpr size_t kMostWords = crossover(1 << 15);

}  // namespace

GroupPartition::GroupPartition(size_t index, const KeyForm& form, std::span<const SharedCalls> calls,
                               QueryMemoryBudget& budget)
    : index_(index), form_(form), calls_(calls), budget_(budget), charge_(budget), of_heads_(budget), of_held_(budget) {
  for (const SharedCalls& shared : calls) accumulators_.push_back(make_accumulator(shared, budget));
}

Status GroupPartition::hold(std::span<CutRows> batches, uint64_t rows_before) {
  PartitionRows rows(batches, index_);
  if (rows.size() == 0) return {};
  rows.rows_before = rows_before;
  rows.long_keys.resize(long_text_bytes(rows.keys));
  move_long_texts(rows.keys, rows.long_keys.data());
  for (size_t call = 0; call < calls_.size(); ++call) {
    if (std::ranges::all_of(batches, [&](const CutRows& batch) { return has_numbers(batch, call); })) {
      rows.arguments.push_back(TRY(join_numbers(batches, call, index_)));
      rows.states.push_back(nullptr);
      continue;
    }
    Selection own_groups(rows.size());
    std::iota(own_groups.begin(), own_groups.end(), 0);
    rows.arguments.emplace_back();
    rows.states.push_back(make_accumulator(calls_[call], budget_));
    TRY(rows.states[call]->resize(rows.size()));
    TRY(update(*rows.states[call], call, batches, own_groups));
  }
  TRY(of_held_.grow(rows.byte_size()));
  held_.push_back(std::move(rows));
  return {};
}

Status GroupPartition::group_held() {
  size_t count = 0;
  for (const PartitionRows& rows : held_) count += rows.size();
  if (count == 0) return {};
  if (!form_.is_word) keys_.reserve(count);
  std::vector<RawVector<uint32_t>> groups;
  for (PartitionRows& rows : held_) groups.push_back(TRY(number(rows, rows.rows_before)));
  for (size_t call = 0; call < calls_.size(); ++call) {
    Accumulator& accumulator = *accumulators_[call];
    TRY(accumulator.resize(size_));
    for (size_t i = 0; i < held_.size(); ++i) {
      PartitionRows& rows = held_[i];
      if (rows.states[call]) {
        TRY(accumulator.merge(*rows.states[call], groups[i], nullptr));
        continue;
      }
      TRY(accumulator.update({rows.arguments[call], 0, rows.size(), groups[i].data()}));
    }
  }
  held_.clear();
  return of_held_.resize(0);
}

Status GroupPartition::group(std::span<CutRows> batches, uint64_t rows_before) {
  TRY(group_held());
  PartitionRows rows(batches, index_);
  if (rows.size() == 0) return {};
  const size_t old_size = size_;
  const RawVector<uint32_t> groups = TRY(number(rows, rows_before));
  TRY(keep_further_heads(batches, old_size, rows_before));
  for (size_t call = 0; call < calls_.size(); ++call) {
    TRY(accumulators_[call]->resize(size_));
    TRY(update(*accumulators_[call], call, batches, groups));
  }
  return {};
}

// The group of each row. New ones get their first row.
Result<RawVector<uint32_t>> GroupPartition::number(PartitionRows& rows, uint64_t rows_before) {
  RawVector<uint32_t> groups(rows.size(), busy_allocator<uint32_t>());
  size_t next_group = size_;
  if (index_ == kNullPartition) {
    std::ranges::fill(groups, 0);
    size_ = 1;
  } else if (form_.is_word) {
    for (size_t first = 0; first < rows.size(); first += kMostWords) {
      const size_t count = std::min(kMostWords, rows.size() - first);
      KeyTable::Run run{std::span(rows.words).subspan(first, count), &groups[first]};
      TRY(table_.insert({&run, 1}));
    }
    size_ = table_.size();
  } else {
    keys_.insert(rows.keys, rows.hashes.data(), groups.data(), std::move(rows.long_keys));
    size_ = keys_.size();
  }
  TRY(charge_.resize(table_.byte_size() + keys_.byte_size() + size_ * sizeof(uint64_t)));

  first_rows_.resize(size_ + 1);  // one more, so that no branch is taken
  for (size_t i = 0; i < rows.size(); ++i) {
    first_rows_[next_group] = rows_before + rows.row_at[i];
    next_group += groups[i] == next_group;  // a group is new where its number is the next one
  }
  first_rows_.pop_back();
  return groups;
}

// Of the groups from `old_size` on.
Status GroupPartition::keep_further_heads(std::span<const CutRows> batches, size_t old_size, uint64_t rows_before) {
  if (batches[0].further_heads.empty()) return {};
  size_t group = old_size;
  Selection rows;
  for (const CutRows& batch : batches) {
    rows.clear();
    for (; group < size_ && first_rows_[group] < rows_before + batch.rows; ++group) {
      rows.push_back(first_rows_[group] - rows_before);
    }
    rows_before += batch.rows;
    if (rows.empty()) continue;
    further_heads_.resize(batch.further_heads.size());
    for (size_t head = 0; head < further_heads_.size(); ++head) {
      further_heads_[head].push_back(TRY(take(batch.further_heads[head], rows)));
      TRY(of_heads_.grow(byte_size(*further_heads_[head].back()->data())));
    }
  }
  return {};
}

// A batch has few rows for a partition, so the numbers of consecutive ones are brought together.
Status GroupPartition::update(Accumulator& accumulator, size_t call, std::span<CutRows> batches, RowSpan groups) const {
  const auto is_number = [&](const CutRows& batch) { return has_numbers(batch, call); };
  size_t done = 0;
  for (auto batch = batches.begin(); batch != batches.end();) {
    const auto end = std::find_if_not(batch, batches.end(), is_number);
    if (end != batch) {
      const arrow::ArrayVector columns = TRY(join_numbers({batch, end}, call, index_));
      size_t count = 0;
      for (; batch != end; ++batch) count += batch->count(index_);
      if (count > 0) TRY(accumulator.update({columns, 0, count, &groups[done]}));
      done += count;
      continue;
    }
    const size_t first = batch->begins[index_], count = batch->count(index_);
    if (count > 0 && batch->partial.empty()) {
      TRY(accumulator.update({batch->arguments[call], first, count, &groups[done]}));
    } else if (count > 0) {
      TRY(accumulator.merge(*batch->partial[call], groups.subspan(done, count), &batch->row_at[first]));
    }
    done += count;
    ++batch;
  }
  return {};
}

Status GroupPartition::drop_groups() {
  table_ = {};
  keys_ = {};
  first_rows_ = RawVector<uint64_t>();
  return charge_.resize(0);
}

Status GroupPartition::make_results(const std::optional<TopResults>& top) {
  TRY(group_held());
  if (form_.is_word && index_ != kNullPartition) {
    words_ = table_.words();
    for (uint64_t& word : words_) word = form_.key_of(static_cast<int64_t>(word), index_);
  }
  table_ = {};
  for (arrow::ArrayVector& pieces : further_heads_) {
    const ArrayPtr column = TRY(concatenate(logical_type(pieces[0]->type()), pieces));
    pieces.assign(1, column);
  }
  for (size_t state = 0; state < calls_.size(); ++state) {
    const std::unique_ptr<Accumulator> accumulator = std::move(accumulators_[state]);
    TRY(accumulator->complete());
    arrow::ArrayVector& results = results_.emplace_back();
    for (size_t call = 0; call < calls_[state].size(); ++call) {
      results.push_back(TRY(accumulator->finish(call, 0, size_)));
    }
  }
  if (top) {
    TRY(keep(TRY(rows_at_top(results_[top->state][top->call], *top->rows))));
  } else {
    keys_.freeze();
  }
  uint64_t bytes = (first_rows_.size() + words_.size()) * sizeof(uint64_t) + keys_.byte_size();
  for (const arrow::ArrayVector& results : results_) {
    for (const ArrayPtr& column : results) bytes += byte_size(*column->data());
  }
  return charge_.resize(bytes);
}

// Drops all other groups.
Status GroupPartition::keep(RowSpan groups) {
  const auto keep_values = [&](RawVector<uint64_t>& values) {
    if (values.empty()) return;
    RawVector<uint64_t> kept(groups.size());
    std::ranges::transform(groups, kept.begin(), [&](uint32_t group) { return values[group]; });
    values = std::move(kept);
  };
  keep_values(first_rows_);
  keep_values(words_);
  if (keys_.size() > 0) keys_.keep(groups);
  for (arrow::ArrayVector& column : further_heads_) column[0] = TRY(take(column[0], groups));
  for (arrow::ArrayVector& results : results_) {
    for (ArrayPtr& column : results) column = TRY(take(column, groups));
  }
  size_ = groups.size();
  return {};
}

}  // namespace corvane
