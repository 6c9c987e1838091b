#include "query/executor/aggregation/table_totals.h"

#include "query/executor/aggregation/accumulator_parts.h"
#include "query/executor/aggregation/folds.h"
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
  if (std::ranges::count(std::array{Count, Sum, Avg, Min, Max}, call.kind) == 0) return false;
  const bool is_extreme = call.kind == Min || call.kind == Max;
  return call.arguments[0].as_column() && (!is_extreme || arrow::is_primitive(call.type->id()));
}

template <class T>
Result<ArrayPtr> single_value(Result<std::optional<T>> value) {
  const std::optional<T> found = TRY(std::move(value));
  return make_array(arrow::CTypeTraits<T>::type_singleton(), Vector<T>{found.value_or(T())},
                    found ? nullptr : Bitmap(1, false).into_buffer());
}

Summary<IntegerSum> integer_sum(const ColumnTotals& totals, int64_t shift = 0) {
  const __int128 sum = totals.whole_sum() + static_cast<__int128>(shift) * static_cast<__int128>(totals.count());
  return {static_cast<int64_t>(totals.count()), IntegerSum::of(sum)};
}

// As the addition reports it for the first row that it meets; which of the two that is hardly matters.
Status check_shift(const ColumnTotals& totals, int64_t shift) {
  int64_t sum;
  for (const int64_t value : {totals.whole_least(), totals.whole_greatest()}) {
    if (totals.count() > 0 && __builtin_add_overflow(value, shift, &sum)) {
      return invalid_data("Arithmetic overflow: ", value, " + ", shift);
    }
  }
  return {};
}

Summary<FloatSum> float_sum(const ColumnTotals& totals) {
  return {static_cast<int64_t>(totals.count()), FloatSum{totals.float_sum()}};
}

Result<ArrayPtr> result_of(const AggregateCall& call, const ColumnTotals& totals, uint64_t rows) {
  if (const std::optional<NullTest> counted = counted_test(call)) {
    const uint64_t found = counted->wants_null ? rows - totals.count() : totals.count();
    return single_value<int64_t>(rows > 0 ? std::optional<int64_t>(found) : std::nullopt);
  }
  const bool is_float = call.arguments[0].type()->id() == arrow::Type::DOUBLE;
  const bool has_values = totals.count() > 0;
  const auto extreme = [&](auto whole, double of_floats) {
    return is_float ? single_value<double>(has_values ? std::optional(of_floats) : std::nullopt)
                    : single_value<int64_t>(has_values ? std::optional(whole) : std::nullopt);
  };
  switch (call.kind) {
    case Count:
      return single_value<int64_t>(static_cast<int64_t>(totals.count()));
    case Sum:
      if (is_float) return single_value<double>(sum_of(float_sum(totals)));
      if (const std::optional<ShiftedColumn> summed = summed_column(call)) {
        TRY(check_shift(totals, summed->shift));
        return single_value<int64_t>(sum_of(integer_sum(totals, summed->shift)));
      }
      return single_value<int64_t>(sum_of(integer_sum(totals)));
    case Avg:
      return single_value<double>(is_float ? average_of(float_sum(totals)) : average_of(integer_sum(totals)));
    case Min:
      return extreme(totals.whole_least(), totals.float_least());
    default:
      return extreme(totals.whole_greatest(), totals.float_greatest());
  }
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
