// Joins of every kind. The build side stays in memory, listed by its keys; the rows of the probe side look up their
// partners in it.
#pragma once

#include "query/executor/operators/order.h"

namespace corvane {

// A value of one side of a join, and what it meets in every row that can have a partner.
struct PartnerTest {
  Expression value;  // over the batches of its side
  ColumnPredicate test;
};
using PartnerTests = std::vector<PartnerTest>;

// A *pair* has the columns of the probe side, then those of the build side.
struct Join {
  // LEFT, SEMI and ANTI are about the rows of the probe side, RIGHT about those of the build side.
  JoinType type = JoinType::Inner;
  // Equal where a pair matches, as `as_keys` gives them, each over the batches of its own side. Without keys every pair
  // is a candidate.
  std::vector<Expression> probe_keys, build_keys;
  std::optional<Expression> residual;  // the other conditions, a predicate over a pair
  std::vector<int> output;  // the columns of a pair that are wanted; for SEMI and ANTI, of the probe side only
  SchemaPtr output_schema;
  int probe_width = 0;          // how many columns the probe side has
  bool filter_probe = false;    // whether its rows are worth testing for a partner before the join
  bool any_order = false;       // of the partners of one row
  bool may_fail_early = false;  // whether sides of a comparison may be computed for rows without a pair, as keys are
  // Of the partners of a row, no more than `most_partners` are needed: the first by `partner_order`, which is over the
  // build side. INNER and SEMI joins may leave out others.
  std::vector<SortKey> partner_order;
  RowBound most_partners;
  bool keeps_order = false;  // of the pairs, although partners are wanted by another one
  // The join is not made, and null, where more rows of the build side than these have one key, or where it has more
  // rows than these, or no room for them: then another plan is better than the estimates had it.
  RowBound most_copies, most_build_rows;
};

// Reads `build`, then opens the probe side. Rows come in the order of the probe side, the partners of one row in that
// of the build side, and a row without a partner at its place; RIGHT and FULL joins add the build rows without one at
// the end.
using OpenProbe = FunctionRef<Result<SourcePtr>(const PartnerTests&)>;
Result<SourcePtr> join(SourcePtr build, OpenProbe open_probe, Join description, QueryContext& context);

// The tests of the build side, where `probe` are all rows of the other one. `reservation` is charged for them.
Result<PartnerTests> tests_of_build_side(const Join& description, const SchemaPtr& schema, const Batches& probe,
                                         MemoryReservation& reservation, QueryContext& context);

}  // namespace corvane
