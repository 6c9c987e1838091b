#include "storage/on_demand/format/column_totals.h"

namespace corvane {
namespace {

template <class T>
void add_values(auto& totals, const arrow::Array& values) {
  const std::span<const T> numbers = values_of<T>(values);
  for_each_valid_run(values, [&](int64_t first, int64_t count) { totals.add_all(numbers.subspan(first, count)); });
}

}  // namespace

void ColumnTotals::add(const arrow::Array& values) {
  const int64_t count = values.length() - values.null_count();
  switch (values.type_id()) {
    case arrow::Type::BOOL: {
      const int64_t trues = static_cast<const arrow::BooleanArray&>(values).true_count();
      if (count > 0) whole.merge({count, IntegerSum{trues}, {trues == count}, {trues > 0}});
      return;
    }
    case arrow::Type::DATE32:
      return add_values<int32_t>(whole, values);
    case arrow::Type::INT64:
    case arrow::Type::TIMESTAMP:
      return add_values<int64_t>(whole, values);
    case arrow::Type::DOUBLE:
      return add_values<double>(floats, values);
    default:
      whole.count += count;
  }
}

void ColumnTotals::merge(const ColumnTotals& later) {
  whole.merge(later.whole);
  floats.merge(later.floats);
}

}  // namespace corvane
