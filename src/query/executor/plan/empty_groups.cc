#include "query/executor/plan/empty_groups.h"

#include "query/executor/aggregation/aggregation.h"
#include "query/executor/expressions/choice.h"
#include "query/executor/plan/join_relation.h"
#include "query/executor/plan/rearranged.h"

namespace corvane {

Result<RelationPtr> with_empty_groups(RelationPtr groups, RelationPtr outer, std::vector<AggregateCall> calls,
                                      QueryContext& context) {
  const int outer_width = outer->width(), group_width = groups->width(), joined_width = outer_width + group_width;
  const int first_call = joined_width - static_cast<int>(calls.size());
  Aggregation no_rows;
  no_rows.calls = std::move(calls);
  const SourcePtr source = aggregate(source_of(arrow::schema({}), {}), std::move(no_rows), context);
  const Batches results = TRY(collect(*source, context));

  const Expression number = Expression::column(outer_width - 1, arrow::int64());
  const Expression number_of_group = Expression::column(2 * outer_width - 1, arrow::int64());
  Expressions same_number;
  same_number.push_back(TRY(Expression::equality(number, number_of_group)));
  const RelationPtr all = joined(std::move(outer), std::move(groups), JoinType::Left, std::move(same_number), context);

  Columns columns(group_width);
  std::iota(columns.begin(), columns.begin() + outer_width, 0);
  std::iota(columns.begin() + outer_width, columns.end(), 2 * outer_width);
  Expressions counts;
  for (int call = first_call; call < joined_width; ++call) {
    const ArrayPtr& result = results[0]->column(call - first_call);
    if (result->IsNull(0)) continue;
    std::vector<Branch> branches(2);
    branches[0].value = Expression::column(call, all->type(call)).root();
    branches[1].value = TRY(constant_from(result));
    columns[call - outer_width] = joined_width + static_cast<int>(counts.size());
    counts.emplace_back(TRY(choice("COALESCE", std::move(branches))));
  }
  return rearranged(extended(all, std::move(counts)), std::move(columns));
}

}  // namespace corvane
