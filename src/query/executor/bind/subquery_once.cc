#include "query/executor/bind/subquery_plans.h"

namespace corvane {

Result<Operand> SubqueryOnce::answer(const ArrayPtr& operand) const {
  const Result<Outcome>& once = outcome();
  if (!once) return Failure(once.error());
  if (!operand) return Operand{once->row, true};
  return Operand{boolean_array(TRY(once->members->contains({operand})))};
}

const Result<SubqueryOnce::Outcome>& SubqueryOnce::outcome() const {
  return outcome_.get([this]() -> Result<Outcome> {
    const ArrayPtr answer = TRY(subquery_.run(subquery_.select, arrow::ArrayVector()));
    if (subquery_.use != SubqueryUse::In) return Outcome{TRY(subquery_.as_one_row(answer))};
    std::vector<arrow::ArrayVector> batches;
    for (int64_t first = 0; first < answer->length(); first += kBatchRows)
      batches.push_back({answer->Slice(first, kBatchRows)});
    AnswerTable members({answer->type()}, subquery_.context);
    TRY(members.fill(batches));
    return Outcome{nullptr, std::move(members)};
  });
}

}  // namespace corvane
