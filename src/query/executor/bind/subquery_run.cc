#include "query/executor/bind/subquery_run.h"

#include <arrow/array/concatenate.h>
#include <arrow/util/byte_size.h>

#include "base/parallel.h"
#include "query/executor/expressions/comparison.h"
#include "query/executor/operators/distinct.h"

namespace corvane {
namespace {

// On all cores, since many outer rows come at once.
Result<Selection> find_all(const auto& table, const arrow::ArrayVector& keys) {
  Selection numbers(keys[0]->length());
  TRY(parallel_ranges(numbers.size(), kBatchRows, [&](size_t begin, size_t end) -> Status {
    arrow::ArrayVector part;
    for (const ArrayPtr& column : keys) part.push_back(column->Slice(begin, end - begin));
    std::ranges::copy(TRY(table.find(part)), numbers.begin() + begin);
    return {};
  }));
  return numbers;
}

}  // namespace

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

Result<KeyBatch> Subquery::distinct_rows(arrow::ArrayVector outer) const {
  std::vector<TypePtr> types = types_of(references.columns);
  for (size_t column = 0; column < types.size(); ++column) {
    if (types[column]->id() != arrow::Type::DOUBLE) continue;
    types[column] = arrow::int64();
    outer[column] = TRY(outer[column]->View(arrow::int64()));
  }
  return RowKeys(std::move(types)).insert(outer);
}

Result<arrow::ArrayVector> Subquery::row_of_nulls() const {
  arrow::ArrayVector row;
  for (const NodePtr& column : references.columns) row.push_back(TRY(single_row(column->type(), {})));
  return row;
}

Result<SubqueryAnswers> SubqueryAnswers::collect(const Subquery& subquery, SourcePtr source, Nodes inner_keys,
                                                 const ArrayPtr& otherwise) {
  QueryContext& context = subquery.context;
  const NodePtr& value = subquery.value;
  const bool has_row_for_any_key = otherwise && otherwise->length() > 0;
  const bool has_values = subquery.use == SubqueryUse::Scalar || (value && has_row_for_any_key);
  if (!has_values) {
    if (value) inner_keys.push_back(value);
    source = with_few_repeats(std::move(source), context);
  }
  MemoryReservation reservation(context.budget);
  const Batches batches = TRY(corvane::collect(*source, context, {}, &reservation));
  std::vector<arrow::ArrayVector> keys;
  for (const BatchPtr& batch : batches) keys.push_back(TRY(arrays_of(inner_keys, {*batch})));
  if (!has_values) return SubqueryAnswers(subquery.use, TRY(RowLists::of(types_of(inner_keys), keys, context.budget)));

  Values values{RowKeys(types_of(inner_keys), KeyEquality::Comparison), nullptr, {}, MemoryReservation(context.budget)};
  const std::vector<KeyBatch> numbered = TRY(values.keys.insert_all(keys));
  TRY(values.keys.prepare_to_find());
  arrow::ArrayVector pieces;
  uint32_t seen = 0;
  for (size_t i = 0; i < batches.size(); ++i) {
    pieces.push_back(TRY(take(TRY(subquery.values_in(batches[i])), numbered[i].first_rows)));
    for (const uint32_t number : numbered[i].numbers) {
      if (number == seen) {
        ++seen;
      } else if (number != kNoKey) {
        if (!values.is_repeated) values.is_repeated.emplace(values.keys.size() + 1, false);
        values.is_repeated->set(number);
      }
    }
  }
  pieces.push_back(has_row_for_any_key ? otherwise : TRY(single_row(value->type(), {})));
  values.of_keys = TRY(concatenate(value->type(), pieces));
  TRY(values.reservation.grow(values.keys.byte_size() + arrow::util::TotalBufferSize(*values.of_keys)));
  return SubqueryAnswers(subquery.use, std::move(values));
}

// Fails at a key that has several rows.
Result<ArrayPtr> SubqueryAnswers::Values::look_up(const arrow::ArrayVector& sought) const {
  Selection numbers = TRY(find_all(keys, sought));
  const auto otherwise = static_cast<uint32_t>(keys.size());
  for (uint32_t& number : numbers) number = std::min(number, otherwise);
  if (is_repeated && std::ranges::any_of(numbers, [&](uint32_t number) { return (*is_repeated)[number]; })) {
    return more_than_one_row();
  }
  return take(of_keys, numbers);
}

Result<ArrayPtr> SubqueryAnswers::look_up(arrow::ArrayVector keys, const ArrayPtr& operand) const {
  if (const auto* values = std::get_if<Values>(&table_)) {
    const ArrayPtr found = TRY(values->look_up(keys));
    if (use_ == SubqueryUse::Scalar) return found;
    const Operand equal = TRY(compare_operands({operand}, Comparison::Eq, {found}));
    return boolean_array(equal.rows_that_are(true, operand->length()));
  }
  if (operand) keys.push_back(operand);
  const Selection numbers = TRY(find_all(std::get<RowLists>(table_), keys));
  return boolean_array(Bitmap::from(numbers.size(), [&](size_t row) { return numbers[row] != kNoKey; }));
}

Failure more_than_one_row() { return invalid_data("Scalar subquery returned more than one row"); }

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
