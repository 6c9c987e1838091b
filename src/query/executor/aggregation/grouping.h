// Rows into groups, on all cores, with results that do not depend on their number.
//
// How the rows are grouped follows the number of groups that have shown so far:
//
//   few                  each morsel is grouped by itself, and the morsels' groups are merged in order
//   as the caches hold   threads look the keys up in one table, and add to a fixed number of partial accumulators
//   more                 `PartitionedGroups`
#pragma once

#include "data/keys/row_keys.h"
#include "query/executor/aggregation/partitioned_groups.h"

namespace corvane {

// The groups that began in one batch.
struct GroupRun {
  size_t begin, end;
  arrow::ArrayVector heads;
};

class Grouping {
 public:
  // What one thread has made of one morsel.
  class Morsel;

  // Without keys there is one group from the start, which gets its run with its first row. The calls must outlive this.
  Grouping(std::vector<TypePtr> key_types, std::vector<SharedCalls> calls, QueryMemoryBudget& budget);

  // Once there are so many groups, rows of others are passed over. To be called before the first row.
  void set_bound(uint64_t groups) { most_groups_ = groups; }
  // Only `size` and `null_groups` will be asked for.
  void only_count() { only_counts_ = true; }
  // Groups that `top` does not want may go missing.
  void want_only(TopResults top) { top_ = std::move(top); }

  // To be called before the morsels of a wave are made: gives the groups so far the form that suits their number. That
  // takes work, which a last wave would not pay back.
  Status begin_wave();
  // Any number of threads may fill morsels, until they are handed to `absorb`, sealed and in order.
  Status add(Morsel& morsel, GroupingInput input) const;
  Status seal(Morsel& morsel) const;
  Status absorb(std::span<Morsel> morsels);

  // Adds rows at once, in the calling thread.
  Status add(const GroupingInput& input);

  // To be called once, after the last rows. Then groups are read in pieces of `kBatchRows`, from any threads.
  Status finish();
  size_t size() const;
  // How many groups have NULL for their first key.
  size_t null_groups() const;
  // Keys and further heads. None without rows.
  Result<arrow::ArrayVector> heads(const GroupRange& groups) const;
  // The results of one of the calls that share a state, once.
  Result<ArrayPtr> results(size_t state, size_t call, const GroupRange& groups) const;

 private:
  // Rows, or the groups of a morsel, on their way in.
  struct Contribution;

  bool can_hold(Morsel& morsel, const GroupingInput& input) const;
  bool is_full() const { return keys_ && size() >= most_groups_; }
  Status note_numbers();
  Result<GroupingInput> keep_known(GroupingInput input) const;
  Result<GroupingInput> gather_runs(GroupingInput input, Accumulators& partial) const;
  Result<KeyBatch> look_up(const GroupingInput& input) const;
  Status admit(std::span<Contribution> contributions);
  Status update(std::span<Contribution> rows);
  Status update(Accumulator& accumulator, size_t call, std::span<Contribution> rows) const;
  bool pays_for_lanes(size_t rows) const;
  Status update_in_lanes(std::span<Contribution> rows);
  Status merge_lanes();
  Status merge(std::span<Contribution> partials);
  size_t most_shared_groups() const;
  bool promise_many(std::span<const Contribution> first) const;
  bool expects_many(std::span<const Contribution> last, size_t old_size) const;
  Status partition();

  const std::vector<TypePtr> key_types_;
  const std::vector<SharedCalls> calls_;  // by the state that they share
  std::optional<RowKeys> keys_;
  // Once there are all groups, the values of a column of numbers among several keys.
  std::optional<RowKeys> known_numbers_;
  size_t number_column_ = 0;
  Accumulators accumulators_;
  std::vector<Accumulators> lanes_;
  size_t lane_groups_ = 0;
  std::vector<GroupRun> runs_;
  std::unique_ptr<PartitionedGroups> partitioned_;  // in the place of all before it
  QueryMemoryBudget& budget_;
  MemoryReservation of_heads_;
  size_t rows_ = 0;
  uint64_t most_groups_ = UINT64_MAX;
  bool only_counts_ = false;
  std::optional<TopResults> top_;
  bool wants_partitions_ = false;
  const bool ignores_repeats_;   // no result changes when a row with the same keys and arguments comes again
  const bool has_small_groups_;  // keys and states are a few numbers
  bool many_groups_;
};

struct Grouping::Contribution {
  GroupingInput input;
  KeyBatch keys;
  std::unique_ptr<Grouping> partial;  // if there is one, `input` has the heads of its groups
};

class Grouping::Morsel {
  friend Grouping;
  std::vector<Contribution> contributions_;
  std::vector<CutRows> cut_;
  size_t rows_ = 0;
  std::optional<MemoryReservation> of_rows_;  // those in `contributions_`
  std::unique_ptr<Grouping> partial_;
};

}  // namespace corvane
