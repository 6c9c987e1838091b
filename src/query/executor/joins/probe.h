// The core of every join: from rows of the streaming side and their lists on the held side to rows of the result.
#pragma once

#include "query/executor/joins/build_side.h"

namespace corvane {

// Where a column of a pair comes from.
struct PairColumn {
  bool held;
  int index;  // in its side
};

// A join in terms of the side that streams and the side that is held. RIGHT has become LEFT, and CROSS has become
// INNER.
struct OrientedJoin {
  JoinType type;
  std::vector<Expression> streaming_keys, held_keys;
  std::optional<Expression> residual;  // over `residual_columns`
  std::vector<PairColumn> residual_columns, output;
  SchemaPtr streaming_schema, residual_schema, output_schema;
};

// Rows of the streaming side, each with the number of its list.
struct ProbedBatch {
  BatchPtr batch;
  Selection lists;
  size_t block_pairs;  // how many pairs make a batch: fewer where rows are long
};

class PairMaker {
 public:
  PairMaker(OrientedJoin join, std::unique_ptr<BuildSide> held, const QueryContext& context);

  const OrientedJoin& join() const { return join_; }
  const BuildSide& held() const { return *held_; }
  // Whether a streaming row may be in more than one pair.
  bool multiplies_rows() const;

  // These two may be called from many threads.
  Result<ProbedBatch> probe(const BatchPtr& batch) const;
  // The result for rows `begin` to `end`, in batches.
  Status emit(const ProbedBatch& probed, uint32_t begin, uint32_t end, BatchSink sink);

  // For a FULL join, once all has been emitted: those among some held rows that have no partner.
  Result<BatchPtr> unmatched_held_rows(uint32_t begin, uint32_t end) const;

 private:
  struct Pairs;
  struct Cursor;

  bool needs_pairs() const;
  void next_pairs(const ProbedBatch& probed, Cursor& cursor, Pairs& pairs) const;
  Status apply_residual(const BatchPtr& batch, Pairs& pairs) const;
  Result<BatchPtr> gather(const SchemaPtr& schema, std::span<const PairColumn> columns, const BatchPtr& batch,
                          const Pairs& pairs) const;
  Status emit_by_partner(const ProbedBatch& probed, uint32_t begin, uint32_t end, BatchSink sink) const;

  const OrientedJoin join_;
  const std::unique_ptr<BuildSide> held_;
  const QueryContext& context_;
  std::vector<std::atomic<bool>> matched_;  // for each held row of a FULL join
};

}  // namespace corvane
