// The groups whose keys have one hash prefix: small enough that their table and states stay in a core's cache.
#pragma once

#include "data/keys/byte_keys.h"
#include "data/keys/key_table.h"
#include "query/executor/aggregation/cut_rows.h"
#include "storage/on_demand/mmap_scan/top_rows.h"

namespace corvane {

// A promise to use only the groups that are first by one result.
struct TopResults {
  std::shared_ptr<const TopRows> rows;
  size_t state, call;
};

// Groups are numbered in order of first appearance. One thread at a time works on a partition.
class GroupPartition {
 public:
  // The form and the calls, which are listed by the state that they share, must outlive this.
  GroupPartition(size_t index, const KeyForm& form, std::span<const SharedCalls> calls, QueryMemoryBudget& budget);

  size_t size() const { return size_; }

  // Takes a copy of its rows of consecutive batches, before which the grouping had `rows_before`. All calls must have
  // small states, and the batches no further heads.
  Status hold(std::span<CutRows> batches, uint64_t rows_before);
  // Groups its rows of these batches, after all that it held.
  Status group(std::span<CutRows> batches, uint64_t rows_before);

  // To be called after the last rows. Only the size remains, or else these; of groups that `top` does not want nothing.
  Status drop_groups();
  Status make_results(const std::optional<TopResults>& top);
  // The row in which each group began, ascending.
  const RawVector<uint64_t>& first_rows() const { return first_rows_; }
  uint64_t word(size_t group) const { return words_[group]; }
  std::string_view key(size_t group) const { return keys_[group]; }
  // None in a partition without groups.
  size_t further_heads() const { return further_heads_.size(); }
  ArrayPtr further_head(size_t index) const { return further_heads_.empty() ? nullptr : further_heads_[index][0]; }
  const ArrayPtr& results(size_t state, size_t call) const { return results_[state][call]; }

 private:
  Status group_held();
  Result<RawVector<uint32_t>> number(PartitionRows& rows, uint64_t rows_before);
  Status keep_further_heads(std::span<const CutRows> batches, size_t old_size, uint64_t rows_before);
  Status update(Accumulator& accumulator, size_t call, std::span<CutRows> batches, RowSpan groups) const;
  Status keep(RowSpan groups);

  const size_t index_;
  const KeyForm& form_;
  const std::span<const SharedCalls> calls_;
  QueryMemoryBudget& budget_;
  size_t size_ = 0;
  std::vector<PartitionRows> held_;
  KeyTable table_;             // of keys that are one word each
  ByteKeys keys_;              // of all others
  RawVector<uint64_t> words_;  // of the table, once there are results
  RawVector<uint64_t> first_rows_;
  std::vector<arrow::ArrayVector> further_heads_;  // by column, in pieces; at last in one
  Accumulators accumulators_;
  std::vector<arrow::ArrayVector> results_;
  MemoryReservation charge_, of_heads_, of_held_;
};

}  // namespace corvane
