#include "query/executor/functions/periods.h"

#include "base/calendar.h"

namespace corvane {
namespace {

// The least and the greatest value that is not NULL.
template <class T>
std::optional<std::pair<T, T>> extremes(const Operand& numbers, size_t rows) {
  const Cells<T> cells(numbers);
  T least = std::numeric_limits<T>::max(), greatest = std::numeric_limits<T>::min();
  for (size_t row = 0; row < rows; ++row) {
    if (cells.is_null(row)) continue;
    least = std::min(least, cells[row]);
    greatest = std::max(greatest, cells[row]);
  }
  if (least > greatest) return std::nullopt;
  return std::pair(least, greatest);
}

// A period is so many of the units in which the moments are held as `T`.
template <class T, int64_t kUnits>
Result<ArrayPtr> run(const Kernel& kernel, const Arguments& arguments) {
  const Operand& moments = arguments[0];
  const bool is_suitable =
      !moments.is_constant && std::ranges::all_of(arguments.operands.subspan(1), &Operand::is_constant);
  const auto range = is_suitable ? extremes<T>(moments, arguments.rows) : std::nullopt;
  if (!range) return kernel(arguments);
  const int64_t first = floor_divided<kUnits>(range->first);
  const uint64_t periods = floor_divided<kUnits>(range->second) - first + 1;
  if (2 * periods > arguments.rows) return kernel(arguments);

  // The first period may begin before the least timestamp that there is.
  Vector<T> starts(periods, range->first);
  for (size_t period = 1; period < periods; ++period) starts[period] = (first + static_cast<int64_t>(period)) * kUnits;
  NullMarks nulls(periods + 1);
  nulls.mark(periods);
  starts.push_back(0);
  std::vector<Operand> operands(arguments.operands.begin(), arguments.operands.end());
  operands[0].array = make_array(moments.array->type(), std::move(starts), std::move(nulls).into_validity());
  const ArrayPtr texts = TRY(kernel({operands, periods + 1, arguments.text_reservation}));

  Selection keys(arguments.rows);
  const std::span<const T> values = values_of<T>(*moments.array);
  for (size_t row = 0; row < keys.size(); ++row) {
    // That of a NULL row is arbitrary, but must lie inside.
    keys[row] = std::min<uint64_t>(floor_divided<kUnits>(values[row]) - first, periods - 1);
  }
  const ArrayPtr rows = make_array(arrow::uint32(), std::move(keys), arguments.common_validity());
  return answers_by_entry(texts, {dictionary_encoded_text(*rows, *texts->Slice(0, periods))});
}

}  // namespace

Kernel once_per_period(Kernel kernel, Period period) {
  constexpr int64_t kMinute = 60 * kMicrosPerSecond;
  static constexpr decltype(&run<int64_t, 1>) kRuns[] = {run<int64_t, kMicrosPerSecond>, run<int64_t, kMinute>,
                                                         run<int64_t, 60 * kMinute>, run<int64_t, kMicrosPerDay>};
  return [kernel = std::move(kernel), period](const Arguments& arguments) {
    const bool has_dates = arguments[0].type_id() == arrow::Type::DATE32;
    return (has_dates ? run<int32_t, 1> : kRuns[static_cast<size_t>(period)])(kernel, arguments);
  };
}

}  // namespace corvane
