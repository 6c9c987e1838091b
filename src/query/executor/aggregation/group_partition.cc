#include "query/executor/aggregation/group_partition.h"

#include "query/executor/operators/order.h"

namespace corvane {
namespace {

// Words are inserted in pieces of this size, lest `KeyTable` spread them over many threads: the partitions already are.
constexpr size_t kMostWords = 1 << 15;

}  // namespace

GroupPartition::GroupPartition(size_t index, const KeyForm& form, std::span<const SharedCalls> calls,
                               QueryMemoryBudget& budget)
    : index_(index), form_(form), calls_(calls), charge_(budget), of_heads_(budget) {
  for (const SharedCalls& shared : calls) accumulators_.push_back(make_accumulator(shared, budget));
}

Status GroupPartition::absorb(std::span<CutRows> batches, uint64_t rows_before, bool brings_new_groups) {
  size_t rows = 0;
  for (const CutRows& batch : batches) rows += batch.count(index_);
  if (rows == 0) return {};
  const size_t old_size = size_;
  RawVector<uint32_t> groups(rows, busy_allocator<uint32_t>());
  TRY(number_rows(batches, brings_new_groups, groups));
  TRY(charge_.resize(table_.byte_size() + keys_.byte_size() + size_ * sizeof(uint64_t)));
  TRY(note_new_groups(batches, groups, old_size, rows_before));
  for (size_t call = 0; call < calls_.size(); ++call) {
    TRY(accumulators_[call]->resize(size_));
    TRY(update(call, batches, groups));
  }
  return {};
}

Status GroupPartition::number_rows(std::span<const CutRows> batches, bool brings_new_groups,
                                   std::span<uint32_t> groups) {
  if (index_ == kNullPartition) {
    std::ranges::fill(groups, 0);
    size_ = 1;
    return {};
  }
  if (brings_new_groups && !form_.is_word) keys_.reserve(groups.size());
  std::vector<KeyTable::Run> runs;
  uint32_t* numbers = groups.data();
  size_t incoming = 0;
  for (const CutRows& batch : batches) {
    const size_t first = batch.begins[index_], count = batch.count(index_);
    if (form_.is_word) {
      if ((incoming += count) > kMostWords) {
        TRY(table_.insert(runs));
        runs.clear();
        incoming = count;
      }
      runs.push_back({std::span(batch.words).subspan(first, count), numbers});
    } else if (count > 0) {
      keys_.insert(std::span(batch.keys).subspan(first, count), &batch.hashes[first], numbers);
    }
    numbers += count;
  }
  TRY(table_.insert(runs));
  size_ = table_.size() + keys_.size();
  return {};
}

// Notes the first rows of new groups, and their further heads.
Status GroupPartition::note_new_groups(std::span<const CutRows> batches, RowSpan groups, size_t old_size,
                                       uint64_t rows_before) {
  first_rows_.resize(size_ + 1);  // one more, so that no branch is taken
  const uint32_t* group = groups.data();
  size_t next_group = old_size;
  for (const CutRows& batch : batches) {
    const size_t first_new = next_group;
    for (size_t place = batch.begins[index_]; place < batch.begins[index_ + 1]; ++place) {
      first_rows_[next_group] = rows_before + batch.row_at[place];
      next_group += *group++ == next_group;  // a group is new where its number is the next one
    }
    if (!batch.further_heads.empty() && next_group > first_new) {
      Selection rows(next_group - first_new);
      for (size_t i = 0; i < rows.size(); ++i) rows[i] = first_rows_[first_new + i] - rows_before;
      further_heads_.resize(batch.further_heads.size());
      for (size_t head = 0; head < further_heads_.size(); ++head) {
        further_heads_[head].push_back(TRY(take(batch.further_heads[head], rows)));
        TRY(of_heads_.grow(byte_size(*further_heads_[head].back()->data())));
      }
    }
    rows_before += batch.rows;
  }
  first_rows_.pop_back();
  return {};
}

// A batch has few rows for a partition, so the numbers of consecutive ones are brought together.
Status GroupPartition::update(size_t call, std::span<CutRows> batches, RowSpan groups) {
  Accumulator& accumulator = *accumulators_[call];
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
