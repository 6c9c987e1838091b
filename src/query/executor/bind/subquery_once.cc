#include "query/executor/bind/subquery_plans.h"

namespace corvane {

Result<Operand> SubqueryOnce::answer(const ArrayPtr& operand) const {
  const Result<Outcome>& once = outcome();
  if (!once) return Failure(once.error());
  if (!operand) return Operand{once->row, true};
  return Operand{TRY(once->members->look_up({}, operand))};
}

const Result<SubqueryOnce::Outcome>& SubqueryOnce::outcome() const {
  return outcome_.get([this]() -> Result<Outcome> {
    if (subquery_.use != SubqueryUse::In) {
      return Outcome{TRY(subquery_.as_one_row(TRY(subquery_.run(subquery_.select, arrow::ArrayVector()))))};
    }
    OuterValues none(subquery_.references, {});
    SourcePtr rows = TRY(subquery_.open(subquery_.select, &none));
    SubqueryAnswers members = TRY(SubqueryAnswers::collect(subquery_, std::move(rows), {}, nullptr));
    return Outcome{nullptr, std::move(members)};
  });
}

}  // namespace corvane
