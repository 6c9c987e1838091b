#include "data/stream/wave_reader.h"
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
    if (subquery_.use != SubqueryUse::In) {
      return Outcome{TRY(subquery_.as_one_row(TRY(subquery_.run(subquery_.select, arrow::ArrayVector()))))};
    }
    AnswerTable table = TRY(members());
    return Outcome{nullptr, std::move(table)};
  });
}

// Of texts only the distinct ones are kept, since all together may be far too long.
Result<AnswerTable> SubqueryOnce::members() const {
  QueryContext& context = subquery_.context;
  OuterValues none(subquery_.references, {});
  const SourcePtr source = TRY(subquery_.open(subquery_.select, &none));
  const TypePtr& type = subquery_.value->type();
  WaveReader reader(*source, context);
  MemoryReservation reservation(context.budget);
  AnswerTable members({type}, context);
  std::vector<arrow::ArrayVector> values;
  while (const std::optional<Batches> wave = TRY(reader.next_wave())) {
    for (const BatchPtr& batch : *wave) {
      values.push_back({TRY(subquery_.values_in(batch))});
      if (!is_text(*type)) TRY(reservation.grow(byte_size(*values.back()[0]->data())));
    }
    if (is_text(*type)) TRY(members.add(std::exchange(values, {})));
  }
  TRY(members.fill(values));
  return members;
}

}  // namespace corvane
