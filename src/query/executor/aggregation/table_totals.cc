#include "query/executor/aggregation/table_totals.h"

#include "data/folds.h"
#include "query/executor/aggregation/accumulator_parts.h"
#include "query/executor/expressions/arithmetic.h"
#include "query/executor/expressions/comparison.h"
#include "query/executor/operators/materialized_rows.h"
#include "storage/engine/database.h"
#include "storage/engine/table_totals.h"
#include "storage/on_demand/mmap_scan/whole_table.h"

namespace corvane {
namespace {

using enum AggregateKind;

// `SUM(x + 5)` is `SUM(x) + 5 * COUNT(x)`.
std::optional<ShiftedColumn> summed_column(const AggregateCall& call) {
  return call.kind == Sum ? as_shifted_column(*call.arguments[0].root()) : std::nullopt;
}

// `SUM(CASE WHEN x IS NULL THEN 1 ELSE 0 END)` is `COUNT(*) - COUNT(x)`.
std::optional<NullTest> counted_test(const AggregateCall& call) {
  return call.kind == Sum ? as_null_test(*call.arguments[0].root()) : std::nullopt;
}

int column_of(const AggregateCall& call) {
  if (const std::optional<ShiftedColumn> summed = summed_column(call)) return summed->column;
  if (const std::optional<NullTest> counted = counted_test(call)) return counted->column;
  return *call.arguments[0].as_column();
}

bool is_known(const AggregateCall& call) {
  if (call.kind == Count && call.arguments.empty()) return true;
  if (summed_column(call) || counted_test(call)) return true;
  return call.arguments[0].as_column() && has_small_state({&call});
}

template <class T>
Result<ArrayPtr> single_value(Result<std::optional<T>> value) {
  const std::optional<T> found = TRY(std::move(value));
  return make_array(arrow::CTypeTraits<T>::type_singleton(), Vector<T>{found.value_or(T())},
                    found ? nullptr : Bitmap(1, false).into_buffer());
}

// As the addition reports it for the first row that it meets; which of the two that is hardly matters.
Status check_shift(const NumberTotals<int64_t>& totals, int64_t shift) {
  int64_t sum;
  for (const int64_t value : {best_of<false>(totals), best_of<true>(totals)}) {
    if (totals.count > 0 && __builtin_add_overflow(value, shift, &sum)) {
      return invalid_data("Arithmetic overflow: ", value, " + ", shift);
    }
  }
  return {};
}

template <class Number>
Result<ArrayPtr> result_of(AggregateKind kind, const NumberTotals<Number>& totals) {
  const auto extreme = [&](Number best) {
    return single_value<Number>(totals.count > 0 ? std::optional(best) : std::nullopt);
  };
  switch (kind) {
    case Count:
      return single_value<int64_t>(totals.count);
    case Sum:
      return single_value<Number>(sum_of(totals));
    case Avg:
      return single_value<double>(average_of(totals));
    case Min:
      return extreme(best_of<false>(totals));
    case Max:
      return extreme(best_of<true>(totals));
    case CountDistinct:
    case Percentile:
    case CollectList:
    case CollectSet:
    case GroupConcat:
    case First:
      break;  // not known by the totals
  }
  std::unreachable();
}

Result<ArrayPtr> result_of(const AggregateCall& call, const ColumnTotals& totals, uint64_t rows) {
  if (const std::optional<NullTest> counted = counted_test(call)) {
    const uint64_t found = counted->wants_null ? rows - totals.count() : totals.count();
    return single_value<int64_t>(rows > 0 ? std::optional<int64_t>(found) : std::nullopt);
  }
  if (call.arguments[0].type()->id() == arrow::Type::DOUBLE) return result_of(call.kind, totals.floats);
  if (const std::optional<ShiftedColumn> summed = summed_column(call)) {
    TRY(check_shift(totals.whole, summed->shift));
    NumberTotals<int64_t> shifted = totals.whole;
    shifted.IntegerSum::merge(IntegerSum::of(static_cast<__int128>(summed->shift) * totals.count()));
    return result_of(call.kind, shifted);
  }
  return result_of(call.kind, totals.whole);
}

}  // namespace

SourcePtr known_totals(const BatchSource& input, const Aggregation& aggregation, SchemaPtr schema,
                       const QueryContext& context) {
  const std::optional<WholeTable> whole = as_whole_table(input);
  if (!whole || !aggregation.keys.empty() || !aggregation.sets.empty() || aggregation.calls.empty() ||
      !std::ranges::all_of(aggregation.calls, is_known)) {
    return nullptr;
  }
  const auto answer = [=, &context, whole = *whole, calls = aggregation.calls](size_t) -> Result<BatchPtr> {
    std::vector<int> columns;
    for (const AggregateCall& call : calls) {
      if (!call.arguments.empty()) columns.push_back(whole.columns[column_of(call)]);
    }
    std::ranges::sort(columns);
    columns.erase(std::unique(columns.begin(), columns.end()), columns.end());
    const std::vector<ColumnTotals> totals = TRY(
        read_totals(open_table(whole.table->path()), whole.table, columns, [&] { return context.check_cancelled(); }));
    arrow::ArrayVector results;
    for (const AggregateCall& call : calls) {
      if (call.arguments.empty()) {
        results.push_back(TRY(single_value<int64_t>(static_cast<int64_t>(whole.table->row_count()))));
        continue;
      }
      const int column = whole.columns[column_of(call)];
      const size_t position = std::ranges::lower_bound(columns, column) - columns.begin();
      results.push_back(TRY(restored(TRY(result_of(call, totals[position], whole.table->row_count())), call.type)));
    }
    return make_batch(schema, 1, std::move(results));
  };
  return generated(schema, 1, answer);
}

}  // namespace corvane
