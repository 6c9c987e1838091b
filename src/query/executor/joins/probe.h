// The core of every join: from rows of the probe side and their lists on the build side to rows of the result.
#pragma once

#include "query/executor/joins/build_side.h"

namespace corvane {

// Where a column of a pair comes from.
struct PairColumn {
  bool from_build_side;
  int index;  // in its side
};

// A join in terms of the build side, as the right one, and the probe side. CROSS has become INNER.
struct OrientedJoin {
  JoinType type;
  std::vector<Expression> probe_keys, build_keys;
  std::optional<Expression> residual;  // over `residual_columns`
  std::vector<PairColumn> residual_columns, output;
  SchemaPtr probe_schema, residual_schema, output_schema;
  RowBound most_partners;  // that are needed of each probe row
  bool any_order;          // of the partners of one row
};

// Rows of the probe side, each with the number of its list.
struct ProbedBatch {
  BatchPtr batch;
  Selection lists;
  std::vector<Partners> partners;  // by row, where the build side keeps rules
  size_t block_pairs;              // how many pairs make a batch: fewer where rows are long
};

class PairMaker {
 public:
  PairMaker(OrientedJoin join, std::unique_ptr<BuildSide> build_side, const QueryContext& context);

  const OrientedJoin& join() const { return join_; }
  const BuildSide& build_side() const { return *build_side_; }
  // Whether a row of the probe side may be in so many pairs that threads should share those of one batch.
  bool may_have_many_partners() const;
  // How many pairs row `row` has to be tried in, about.
  size_t work_of(const ProbedBatch& probed, size_t row) const;

  // These two may be called from many threads.
  Result<ProbedBatch> probe(const BatchPtr& batch) const;
  // The result for rows `begin` to `end`, in batches.
  Status emit(const ProbedBatch& probed, uint32_t begin, uint32_t end, BatchSink sink);

  // Whether they are part of the result also without a partner, as those of a RIGHT or FULL join are.
  bool keeps_build_rows() const { return join_.type == JoinType::Right || join_.type == JoinType::Full; }
  // Once all has been emitted: those among some rows of the build side that have no partner.
  Result<BatchPtr> unmatched_build_rows(uint32_t begin, uint32_t end) const;

 private:
  struct Pairs;
  struct Cursor;

  bool needs_pairs() const;
  // Whether a row is done with after some of its partners.
  bool needs_few_partners() const;
  Partners partners_of(const ProbedBatch& probed, size_t row) const;
  size_t next_partners(const Partners& partners, Cursor& cursor, size_t room, uint32_t* rows) const;
  Status next_pairs(const ProbedBatch& probed, Cursor& cursor, Pairs& pairs) const;
  Status apply_residual(const BatchPtr& batch, Pairs& pairs) const;
  Status for_each_part(std::span<const PairColumn> columns, const Pairs& pairs,
                       FunctionRef<Status(const Pairs&)> use) const;
  Status give(const BatchPtr& batch, const Pairs& pairs, BatchSink sink) const;
  Result<BatchPtr> gather(const SchemaPtr& schema, std::span<const PairColumn> columns, const BatchPtr& batch,
                          const Pairs& pairs) const;
  Status emit_by_partner(const ProbedBatch& probed, uint32_t begin, uint32_t end, BatchSink sink) const;
  // Calls `take` with pairs that meet the residual condition, until each row has as many as are needed.
  Status find_first_partners(const ProbedBatch& probed, uint32_t begin, uint32_t end,
                             FunctionRef<Status(const Pairs&)> take) const;

  const OrientedJoin join_;
  const std::unique_ptr<BuildSide> build_side_;
  const QueryContext& context_;
  std::vector<std::atomic<bool>> matched_;  // by build row, where these are kept
};

}  // namespace corvane
