#include "base/parallel.h"
#include "query/executor/bind/decorrelation.h"
#include "query/executor/bind/subquery_plans.h"
#include "query/executor/plan/relation.h"

namespace corvane {
namespace {

constexpr int64_t kManyOuterRows = crossover(1 << 13);

bool is_out_of_memory(const Result<ArrayPtr>& answers) {
  return !answers && answers.error().kind == ErrorKind::OutOfMemory;
}

// IN as EXISTS, where that can be. Its last outer column is the operand, so an outer row finds its rows by an equality,
// and needs only one of them.
std::optional<Subquery> as_exists(const Subquery& subquery, const ArrayPtr& operand) {
  static const std::string name = "__corv_outer.operand";
  // A row that fails counts, whatever its value.
  if (!operand || subquery.can_fail) return std::nullopt;
  std::optional<SelectStatement> select = with_member(subquery.select, name);
  if (!select) return std::nullopt;
  Subquery exists{SubqueryUse::Exists, *std::move(select), subquery.open, subquery.context, subquery.references};
  const int position = static_cast<int>(exists.references.names.size());
  exists.references.names.push_back(name);
  exists.references.columns.push_back(std::make_shared<ColumnNode>(position, operand->type()));
  return exists;
}

// The values of `rows`, and behind them their numbers.
Result<RowsPtr> numbered_rows(const arrow::ArrayVector& outer, RowSpan rows, QueryContext& context) {
  arrow::ArrayVector columns;
  arrow::FieldVector fields;
  for (const ArrayPtr& column : outer) columns.push_back(TRY(take(column, rows)));
  Vector<int64_t> numbers(rows.size());
  std::iota(numbers.begin(), numbers.end(), 0);
  columns.push_back(make_array(arrow::int64(), std::move(numbers)));
  for (const ArrayPtr& column : columns) fields.push_back(arrow::field("", column->type()));
  SchemaPtr schema = arrow::schema(std::move(fields));
  const BatchPtr all = make_batch(schema, std::ssize(rows), std::move(columns));
  MemoryReservation reservation(context.budget);
  TRY(reservation.grow(byte_size(*all)));
  Batches batches;
  for (int64_t first = 0; first < all->num_rows(); first += kBatchRows) {
    batches.push_back(all->Slice(first, kBatchRows));
  }
  const int last_column = all->num_columns() - 1;
  return std::make_shared<CollectedRows>(std::move(schema), std::move(batches), std::move(reservation), last_column);
}

// Which rows have a number that occurs in the subquery's result.
Result<ArrayPtr> mark_numbers(BatchSource& source, int number_column, const KeyBatch& distinct,
                              const QueryContext& context) {
  std::vector<std::atomic<bool>> found(distinct.first_rows.size());
  const auto mark = [&](const BatchPtr& batch) {
    for (const int64_t number : values_of<int64_t>(*batch->column(number_column))) {
      if (!found[number].load(std::memory_order_relaxed)) found[number].store(true, std::memory_order_relaxed);
    }
    return context.check_cancelled();
  };
  while (const size_t morsels = TRY(source.next_run())) {
    TRY(parallel_for(morsels, [&](size_t morsel) { return source.read(morsel, mark); }));
  }
  return boolean_array(Bitmap::from(distinct.numbers.size(), [&](size_t row) {
    return found[distinct.numbers[row]].load(std::memory_order_relaxed);
  }));
}

// `distinct` are the sets of values in `outer`. Null where the subquery has more rows than `most_rows`.
Result<ArrayPtr> run_for_all(const Subquery& subquery, const arrow::ArrayVector& outer, const KeyBatch& distinct,
                             const ArrayPtr& operand, std::optional<double> most_rows = {}) {
  const SelectStatement& select = subquery.select;
  const bool needs_rows = subquery.use != SubqueryUse::Exists || has_groups(select);
  OuterSource sets(subquery.references, TRY(numbered_rows(outer, distinct.first_rows, subquery.context)), !needs_rows);
  const SelectStatement asked = needs_rows ? select : for_existence(select);  // outlives the source
  SourcePtr source = TRY(subquery.open(asked, &sets));
  const int number_column = source->schema()->num_fields() - 1;
  if (!needs_rows) return mark_numbers(*source, number_column, distinct, subquery.context);
  if (most_rows) {
    const RowsPtr few = TRY(collect_few(std::move(source), *most_rows, subquery.context));
    if (!few) return nullptr;
    source = source_of(few);
  }

  const NodePtr number = std::make_shared<ColumnNode>(number_column, arrow::int64());
  const SubqueryAnswers answers = TRY(SubqueryAnswers::collect(subquery, std::move(source), {number}, nullptr));
  Vector<int64_t> numbers(distinct.numbers.begin(), distinct.numbers.end());
  return answers.look_up({make_array(arrow::int64(), std::move(numbers))}, operand);
}

}  // namespace

ScanOutcome<ArrayPtr> SubqueryTogether::answer(const arrow::ArrayVector& outer, const ArrayPtr& operand) const {
  if (!can_run_.load(std::memory_order_relaxed)) return std::nullopt;
  Result<ArrayPtr> answers = run_within_budget(outer, operand);
  if (answers) return std::move(*answers);
  TRY(subquery_.context.check_cancelled());
  // One run for each of so many rows would take far too long.
  if (is_out_of_memory(answers) && outer[0]->length() > kManyOuterRows) return Failure(answers.error());
  can_run_ = false;
  return std::nullopt;
}

// Fewer rows at a time, where the budget is too small for all.
Result<ArrayPtr> SubqueryTogether::run_within_budget(const arrow::ArrayVector& outer, const ArrayPtr& operand) const {
  constexpr int64_t kFewer = 4, kLeastRows = 16;
  const int64_t rows = outer[0]->length();
  arrow::ArrayVector answers;
  for (int64_t first = 0; first < rows;) {
    const int64_t count = std::min(rows - first, most_rows_.load(std::memory_order_relaxed));
    arrow::ArrayVector part;
    for (const ArrayPtr& column : outer) part.push_back(column->Slice(first, count));
    Result<ArrayPtr> answered = run(part, operand ? operand->Slice(first, count) : nullptr);
    if (is_out_of_memory(answered) && count / kFewer >= kLeastRows) {
      most_rows_ = count / kFewer;
      continue;
    }
    answers.push_back(TRY(std::move(answered)));
    first += count;
  }
  return concatenate(subquery_.type(), answers);
}

Result<ArrayPtr> SubqueryTogether::run(const arrow::ArrayVector& outer, const ArrayPtr& operand) const {
  const KeyBatch distinct = TRY(subquery_.distinct_rows(outer));
  if (distinct.first_rows.size() <= kFewOuterRows) return for_each_.answer(outer, operand);
  const std::optional<Subquery> exists = as_exists(subquery_, operand);
  if (!exists) return run_for_all(subquery_, outer, distinct, operand);
  // Where many outer rows share their values, but for the operand, it may take less time to find all members.
  constexpr size_t kRowsOfEach = 16;
  const auto rows = static_cast<size_t>(operand->length());
  if (distinct.first_rows.size() <= rows / kRowsOfEach) {
    const ArrayPtr answers = TRY(run_for_all(subquery_, outer, distinct, operand, static_cast<double>(rows)));
    if (answers) return answers;
  }
  arrow::ArrayVector with_operand = outer;
  with_operand.push_back(operand);
  return run_for_all(*exists, with_operand, TRY(exists->distinct_rows(with_operand)), nullptr);
}

}  // namespace corvane
