#include "query/executor/bind/subquery_run.h"

#include <arrow/array/concatenate.h>

#include "query/executor/expressions/comparison.h"

namespace corvane {

Result<ArrayPtr> Subquery::run(const SelectStatement& asked, OuterValues& outer) const {
  TRY(context.check_cancelled());
  const SourcePtr source = TRY(open(asked, &outer));
  const RowBound bound = use == SubqueryUse::Exists ? 1 : use == SubqueryUse::Scalar ? 2 : RowBound();
  MemoryReservation reservation(context.budget);
  const Batches batches = TRY(collect(*source, context, bound, &reservation));
  if (use == SubqueryUse::Exists) return std::make_shared<arrow::NullArray>(count_rows(batches));
  if (use == SubqueryUse::Scalar && count_rows(batches) > 1) return more_than_one_row();
  // A copy, so that one kept row does not keep the whole batch that it came from.
  arrow::ArrayVector pieces = {TRY(arrow::MakeArrayOfNull(value->type(), 0))};
  for (const BatchPtr& batch : batches) pieces.push_back(TRY(plain(TRY(values_in(batch)))));
  return to_result(arrow::Concatenate(pieces));
}

Result<ArrayPtr> Subquery::run(const SelectStatement& asked, arrow::ArrayVector row) const {
  OuterValues outer(references, std::move(row));
  return run(asked, outer);
}

Result<ArrayPtr> Subquery::as_one_row(const ArrayPtr& answer) const {
  if (use == SubqueryUse::Exists) return boolean_array(Bitmap(1, answer->length() > 0));
  return answer->length() > 0 ? answer : single_row(answer->type(), {});
}

Result<ArrayPtr> Subquery::values_in(const BatchPtr& batch) const {
  return TRY(value->evaluate({*batch})).spread(batch->num_rows());
}

Result<arrow::ArrayVector> Subquery::row_of_nulls() const {
  arrow::ArrayVector row;
  for (const NodePtr& column : references.columns) row.push_back(TRY(single_row(column->type(), {})));
  return row;
}

Result<SubqueryAnswers> SubqueryAnswers::collect(const Subquery& subquery, BatchSource& source, Nodes inner_keys,
                                                 const ArrayPtr& otherwise) {
  const NodePtr& value = subquery.value;
  const bool has_row_for_any_key = otherwise && otherwise->length() > 0;
  const bool value_is_key = subquery.use == SubqueryUse::In && !has_row_for_any_key;
  if (value_is_key) inner_keys.push_back(value);
  MemoryReservation reservation(subquery.context.budget);
  const Batches batches = TRY(corvane::collect(source, subquery.context, {}, &reservation));
  std::vector<arrow::ArrayVector> keys;
  arrow::ArrayVector values;
  for (const BatchPtr& batch : batches) {
    keys.push_back(TRY(arrays_of(inner_keys, {*batch})));
    if (value && !value_is_key) values.push_back(TRY(subquery.values_in(batch)));
  }

  AnswerTable table(types_of(inner_keys), subquery.context);
  if (!value || value_is_key) {
    TRY(table.fill(keys));
  } else {
    TRY(table.fill(keys, values, has_row_for_any_key ? otherwise : TRY(single_row(value->type(), {}))));
  }
  return SubqueryAnswers(subquery.use, has_row_for_any_key, std::move(table));
}

Result<ArrayPtr> SubqueryAnswers::look_up(arrow::ArrayVector keys, const ArrayPtr& operand) const {
  const size_t rows = keys[0]->length();
  if (use_ == SubqueryUse::Scalar) return table_.values_of(keys);
  if (!has_row_for_any_key_) {
    if (operand) keys.push_back(operand);
    return boolean_array(TRY(table_.contains(keys)));
  }
  if (!operand) return boolean_array(Bitmap(rows, true));
  const Operand members = {TRY(table_.values_of(keys))};
  const Operand equal = TRY(compare_operands({operand}, Comparison::Eq, members));
  return boolean_array(equal.rows_that_are(true, rows));
}

std::vector<TypePtr> types_of(const Nodes& nodes) {
  std::vector<TypePtr> types;
  for (const NodePtr& node : nodes) types.push_back(node->type());
  return types;
}

Result<arrow::ArrayVector> arrays_of(const Nodes& nodes, const Rows& rows) {
  arrow::ArrayVector arrays;
  for (const NodePtr& node : nodes) arrays.push_back(TRY(TRY(node->evaluate(rows)).spread(rows.size())));
  return arrays;
}

}  // namespace corvane
