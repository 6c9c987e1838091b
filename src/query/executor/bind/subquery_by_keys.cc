#include "data/common_type.h"
#include "query/executor/bind/decorrelation.h"
#include "query/executor/bind/subquery_plans.h"
#include "query/executor/expressions/comparison.h"

namespace corvane {
namespace {

bool can_be_keys(const TypePtr& inner, const TypePtr& outer) {
  return inner->id() != arrow::Type::NA && outer->id() != arrow::Type::NA && common_type(inner, outer);
}

}  // namespace

ScanOutcome<ArrayPtr> SubqueryByKeys::answer(const Rows& rows, const ArrayPtr& operand) const {
  const std::optional<Answers>& all = answers_.get([this] { return run().value_or(std::nullopt); });
  if (!all) return std::nullopt;
  return all->by_key.look_up(TRY(arrays_of(all->outer_keys, rows)), operand);
}

ScanOutcome<SubqueryByKeys::Answers> SubqueryByKeys::run() const {
  const SelectStatement& select = subquery_.select;
  const References& references = subquery_.references;
  const std::optional<Decorrelated> rewritten =
      decorrelate(select, references.names, subquery_.use == SubqueryUse::Exists);
  if (!rewritten) return std::nullopt;
  OuterValues outer(references, TRY(subquery_.row_of_nulls()));
  SourcePtr source = TRY(subquery_.open(rewritten->select, &outer));
  if (outer.is_row_used()) return std::nullopt;

  const int first_key = source->schema()->num_fields() - static_cast<int>(rewritten->references.size());
  Nodes inner_keys, outer_keys;
  for (int column = first_key; const size_t reference : rewritten->references) {
    const NodePtr inner = std::make_shared<ColumnNode>(column, source->schema()->field(column)->type());
    if (!can_be_keys(inner->type(), references.columns[reference]->type())) return std::nullopt;
    const NodePair keys = TRY(as_keys(inner, references.columns[reference]));
    inner_keys.push_back(keys.first);
    outer_keys.push_back(keys.second);
    ++column;
  }

  ArrayPtr otherwise;
  if (rewritten->is_one_group) otherwise = TRY(subquery_.run(over_no_rows(select), TRY(subquery_.row_of_nulls())));
  if (otherwise && otherwise->length() > 0 && (select.having || !subquery_.value)) {
    return std::nullopt;  // a key that HAVING drops would look like one without rows, for which EXISTS holds too
  }
  SubqueryAnswers by_key =
      TRY(SubqueryAnswers::collect(subquery_, std::move(source), std::move(inner_keys), otherwise));
  return Answers{std::move(outer_keys), std::move(by_key)};
}

}  // namespace corvane
