// Groups by the hundred thousand and more.
//
// Each batch is cut by the hash of its keys into partitions, whose tables fit a core's cache, and each partition takes
// in its own rows, in their order. So no key is looked up in a table of millions, and threads share nothing:
//
//   batch 0  ──┬─ part 0 ─┐                         first rows      partition of each group
//              └─ part 1 ─┼─┐      partition 0   →  0, 3, 8, 9  ─┐
//   batch 1  ──┬─ part 0 ─┘ │                                    ├→  0 1 1 0 1 1 1 1 0 0
//              └─ part 1 ───┘      partition 1   →  1, 2, 4 to 7 ┘
//
// A partition numbers its groups as they appear. The list on the right then gives the order of all groups.
//
// While most rows bring a new group, a partition only holds its rows: they take no more memory than groups would. At
// the end it groups them at once, gives its results and frees the rest. So its table and states never leave the cache;
// and of groups that are sought by a result, only those at the top are kept. While rows come in the order of a key,
// nothing is cut (`SortedGroups`).
#pragma once

#include "query/executor/aggregation/group_partition.h"
#include "query/executor/aggregation/sorted_groups.h"

namespace corvane {

// How many morsels a grouping reads at once, since each may take up some of the budget.
size_t morsels_at_once(const QueryMemoryBudget& budget);

// Groups that are read at once.
struct GroupRange {
  size_t begin;  // a multiple of `kBatchRows`
  size_t end;
  std::optional<RowSpan> chosen;  // ascending, counted from `begin`; unless all are wanted

  size_t size() const { return chosen ? chosen->size() : end - begin; }
  // Of a column that has all these groups.
  Result<ArrayPtr> take_chosen(const ArrayPtr& column) const { return chosen ? take(column, *chosen) : column; }
};

class PartitionedGroups {
 public:
  // Whether keys of these types can be held: numbers and text.
  static bool supports(std::span<const TypePtr> key_types);

  // Whether integers lie close enough together for tables that are arrays.
  static bool are_dense(const arrow::Array& keys);

  // `has_dense_keys` says of a single key that its values are dense so far.
  PartitionedGroups(std::vector<TypePtr> key_types, std::vector<SharedCalls> calls, QueryMemoryBudget& budget,
                    bool has_dense_keys = false);

  // Only `size` and `has_null` will be asked for.
  void only_count() { only_counts_ = true; }
  // Groups that `top` does not want may go missing.
  void want_only(std::optional<TopResults> top) { top_ = std::move(top); }

  // To be called before the first batch, with the heads of the groups so far: lets the next ones stay uncut if these
  // are sorted.
  void follow(const arrow::ArrayVector& heads);
  // Whether groups are sorted. Then batches should be cut as groups with states.
  bool are_sorted() const { return sorted_.has_value(); }

  // Any number of threads may cut batches, as `cut_rows` does.
  Result<CutRows> cut(GroupingInput input, Accumulators partial = {}) const;
  // Takes in what was cut, in the order of its rows, on all cores.
  Status absorb(std::span<CutRows> batches);

  // To be called once, after the last rows. Then groups are read in pieces of `kBatchRows`, from any threads.
  Status finish();
  size_t size() const;
  // Whether NULL is a group, where there is one key.
  bool has_null() const { return !sorted_ && partitions_[kNullPartition].size() > 0; }
  // Keys and further heads.
  Result<arrow::ArrayVector> heads(const GroupRange& groups) const;
  Result<ArrayPtr> results(size_t state, size_t call, const GroupRange& groups) const;

 private:
  Status cut_sorted(std::span<CutRows> batches);
  Status note_order();
  Result<ArrayPtr> words(const GroupRange& groups) const;
  Result<ArrayPtr> gather(const GroupRange& groups, auto column_of) const;
  // Calls `visit(row, partition, cursor)` for each group. The cursor of a partition moves on behind each of its groups.
  void for_each_group(const GroupRange& groups, auto& cursors, auto visit) const;

  const KeyForm form_;
  const std::vector<SharedCalls> calls_;  // by the state that they share
  QueryMemoryBudget& budget_;
  bool only_counts_ = false;
  std::optional<TopResults> top_;
  std::optional<SortedGroups> sorted_;  // in the place of all below it
  std::vector<GroupPartition> partitions_;
  uint64_t rows_before_ = 0;  // before the next ones
  bool holds_ = false;        // since most rows bring a new group
  RawVector<uint16_t> partition_of_group_;
  std::vector<RawVector<uint32_t>> groups_before_;  // for each batch of results, the groups before it in each partition
  MemoryReservation of_order_;
};

}  // namespace corvane
