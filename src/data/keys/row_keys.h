// Rows of key columns as dense numbers. Grouping, DISTINCT, joins, windows, set operations and constraint checks all
// stand on this.
//
//   RowKeys keys({arrow::utf8()});
//   keys.insert({["b", "a", "b"]})    numbers 0, 1, 0
//   keys.find({["a", "c"]})           numbers 1, kNoKey
#pragma once

#include "data/arrays.h"
#include "data/stream/query_context.h"

namespace corvane {

inline constexpr uint32_t kNoKey = UINT32_MAX;

enum class KeyEquality : uint8_t {
  // NULL equals NULL and NaN equals NaN. Columns must have the logical types that the keys were made for.
  Grouping,
  // As `=`: a row with a NULL or a NaN has no key, and neither has one whose columns are of other types.
  Comparison,
};

// Resizes a vector that has an element for each key. A large one gets room for four times as many: one thread has to
// copy it, while room that is never touched costs nothing.
void grow_with_keys(auto& values, size_t size) {
  if (size > values.capacity() && size >= (1 << 16)) values.reserve(4 * size);
  values.resize(size);
}

// What is known of the rows of one batch.
struct KeyBatch {
  Selection numbers;     // for each row the number of its key, or `kNoKey`
  Selection first_rows;  // the rows that brought a new key, ascending

  // The rows whose keys `RowKeys::look_up` did not know; null when there are none.
  struct Unknown;
  std::shared_ptr<Unknown> unknown;
};

// The keys seen so far, numbered from 0 in order of first appearance. Exact for every type: text is the same plain or
// dictionary-encoded, and 0.0 is -0.0. Any number of threads may call the const functions at once.
class RowKeys {
 public:
  // At least one type. Only tests give a `seed`: under 0 all hashes collide.
  explicit RowKeys(std::vector<TypePtr> types, KeyEquality equality = KeyEquality::Grouping,
                   std::optional<uint64_t> seed = {});
  RowKeys(RowKeys&&) noexcept;
  RowKeys& operator=(RowKeys&&) noexcept;
  ~RowKeys();

  size_t size() const;
  uint64_t byte_size() const;
  // From now on the memory held is charged to `budget`. After an insertion has failed, the keys are of no further use.
  void charge_to(QueryMemoryBudget& budget);

  // Numbers the rows, adding the keys that are new. The columns need not outlive the call.
  Result<KeyBatch> insert(const arrow::ArrayVector& columns);
  // Numbers the rows of many batches, on all cores. The numbers are those of calls of `insert` one after the other.
  Result<std::vector<KeyBatch>> insert_all(std::span<const arrow::ArrayVector> batches);
  // For each row the number of its key, or `kNoKey`.
  Result<Selection> find(const arrow::ArrayVector& columns) const;
  // Call it after the last insertion when many rows will be sought: those without a key then cost far less.
  Status prepare_to_find();

  // `insert` in two steps, so that the first can run in the threads that read the batches. `admit` takes all that were
  // looked up since it last ran, in row order, and completes them.
  Result<KeyBatch> look_up(const arrow::ArrayVector& columns) const;
  Status admit(std::span<KeyBatch> batches);

 private:
  class State;
  std::unique_ptr<State> state_;
};

}  // namespace corvane
