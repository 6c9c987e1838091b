// Rows into groups, on all cores, with results that do not depend on their number.
//
// While groups are few, each morsel of the input is grouped by itself and the morsels' groups are merged in order. With
// many, merging would take longer than all the rest. Then the rows of a wave of morsels are numbered by one table and
// cut by group into parts, and each part takes in its own rows in their order.
#pragma once

#include "data/keys/row_keys.h"
#include "query/executor/aggregation/accumulator.h"

namespace corvane {

// One batch as a grouping reads it.
struct GroupingInput {
  size_t rows;
  arrow::ArrayVector heads;  // the keys, then other columns of which a group keeps the value in its first row
  std::vector<arrow::ArrayVector> arguments;  // for each call
};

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
  Grouping(std::vector<TypePtr> key_types, std::vector<const AggregateCall*> calls, QueryMemoryBudget& budget);

  // Any number of threads may fill morsels, until they are handed to `absorb`, sealed and in order.
  Status add(Morsel& morsel, GroupingInput input) const;
  Status seal(Morsel& morsel) const;
  Status absorb(std::span<Morsel> morsels);

  // Adds rows at once, in the calling thread.
  Status add(const GroupingInput& input);

  const std::vector<GroupRun>& runs() const { return runs_; }
  // The results of a call for some groups, once.
  Result<ArrayPtr> finish(size_t call, size_t begin, size_t end);

 private:
  // Rows, or the groups of a morsel, on their way in.
  struct Contribution;

  size_t size() const { return keys_ ? keys_->size() : 1; }
  Result<KeyBatch> look_up(const GroupingInput& input) const;
  Status admit(std::span<Contribution> contributions);
  Status update(std::span<Contribution> rows);
  Status update_in_parts(std::span<Contribution> rows);
  Status merge(std::span<Contribution> partials);

  const std::vector<TypePtr> key_types_;
  const std::vector<const AggregateCall*> calls_;
  std::optional<RowKeys> keys_;
  std::vector<std::unique_ptr<Accumulator>> accumulators_;
  std::vector<GroupRun> runs_;
  QueryMemoryBudget& budget_;
  MemoryReservation of_heads_;
  size_t rows_ = 0;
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
  size_t rows_ = 0;
  std::unique_ptr<Grouping> partial_;
};

}  // namespace corvane
