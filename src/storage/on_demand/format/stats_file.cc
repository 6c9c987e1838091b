#include "storage/on_demand/format/stats_file.h"

#include <arrow/util/bit_run_reader.h>

#include <cmath>

namespace corvane {

template <class T>
void ColumnStatsAccumulator::add_numbers(const arrow::Array& values) {
  constexpr bool kWhole = std::is_integral_v<T>;
  using Limits = std::numeric_limits<T>;
  const std::span<const T> numbers = values_of<T>(values);
  std::conditional_t<kWhole, __int128, double> sum = 0;
  T least = kWhole ? Limits::max() : Limits::infinity(), greatest = kWhole ? Limits::min() : -Limits::infinity();
  arrow::internal::VisitSetBitRunsVoid(values.null_bitmap_data(), values.offset(), values.length(),
                                       [&](int64_t first, int64_t count) {
                                         for (const T number : numbers.subspan(first, count)) {
                                           sum += number;
                                           least = number < least ? number : least;
                                           greatest = number > greatest ? number : greatest;
                                         }
                                       });
  if constexpr (kWhole) {
    whole_sum_ += sum;
  } else {
    sum_ += sum;
  }
  min_ = std::min<double>(min_, least);
  max_ = std::max<double>(max_, greatest);
}

void ColumnStatsAccumulator::add(const arrow::Array& values) {
  const int64_t count = values.length() - values.null_count();
  if (count == 0) return;
  count_ += count;
  switch (values.type_id()) {
    case arrow::Type::BOOL: {
      const int64_t trues = static_cast<const arrow::BooleanArray&>(values).true_count();
      whole_sum_ += trues;
      min_ = std::min<double>(min_, trues == count);
      max_ = std::max<double>(max_, trues > 0);
      return;
    }
    case arrow::Type::DATE32:
      return add_numbers<int32_t>(values);
    case arrow::Type::INT64:
    case arrow::Type::TIMESTAMP:
      return add_numbers<int64_t>(values);
    case arrow::Type::DOUBLE:
      return add_numbers<double>(values);
    default:
      return;
  }
}

void ColumnStatsAccumulator::merge(const ColumnStatsAccumulator& other) {
  count_ += other.count_;
  whole_sum_ += other.whole_sum_;
  sum_ += other.sum_;
  min_ = std::min(min_, other.min_);
  max_ = std::max(max_, other.max_);
}

Result<bool> ColumnStatsAccumulator::write(const SchemaColumn& column, ByteWriter& out) const {
  const StorageClass storage = info(column.type).storage;
  const bool integral =
      column.type != ColumnType::Null && (storage == StorageClass::Bool || storage == StorageClass::Int64);
  const bool has_numbers = count_ > 0 && (integral || storage == StorageClass::Float64);
  const double figures[] = {integral ? static_cast<double>(whole_sum_) : sum_, has_numbers ? min_ : 0,
                            has_numbers ? max_ : 0};
  // 2^53 itself may be 2^53 + 1, rounded.
  if (integral && std::ranges::any_of(figures, [](double figure) { return std::abs(figure) >= 0x1p53; })) return false;

  TRY(out.text<uint16_t>(column.name, "a column name"));
  out.write<uint64_t>(count_);
  for (const double figure : figures) out.write<double>(figure);
  out.write<uint8_t>(integral);
  return true;
}

Status write_column_stats(const FileSchema& schema, std::span<const ColumnStatsAccumulator> columns, ByteWriter& out) {
  out.bytes("CORVSTAT");
  const size_t count_position = out.size();
  uint32_t count = 0;
  out.write<uint32_t>(count);
  for (size_t index = 0; index < columns.size(); ++index)
    count += TRY(columns[index].write(schema.columns[index], out));
  out.patch<uint32_t>(count_position, count);
  return {};
}

}  // namespace corvane
