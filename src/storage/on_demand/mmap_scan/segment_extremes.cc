#include "storage/on_demand/mmap_scan/segment_extremes.h"

#include <cmath>

#include "data/keys/comparable_column.h"
#include "storage/on_demand/format/stored_column.h"
#include "storage/on_demand/format/zone_map.h"

namespace corvane {
namespace {

using Extremes = std::pair<Value, Value>;

// With more than one change in so many rows, finding their extremes takes longer than a zone map can save.
constexpr uint32_t kRowsPerChange = 64;

// Of the numbers or texts, NULL and NaN aside. Nothing if there are no others.
Result<std::optional<Extremes>> extremes_of(const ArrayPtr& values) {
  if (values->length() == 0) return std::nullopt;
  const ComparableColumn column(TRY(comparable(values)));
  std::optional<std::pair<size_t, size_t>> rows;
  const auto is_less = [&](size_t a, size_t b) {
    if (column.kind() == ComparableColumn::Kind::Integer) return column.integers()[a] < column.integers()[b];
    if (column.kind() == ComparableColumn::Kind::Float) return column.floats()[a] < column.floats()[b];
    return column.bytes(a) < column.bytes(b);
  };
  for (size_t row = 0; row < column.size(); ++row) {
    if (column.is_null(row) || (column.kind() == ComparableColumn::Kind::Float && std::isnan(column.floats()[row])))
      continue;
    if (!rows) rows.emplace(row, row);
    if (is_less(row, rows->first)) rows->first = row;
    if (is_less(rows->second, row)) rows->second = row;
  }
  if (!rows) return std::nullopt;
  const auto value_of = [&](size_t row) {
    if (column.kind() == ComparableColumn::Kind::Integer) return Value::int64(column.integers()[row]);
    if (column.kind() == ComparableColumn::Kind::Float) return Value::float64(column.floats()[row]);
    return Value::string(std::string(column.bytes(row)));
  };
  return Extremes(value_of(rows->first), value_of(rows->second));
}

// What a zone map says of a column, and its changed cells with it.
Result<Extremes> widened(const Extremes& zone, const Overlay& overlay, int column) {
  const std::optional<Extremes> changed = TRY(extremes_of(TRY(overlay.present_values(column))));
  if (!changed) return zone;
  return Extremes(std::min(zone.first, changed->first, is_less), std::max(zone.second, changed->second, is_less));
}

}  // namespace

bool is_less(const Value& a, const Value& b) {
  if (a.is_float()) return a.as_float64() < b.as_float64();
  if (a.is_unsigned()) return a.as_uint64() < b.as_uint64();
  return a.is_signed() ? a.as_int64() < b.as_int64() : a.as_bytes() < b.as_bytes();
}

ScanPredicate::Extremes extremes_in(const TableSnapshot& table, const Segment& segment, int column) {
  if (column == 0) return std::pair(Value::uint64(segment.min_id()), Value::uint64(segment.max_id()));
  if (!segment.group()) return std::nullopt;
  ScanPredicate::Extremes zone =
      zone_extremes(segment.group()->entry().zone_map, column - 1, table.schema()->columns[column - 1].type);
  if (!zone || !segment.has_changes(column)) return zone;
  if (segment.overlay().longest_log() > segment.rows() / kRowsPerChange) return std::nullopt;
  // Where the cells can't be read, as for want of memory, nothing is known. Then the row group is kept.
  const Result<Extremes> all = widened(*zone, segment.overlay(), column);
  return all ? ScanPredicate::Extremes(*all) : std::nullopt;
}

Result<bool> has_outliers(const Segment& segment, int column, Outliers kinds, Outliers not_stored) {
  if (column == 0 || (!kinds.nulls && !kinds.nans)) return false;
  if (segment.has_changes(column)) {
    const ArrayPtr changed = TRY(segment.overlay().present_values(column));
    if (kinds.nulls && changed->null_count() > 0) return true;
    if (kinds.nans && std::ranges::any_of(values_of<double>(*changed), [](double x) { return std::isnan(x); }))
      return true;
  }
  kinds = {kinds.nulls && !not_stored.nulls, kinds.nans && !not_stored.nans};
  if (!kinds.nulls && !kinds.nans) return false;
  const RowGroupViewPtr view = TRY(segment.group()->view());
  const StoredColumn* stored = TRY(view->column(column - 1));
  return (kinds.nulls && (!stored || stored->has_nulls())) || (kinds.nans && TRY(view->has_nan(column - 1)));
}

bool may_match(const TableSnapshot& table, const Segment& segment, const ScanPredicate& predicate) {
  return predicate.may_match([&](int column) { return extremes_in(table, segment, column); });
}

}  // namespace corvane
