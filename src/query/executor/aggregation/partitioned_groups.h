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
#pragma once

#include <array>

#include "data/keys/byte_keys.h"
#include "data/keys/key_table.h"
#include "data/keys/key_tuples.h"
#include "query/executor/aggregation/accumulator.h"

namespace corvane {

// One batch as a grouping reads it.
struct GroupingInput {
  size_t rows;
  arrow::ArrayVector heads;  // the keys, then other columns of which a group keeps the value in its first row
  std::vector<arrow::ArrayVector> arguments;  // for each state
};

// Groups that are read at once.
struct GroupRange {
  size_t begin;  // a multiple of `kBatchRows`
  size_t end;
  std::optional<RowSpan> chosen;  // ascending, counted from `begin`; unless all are wanted

  size_t size() const { return chosen ? chosen->size() : end - begin; }
  // Of a column that has all these groups.
  Result<ArrayPtr> take_chosen(const ArrayPtr& column) const { return chosen ? take(column, *chosen) : column; }
};

using Accumulators = std::vector<std::unique_ptr<Accumulator>>;

class PartitionedGroups {
 public:
  // A batch, or groups made from earlier rows, in the order of their partitions.
  struct Part;

  // Whether keys of these types can be held: numbers and text.
  static bool supports(std::span<const TypePtr> key_types);

  // Whether integers lie close enough together for tables that are arrays.
  static bool are_dense(const arrow::Array& keys);

  // The calls must outlive this. `has_dense_keys` says of a single key that its values are dense so far.
  PartitionedGroups(std::vector<TypePtr> key_types, std::vector<SharedCalls> calls, QueryMemoryBudget& budget,
                    bool has_dense_keys = false);
  ~PartitionedGroups();

  // Only `size` and `has_null` will be asked for, so the order of the groups need not be noted. To be called first.
  void only_count() { keeps_order_ = false; }

  // Any number of threads may cut batches. `partial` has the states of groups whose keys stand in `input`; without it
  // `input` has rows.
  Result<Part> cut(GroupingInput input, Accumulators partial = {}) const;
  // Takes in what was cut, in the order of its rows, on all cores.
  Status absorb(std::span<Part> parts);

  size_t size() const;
  // Whether NULL is a group, where there is one key.
  bool has_null() const;

  // To be called once, after the last rows. Then groups are read in pieces of `kBatchRows`, from any threads.
  Status finish();
  // Keys and further heads.
  Result<arrow::ArrayVector> heads(const GroupRange& groups) const;
  Result<ArrayPtr> results(size_t state, size_t call, const GroupRange& groups) const;

 private:
  // NULL has a partition of its own, unless it stands in a tuple.
  static constexpr size_t kNullPartition = 256, kPartitions = kNullPartition + 1;

  struct Partition;

  Status absorb(size_t partition, std::span<Part> parts);
  Status note_order(std::span<const Part> parts);
  // Calls `visit(row, partition, cursor)` for each group. The cursor of a partition moves on behind each of its groups.
  void for_each_group(const GroupRange& groups, auto& cursors, auto visit) const;

  const std::vector<TypePtr> key_types_;
  const std::vector<SharedCalls> calls_;  // by the state that they share
  QueryMemoryBudget& budget_;
  bool keeps_order_ = true;
  const bool has_word_keys_;   // one column of numbers
  const bool has_dense_keys_;  // of which some bits tell the partition, and the others are its word
  std::vector<Partition> partitions_;
  RawVector<uint16_t> partition_of_group_;
  std::vector<arrow::ArrayVector> further_heads_;  // piece by piece, in the order of the groups
  std::vector<size_t> ends_of_heads_;
  std::vector<RawVector<uint32_t>> groups_before_;  // for each batch of results, the groups before it in each partition
  MemoryReservation reservation_;
};

struct PartitionedGroups::Part {
  size_t count(size_t partition) const { return begins[partition + 1] - begins[partition]; }

  size_t rows;
  std::array<uint32_t, kPartitions + 1> begins{};
  RawVector<uint32_t> row_at{busy_allocator<uint32_t>()};  // by place
  RawVector<uint64_t> words{busy_allocator<uint64_t>()};   // one of the two, by place
  RawVector<HashedBytes> keys{busy_allocator<HashedBytes>()};
  RawVector<char> tuples{busy_allocator<char>()};  // these two hold what `keys` points to
  std::vector<ComparableColumn> columns;
  std::optional<MemoryReservation> charge;
  arrow::ArrayVector further_heads;           // by row
  std::vector<arrow::ArrayVector> arguments;  // by place
  Accumulators partial;                       // by row
};

}  // namespace corvane
