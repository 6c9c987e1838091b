// The first step of `PartitionedGroups`, taken in the threads that read the batches: the rows of a batch are cut by the
// hash of their keys, so that each partition finds its own side by side.
//
//   row         0  1  2  3  4        place     0  1  2  3  4
//   key         a  c  b  a  d   →    key       a  b  a  c  d
//   partition   0  1  0  0  1        row_at    0  2  3  1  4
//                                    begins    0        3     5
#pragma once

#include <array>

#include "data/keys/busy_allocator.h"
#include "data/keys/key_cells.h"
#include "query/executor/aggregation/accumulator.h"

namespace corvane {

// One batch as a grouping reads it.
struct GroupingInput {
  size_t rows;
  arrow::ArrayVector heads;  // the keys, then other columns of which a group keeps the value in its first row
  std::vector<arrow::ArrayVector> arguments;  // for each state
};

using Accumulators = std::vector<std::unique_ptr<Accumulator>>;

// NULL has a partition of its own, unless it stands in a tuple.
inline constexpr size_t kNullPartition = 256, kPartitions = kNullPartition + 1;

// How the keys of partitioned groups are held: one column of numbers as words, any other key as a byte string.
struct KeyForm {
  std::vector<TypePtr> types;
  bool is_word;
  // Words are close together, so some of their bits tell the partition, and the others are dense within it.
  bool is_dense;

  // The key with this word in this partition.
  int64_t key_of(int64_t word, size_t partition) const;
};

struct CutRows {
  size_t count(size_t partition) const { return begins[partition + 1] - begins[partition]; }

  size_t rows;
  std::array<uint32_t, kPartitions + 1> begins{};
  RawVector<uint32_t> row_at{busy_allocator<uint32_t>()};  // by place

  // By place too: the words, or else the byte strings and the lower halves of their hashes.
  RawVector<uint64_t> words{busy_allocator<uint64_t>()};
  RawVector<KeyCell> keys{busy_allocator<KeyCell>()};
  RawVector<uint32_t> hashes{busy_allocator<uint32_t>()};
  // One of the two holds the long ones.
  RawVector<char> long_keys{busy_allocator<char>()};
  ArrayPtr texts;

  // Groups in the order of a key aren't cut: then there are only `partial` and, as `further_heads`, all heads.
  bool are_groups = false;
  arrow::ArrayVector further_heads;           // by row
  std::vector<arrow::ArrayVector> arguments;  // by place
  Accumulators partial;                       // by row: the states of groups that were made from earlier rows
  std::unique_ptr<MemoryReservation> charge;
};

// `partial` has the states of groups whose keys stand in `input`; without it `input` has rows.
Result<CutRows> cut_rows(const KeyForm& form, GroupingInput input, Accumulators partial, QueryMemoryBudget& budget);

// A float key stands for all that are equal to it. Every way to group gives the same one of them.
ArrayPtr with_canonical_floats(const ArrayPtr& keys);

// Whether the values of this call are numbers, which `join_numbers` brings together from many batches.
bool has_numbers(const CutRows& batch, size_t call);
// The arguments of a call in one partition: a column, or none. All of `batches` have numbers.
Result<arrow::ArrayVector> join_numbers(std::span<const CutRows> batches, size_t call, size_t partition);

// The keys that some batches have in one partition, side by side. Once they are held, also the arguments of all calls,
// or a state of each call for each row.
struct PartitionRows {
  // Long keys stay in the batches.
  PartitionRows(std::span<const CutRows> batches, size_t partition);

  size_t size() const { return row_at.size(); }
  uint64_t byte_size() const;

  RawVector<uint32_t> row_at{busy_allocator<uint32_t>()};  // counted from the first batch
  RawVector<uint64_t> words{busy_allocator<uint64_t>()};
  RawVector<KeyCell> keys{busy_allocator<KeyCell>()};
  RawVector<uint32_t> hashes{busy_allocator<uint32_t>()};
  RawVector<char> long_keys{busy_allocator<char>()};
  std::vector<arrow::ArrayVector> arguments;
  Accumulators states;
  uint64_t rows_before = 0;
};

}  // namespace corvane
