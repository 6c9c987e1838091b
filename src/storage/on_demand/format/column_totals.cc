#include "storage/on_demand/format/column_totals.h"

#include <numeric>

namespace corvane {

template <class T>
void ColumnTotals::add_whole_numbers(const arrow::Array& values) {
  const std::span<const T> numbers = values_of<T>(values);
  for_each_valid_run(values, [&](int64_t first, int64_t count) {
    // The halves of a batch's values cannot overflow, so the loop is vectorised.
    int64_t low = 0, high = 0;
    T least = std::numeric_limits<T>::max(), greatest = std::numeric_limits<T>::min();
    for (const T number : numbers.subspan(first, count)) {
      low += static_cast<int64_t>(number) & UINT32_MAX;
      high += static_cast<int64_t>(number) >> 32;
      least = std::min(least, number);
      greatest = std::max(greatest, number);
    }
    whole_sum_ += (static_cast<__int128>(high) << 32) + low;
    whole_least_ = std::min<int64_t>(whole_least_, least);
    whole_greatest_ = std::max<int64_t>(whole_greatest_, greatest);
  });
}

void ColumnTotals::add_floats(const arrow::Array& values) {
  const std::span<const double> numbers = values_of<double>(values);
  const bool is_long = morsel_rows_ > kFewRows;
  if (is_long && addends_.size() - first_addend_ != 1) {
    // Until now it was short.
    const double sum = std::accumulate(addends_.begin() + first_addend_, addends_.end(), 0.0);
    addends_.resize(first_addend_);
    addends_.push_back(sum);
  }
  double sum = is_long ? addends_.back() : 0, least = float_least_, greatest = float_greatest_;
  for_each_valid_run(values, [&](int64_t first, int64_t count) {
    const std::span<const double> run = numbers.subspan(first, count);
    if (!is_long) addends_.insert(addends_.end(), run.begin(), run.end());
    for (const double number : run) {
      sum += number;
      least = number < least ? number : least;
      greatest = number > greatest ? number : greatest;
    }
  });
  if (is_long) addends_.back() = sum;
  float_least_ = least;
  float_greatest_ = greatest;
}

void ColumnTotals::add(const arrow::Array& values) {
  morsel_rows_ += values.length();
  const int64_t count = values.length() - values.null_count();
  count_ += count;
  if (count == 0 && values.type_id() != arrow::Type::DOUBLE) return;
  switch (values.type_id()) {
    case arrow::Type::BOOL: {
      const int64_t trues = static_cast<const arrow::BooleanArray&>(values).true_count();
      whole_sum_ += trues;
      whole_least_ = std::min<int64_t>(whole_least_, trues == count);
      whole_greatest_ = std::max<int64_t>(whole_greatest_, trues > 0);
      return;
    }
    case arrow::Type::DATE32:
      return add_whole_numbers<int32_t>(values);
    case arrow::Type::INT64:
    case arrow::Type::TIMESTAMP:
      return add_whole_numbers<int64_t>(values);
    case arrow::Type::DOUBLE:
      return add_floats(values);
    default:
      return;
  }
}

void ColumnTotals::end_morsel() {
  first_addend_ = addends_.size();
  morsel_rows_ = 0;
}

void ColumnTotals::merge(const ColumnTotals& later) {
  count_ += later.count_;
  whole_sum_ += later.whole_sum_;
  whole_least_ = std::min(whole_least_, later.whole_least_);
  whole_greatest_ = std::max(whole_greatest_, later.whole_greatest_);
  float_least_ = later.float_least_ < float_least_ ? later.float_least_ : float_least_;
  float_greatest_ = later.float_greatest_ > float_greatest_ ? later.float_greatest_ : float_greatest_;
  addends_.insert(addends_.end(), later.addends_.begin(), later.addends_.end());
  end_morsel();
}

ColumnTotals ColumnTotals::of_whole_numbers(uint64_t count, int64_t sum, int64_t least, int64_t greatest) {
  ColumnTotals totals;
  totals.count_ = count;
  totals.whole_sum_ = sum;
  totals.whole_least_ = least;
  totals.whole_greatest_ = greatest;
  return totals;
}

ColumnTotals ColumnTotals::of_floats(uint64_t count, double sum, double least, double greatest) {
  ColumnTotals totals;
  totals.count_ = count;
  totals.float_least_ = least;
  totals.float_greatest_ = greatest;
  totals.addends_ = {sum};
  return totals;
}

double ColumnTotals::float_sum() const { return std::accumulate(addends_.begin(), addends_.end(), 0.0); }

}  // namespace corvane
