#include "query/executor/aggregation/partitioned_groups.h"

#include <array>
#include <numeric>

#include "base/parallel.h"
#include "data/bitmap.h"
#include "data/keys/key_tuples.h"
#include "query/executor/aggregation/accumulator_parts.h"

namespace corvane {
namespace {

constexpr uint16_t kNoPartition = UINT16_MAX;
constexpr size_t kMostMorsels = 64;
constexpr uint64_t kBytesOfMorsel = crossover(8 << 20);
// At most so many integers for each that is there, if they are dense.
constexpr uint64_t kDenseSpread = 16;

}  // namespace

size_t morsels_at_once(const QueryMemoryBudget& budget) {
  const uint64_t limit = budget.limit() - 1;  // a limit of 0 is none
  return std::clamp<uint64_t>(limit / kBytesOfMorsel, 1, kMostMorsels);
}

bool PartitionedGroups::supports(std::span<const TypePtr> key_types) {
  return !key_types.empty() && std::ranges::all_of(key_types, [](const TypePtr& type) {
    return is_text(*type) || (arrow::is_primitive(type->id()) && type->id() != arrow::Type::NA);
  });
}

bool PartitionedGroups::are_dense(const arrow::Array& keys) {
  if (keys.type_id() != arrow::Type::INT64 || keys.length() == 0) return false;
  const Bitmap valid = Bitmap::validity_of(keys);
  const std::span<const int64_t> values = values_of<int64_t>(keys);
  int64_t lowest = INT64_MAX, highest = INT64_MIN;
  for (size_t i = 0; i < values.size(); ++i) {
    if (!valid[i]) continue;
    lowest = std::min(lowest, values[i]);
    highest = std::max(highest, values[i]);
  }
  return static_cast<uint64_t>(highest) - static_cast<uint64_t>(lowest) < kDenseSpread * values.size();
}

PartitionedGroups::PartitionedGroups(std::vector<TypePtr> key_types, std::vector<SharedCalls> calls,
                                     QueryMemoryBudget& budget, bool has_dense_keys)
    : form_{.types = std::move(key_types),
            .is_word = form_.types.size() == 1 && !is_text(*form_.types[0]),
            .is_dense = form_.is_word && has_dense_keys},
      calls_(std::move(calls)),
      budget_(budget),
      of_order_(budget) {
  partitions_.reserve(kPartitions);
  for (size_t i = 0; i < kPartitions; ++i) partitions_.emplace_back(i, form_, calls_, budget);
}

void PartitionedGroups::follow(const arrow::ArrayVector& heads) {
  if (std::ranges::all_of(calls_, has_small_state)) sorted_ = SortedGroups::follow(heads, form_.types.size());
}

Result<CutRows> PartitionedGroups::cut(GroupingInput input, Accumulators partial) const {
  const bool are_groups = sorted_ && partial.size() == calls_.size() && sorted_->is_sorted(input.heads);
  if (!are_groups) return cut_rows(form_, std::move(input), std::move(partial), budget_);
  CutRows groups{.rows = input.rows,
                 .are_groups = true,
                 .further_heads = std::move(input.heads),
                 .partial = std::move(partial),
                 .charge = std::make_unique<MemoryReservation>(budget_)};
  for (size_t key = 0; key < form_.types.size(); ++key) {
    groups.further_heads[key] = with_canonical_floats(groups.further_heads[key]);
  }
  for (const ArrayPtr& column : groups.further_heads) TRY(groups.charge->grow(byte_size(*column->data())));
  return groups;
}

// Takes in batches that may not be sorted, after all that are.
Status PartitionedGroups::cut_sorted(std::span<CutRows> batches) {
  constexpr size_t kBatchesAtOnce = 64;  // each is needed twice for a moment
  std::vector<CutRows> all = sorted_->release();
  std::ranges::move(batches, std::back_inserter(all));
  sorted_.reset();
  for (size_t first = 0; first < all.size(); first += kBatchesAtOnce) {
    std::vector<CutRows> some(std::min(kBatchesAtOnce, all.size() - first));
    TRY(parallel_for(some.size(), [&](size_t i) -> Status {
      some[i] = std::move(all[first + i]);
      if (!some[i].are_groups) return {};
      some[i] = TRY(cut({.rows = some[i].rows, .heads = some[i].further_heads}, std::move(some[i].partial)));
      return {};
    }));
    TRY(absorb(some));
  }
  return {};
}

size_t PartitionedGroups::size() const {
  if (sorted_) return sorted_->size();
  size_t size = 0;
  for (const GroupPartition& partition : partitions_) size += partition.size();
  return size;
}

// The first partition never holds rows, so it shows whether most of them still bring new groups.
Status PartitionedGroups::absorb(std::span<CutRows> batches) {
  if (batches.empty()) return {};
  if (sorted_) return TRY(sorted_->add(batches)) ? Status() : cut_sorted(batches);
  uint64_t rows = 0;
  for (const CutRows& batch : batches) rows += batch.rows;
  // Groups that are only counted have nothing but their keys, which would be copied once more.
  const bool can_hold =
      !only_counts_ && batches[0].further_heads.empty() && std::ranges::all_of(calls_, has_small_state);
  const size_t old_size = partitions_[0].size();
  TRY(parallel_for(kPartitions, [&](size_t index) {
    GroupPartition& partition = partitions_[index];
    return holds_ && index > 0 ? partition.hold(batches, rows_before_) : partition.group(batches, rows_before_);
  }));
  holds_ = can_hold && rows_before_ > 0 && kPartitions * (partitions_[0].size() - old_size) > rows / 2;
  rows_before_ += rows;
  return {};
}

Status PartitionedGroups::finish() {
  if (sorted_) return sorted_->finish();
  TRY(parallel_for(kPartitions, [&](size_t index) {
    return only_counts_ ? partitions_[index].drop_groups() : partitions_[index].make_results(top_);
  }));
  return only_counts_ ? Status() : note_order();
}

// Puts the groups into the order of their first rows, one stretch of rows at a time.
Status PartitionedGroups::note_order() {
  constexpr uint64_t kFewestRows = crossover(1 << 16), kMostStretches = 1 << 12;
  const uint64_t stretch = std::max(kFewestRows, rows_before_ / kMostStretches + 1);
  const size_t stretches = rows_before_ / stretch + 1;
  const auto rows_of = [&](const GroupPartition& partition, size_t index) {
    const auto from = [&](size_t row) { return std::ranges::lower_bound(partition.first_rows(), row); };
    return std::ranges::subrange(from(index * stretch), from((index + 1) * stretch));
  };
  std::vector<size_t> groups_before(stretches + 1);
  TRY(parallel_for(stretches, [&](size_t index) {
    for (const GroupPartition& partition : partitions_) groups_before[index + 1] += rows_of(partition, index).size();
    return Status();
  }));
  std::partial_sum(groups_before.begin(), groups_before.end(), groups_before.begin());

  TRY(of_order_.grow(groups_before.back() * sizeof(uint16_t)));
  partition_of_group_.resize(groups_before.back());
  TRY(parallel_for(stretches, [&](size_t index) {
    if (groups_before[index] == groups_before[index + 1]) return Status();
    RawVector<uint16_t> marks(stretch, busy_allocator<uint16_t>());  // by row: the partition in which it began a group
    std::ranges::fill(marks, kNoPartition);
    for (size_t partition = 0; partition < kPartitions; ++partition) {
      for (const uint64_t row : rows_of(partitions_[partition], index)) marks[row - index * stretch] = partition;
    }
    std::ranges::copy_if(marks, partition_of_group_.begin() + groups_before[index],
                         [](uint16_t mark) { return mark != kNoPartition; });
    return Status();
  }));

  groups_before_.assign(partition_of_group_.size() / kBatchRows + 2, RawVector<uint32_t>(kPartitions, 0));
  TRY(parallel_ranges(partition_of_group_.size(), kBatchRows, [&](size_t begin, size_t end) {
    RawVector<uint32_t>& counts = groups_before_[begin / kBatchRows + 1];
    for (size_t group = begin; group < end; ++group) ++counts[partition_of_group_[group]];
    return Status();
  }));
  for (size_t batch = 1; batch < groups_before_.size(); ++batch) {
    std::ranges::transform(groups_before_[batch], groups_before_[batch - 1], groups_before_[batch].begin(),
                           std::plus());
  }
  return {};
}

void PartitionedGroups::for_each_group(const GroupRange& groups, auto& cursors, auto visit) const {
  const uint16_t* const partitions = partition_of_group_.data() + groups.begin;
  if (!groups.chosen) {
    for (size_t row = 0; row < groups.size(); ++row) visit(row, partitions[row], cursors[partitions[row]]++);
    return;
  }
  size_t group = 0;
  for (size_t row = 0; row < groups.size(); ++row) {
    for (; group < (*groups.chosen)[row]; ++group) ++cursors[partitions[group]];
    visit(row, partitions[group], cursors[partitions[group]]);
  }
}

// Keys that are numbers.
Result<ArrayPtr> PartitionedGroups::words(const GroupRange& groups) const {
  RawVector<uint32_t> next = groups_before_[groups.begin / kBatchRows];
  Vector<uint64_t> words(groups.size());
  std::optional<size_t> null_row;
  for_each_group(groups, next, [&](size_t row, uint16_t partition, uint32_t group) {
    if (partition == kNullPartition) {
      null_row = row;
    } else {
      words[row] = partitions_[partition].word(group);
    }
  });
  BufferPtr validity;
  if (null_row) {
    Bitmap valid(words.size(), true);
    valid.clear(*null_row);
    validity = std::move(valid).into_buffer();
  }
  const bool is_float = form_.types[0]->id() == arrow::Type::DOUBLE;
  return make_array(is_float ? arrow::float64() : arrow::int64(), std::move(words), std::move(validity));
}

Result<arrow::ArrayVector> PartitionedGroups::heads(const GroupRange& groups) const {
  arrow::ArrayVector heads;
  if (sorted_) {
    heads = TRY(sorted_->heads(groups.begin, groups.end));
    for (ArrayPtr& head : heads) head = TRY(groups.take_chosen(head));
    return heads;
  }
  if (form_.is_word) {
    heads.push_back(TRY(words(groups)));
  } else {
    RawVector<uint32_t> next = groups_before_[groups.begin / kBatchRows];
    std::vector<std::string_view> keys(groups.size());
    for_each_group(groups, next, [&](size_t row, uint16_t partition, uint32_t group) {
      if (partition != kNullPartition) keys[row] = partitions_[partition].key(group);
    });
    heads =
        form_.types.size() == 1 ? arrow::ArrayVector(1, TRY(text_array(keys))) : TRY(decode_tuples(keys, form_.types));
  }
  for (size_t i = 0; i < heads.size(); ++i) heads[i] = TRY(restored(heads[i], logical_type(form_.types[i])));
  size_t further_heads = 0;
  for (const GroupPartition& partition : partitions_) {
    further_heads = std::max(further_heads, partition.further_heads());
  }
  for (size_t head = 0; head < further_heads; ++head) {
    heads.push_back(TRY(gather(groups, [&](const GroupPartition& partition) { return partition.further_head(head); })));
  }
  return heads;
}

Result<ArrayPtr> PartitionedGroups::results(size_t state, size_t call, const GroupRange& groups) const {
  if (sorted_) return groups.take_chosen(TRY(sorted_->results(state, call, groups.begin, groups.end)));
  return gather(groups, [&](const GroupPartition& partition) { return partition.results(state, call); });
}

// The values of some groups from a column that each partition has; it may be null in one without groups.
Result<ArrayPtr> PartitionedGroups::gather(const GroupRange& groups, auto column_of) const {
  RawVector<uint32_t> next = groups_before_[groups.begin / kBatchRows];
  std::array<ArrayPtr, kPartitions> columns;
  std::ranges::transform(partitions_, columns.begin(), column_of);
  const auto is_there = [](const ArrayPtr& column) { return column != nullptr; };
  const TypePtr type = logical_type((*std::ranges::find_if(columns, is_there))->type());
  const bool has_nulls =
      std::ranges::any_of(columns, [](const ArrayPtr& column) { return column && column->null_count() > 0; });
  if (!has_nulls && arrow::is_primitive(type->id()) && type->byte_width() == 8) {
    std::array<const uint64_t*, kPartitions> from;
    for (size_t i = 0; i < kPartitions; ++i)
      from[i] = columns[i] ? values_of<uint64_t>(*columns[i]).data() + next[i] : nullptr;
    Vector<uint64_t> values(groups.size());
    for_each_group(groups, from, [&](size_t row, uint16_t, const uint64_t* value) { values[row] = *value; });
    return make_array(type, std::move(values));
  }
  const RawVector<uint32_t>& after = groups_before_[groups.begin / kBatchRows + 1];
  arrow::ArrayVector pieces;
  for (uint32_t partition = 0, place = 0; partition < kPartitions; ++partition) {
    const uint32_t first = next[partition], count = after[partition] - first;
    next[partition] = place;
    place += count;
    if (count > 0) pieces.push_back(columns[partition]->Slice(first, count));
  }
  RawVector<uint32_t> places(groups.size());
  for_each_group(groups, next, [&](size_t row, uint16_t, uint32_t place) { places[row] = place; });
  return take(TRY(concatenate(type, pieces)), places);
}

}  // namespace corvane
