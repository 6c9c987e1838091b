#include "base/parallel.h"
#include "query/executor/bind/decorrelation.h"
#include "query/executor/bind/subquery_plans.h"
#include "query/executor/plan/relation.h"

namespace corvane {
namespace {

constexpr size_t kRowsOfSmallPart = crossover(1 << 13);

bool is_out_of_memory(const Result<ArrayPtr>& answers) {
  return !answers && answers.error().kind == ErrorKind::OutOfMemory;
}

}  // namespace

ScanOutcome<ArrayPtr> SubqueryTogether::answer(const arrow::ArrayVector& outer, const ArrayPtr& operand) const {
  if (!can_run_.load(std::memory_order_relaxed)) return std::nullopt;
  Result<ArrayPtr> answers = run_within_budget(outer, operand);
  if (answers) return std::move(*answers);
  TRY(subquery_.context.check_cancelled());
  // One run for each of so many rows would take far too long.
  if (is_out_of_memory(answers) && static_cast<size_t>(outer[0]->length()) > kRowsOfSmallPart) {
    return Failure(answers.error());
  }
  can_run_ = false;
  return std::nullopt;
}

// Half of the rows at a time, where the budget is too small for all.
Result<ArrayPtr> SubqueryTogether::run_within_budget(const arrow::ArrayVector& outer, const ArrayPtr& operand) const {
  Result<ArrayPtr> answers = run(outer, operand);
  const int64_t rows = outer[0]->length(), middle = rows / 2;
  if (!is_out_of_memory(answers) || static_cast<size_t>(middle) < kRowsOfSmallPart) return answers;
  const auto run_part = [&](int64_t first, int64_t count) {
    arrow::ArrayVector part;
    for (const ArrayPtr& column : outer) part.push_back(column->Slice(first, count));
    return run_within_budget(part, operand ? operand->Slice(first, count) : nullptr);
  };
  const ArrayPtr first_half = TRY(run_part(0, middle));
  const ArrayPtr second_half = TRY(run_part(middle, rows - middle));
  return concatenate(subquery_.type(), {first_half, second_half});
}

Result<ArrayPtr> SubqueryTogether::run(const arrow::ArrayVector& outer, const ArrayPtr& operand) const {
  const SelectStatement& select = subquery_.select;
  const References& references = subquery_.references;
  const KeyBatch distinct = TRY(subquery_.distinct_rows(outer));
  const size_t count = distinct.first_rows.size();
  if (count <= kFewOuterRows) return for_each_.answer(outer, operand);
  const bool needs_rows = subquery_.use != SubqueryUse::Exists || has_groups(select);
  OuterSource sets(references, TRY(numbered_rows(outer, distinct.first_rows)), !needs_rows);
  const SelectStatement asked = needs_rows ? select : for_existence(select);  // outlives the source
  SourcePtr source = TRY(subquery_.open(asked, &sets));
  const int number_column = source->schema()->num_fields() - 1;
  if (!needs_rows) return mark_numbers(*source, number_column, distinct);

  const NodePtr number = std::make_shared<ColumnNode>(number_column, arrow::int64());
  const SubqueryAnswers answers = TRY(SubqueryAnswers::collect(subquery_, std::move(source), {number}, nullptr));
  Vector<int64_t> numbers(distinct.numbers.begin(), distinct.numbers.end());
  return answers.look_up({make_array(arrow::int64(), std::move(numbers))}, operand);
}

// The values of `rows`, and behind them their numbers.
Result<RowsPtr> SubqueryTogether::numbered_rows(const arrow::ArrayVector& outer, RowSpan rows) const {
  arrow::ArrayVector columns;
  arrow::FieldVector fields;
  for (const ArrayPtr& column : outer) columns.push_back(TRY(take(column, rows)));
  Vector<int64_t> numbers(rows.size());
  std::iota(numbers.begin(), numbers.end(), 0);
  columns.push_back(make_array(arrow::int64(), std::move(numbers)));
  for (const ArrayPtr& column : columns) fields.push_back(arrow::field("", column->type()));
  SchemaPtr schema = arrow::schema(std::move(fields));
  const BatchPtr all = make_batch(schema, std::ssize(rows), std::move(columns));
  MemoryReservation reservation(subquery_.context.budget);
  TRY(reservation.grow(byte_size(*all)));
  Batches batches;
  for (int64_t first = 0; first < all->num_rows(); first += kBatchRows) {
    batches.push_back(all->Slice(first, kBatchRows));
  }
  return collected_rows(std::move(schema), std::move(batches), std::move(reservation));
}

// Which rows have a number that occurs in the subquery's result.
Result<ArrayPtr> SubqueryTogether::mark_numbers(BatchSource& source, int number_column,
                                                const KeyBatch& distinct) const {
  std::vector<std::atomic<bool>> found(distinct.first_rows.size());
  const auto mark = [&](const BatchPtr& batch) {
    for (const int64_t number : values_of<int64_t>(*batch->column(number_column))) {
      if (!found[number].load(std::memory_order_relaxed)) found[number].store(true, std::memory_order_relaxed);
    }
    return subquery_.context.check_cancelled();
  };
  while (const size_t morsels = TRY(source.next_run())) {
    TRY(parallel_for(morsels, [&](size_t morsel) { return source.read(morsel, mark); }));
  }
  return boolean_array(Bitmap::from(distinct.numbers.size(), [&](size_t row) {
    return found[distinct.numbers[row]].load(std::memory_order_relaxed);
  }));
}

}  // namespace corvane
