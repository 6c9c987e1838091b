#include "query/executor/functions/periods.h"

#include "base/calendar.h"

namespace corvane {
namespace {

// The least and the greatest value that is not NULL.
std::optional<std::pair<int64_t, int64_t>> extremes(const Operand& numbers, size_t rows) {
  const Cells<int64_t> cells(numbers);
  int64_t least = INT64_MAX, greatest = INT64_MIN;
  for (size_t row = 0; row < rows; ++row) {
    if (cells.is_null(row)) continue;
    least = std::min(least, cells[row]);
    greatest = std::max(greatest, cells[row]);
  }
  if (least > greatest) return std::nullopt;
  return std::pair(least, greatest);
}

template <int64_t kMicros>
Result<ArrayPtr> run(const Kernel& kernel, const Arguments& arguments) {
  const Operand& moments = arguments[0];
  const auto range = moments.is_constant ? std::nullopt : extremes(moments, arguments.rows);
  if (!range) return kernel(arguments);
  const int64_t first = floor_divided<kMicros>(range->first);
  const uint64_t periods = floor_divided<kMicros>(range->second) - first + 1;
  if (2 * periods > arguments.rows) return kernel(arguments);

  // The first period may begin before the least timestamp that there is.
  Vector<int64_t> starts(periods, range->first);
  for (size_t period = 1; period < periods; ++period) starts[period] = (first + static_cast<int64_t>(period)) * kMicros;
  NullMarks nulls(periods + 1);
  nulls.mark(periods);
  starts.push_back(0);
  std::vector<Operand> operands(arguments.operands.begin(), arguments.operands.end());
  operands[0].array = make_array(moments.array->type(), std::move(starts), std::move(nulls).into_validity());
  const ArrayPtr texts = TRY(kernel({operands, periods + 1, arguments.text_reservation}));

  Selection keys(arguments.rows);
  const std::span<const int64_t> values = values_of<int64_t>(*moments.array);
  for (size_t row = 0; row < keys.size(); ++row) {
    // That of a NULL row is arbitrary, but must lie inside.
    keys[row] = std::min<uint64_t>(floor_divided<kMicros>(values[row]) - first, periods - 1);
  }
  const ArrayPtr rows = make_array(arrow::uint32(), std::move(keys), arguments.common_validity());
  return answers_by_entry(texts, {dictionary_encoded_text(*rows, *texts->Slice(0, periods))});
}

}  // namespace

Kernel once_per_period(Kernel kernel, Period period) {
  constexpr int64_t kMinute = 60 * kMicrosPerSecond;
  static constexpr decltype(&run<1>) kRuns[] = {run<kMicrosPerSecond>, run<kMinute>, run<60 * kMinute>,
                                                run<kMicrosPerDay>};
  return std::bind_front(kRuns[static_cast<size_t>(period)], std::move(kernel));
}

}  // namespace corvane
