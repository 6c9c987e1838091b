#include "storage/on_demand/mmap_scan/estimate.h"

#include "storage/on_demand/format/stored_column.h"
#include "storage/on_demand/format/unpacked_size.h"
#include "storage/on_demand/format/zone_map.h"
#include "storage/on_demand/mmap_scan/gather.h"
#include "storage/on_demand/mmap_scan/segment_extremes.h"

namespace corvane {
namespace {

constexpr uint64_t kSampleRows = 2048;
// So many show whether a column is in order.
constexpr uint64_t kRowsInOrder = 64;
// The sample is taken in so many stretches. From compressed row groups, each of which has to be unpacked, in fewer.
constexpr uint64_t kStretches = 16, kStretchesOfCompressed = 4;
// Where a condition can't be tested on a sample.
constexpr double kUnknownShare = 0.25;

bool is_compressed(const Segment& segment) { return segment.group() && unpacked_size(*segment.group()) > 0; }

// At most `most` live rows at even distances in `segments`, which hold `rows` rows, deleted ones included.
Vector<RowPosition> sample(const TableSnapshot& table, std::span<const uint32_t> segments, uint64_t rows,
                           uint64_t most = kSampleRows) {
  const uint64_t stretches = rows <= most                                ? 1
                             : is_compressed(table.segment(segments[0])) ? kStretchesOfCompressed
                                                                         : kStretches;
  const uint64_t length = std::min(rows, most) / stretches, distance = rows / stretches;

  Vector<RowPosition> positions;
  uint64_t segment_begin = 0;
  size_t index = 0;
  for (uint64_t stretch = 0; stretch < stretches; ++stretch) {
    // The middle of each part, since rows at the very beginning are often special.
    uint64_t row = stretch * distance + (distance - length) / 2;
    for (const uint64_t end = row + length; row < end; ++row) {
      while (row >= segment_begin + table.segment(segments[index]).rows()) {
        segment_begin += table.segment(segments[index++]).rows();
      }
      const RowPosition position{segments[index], static_cast<uint32_t>(row - segment_begin)};
      if (!table.segment(position.segment).is_deleted(position.row)) positions.push_back(position);
    }
  }
  return positions;
}

// By the dictionaries of some row groups, of which each is taken to hold nearly all texts.
double distinct_texts(const TableSnapshot& table, int column) {
  constexpr size_t kMostGroups = 4;
  double most = 0;
  for (size_t index = 0; index < table.segment_count(); index += 1 + table.segment_count() / kMostGroups) {
    const RowGroupPtr& group = table.segment(index).group();
    const Result<RowGroupViewPtr> view = group ? group->view() : Result<RowGroupViewPtr>(nullptr);
    const Result<const StoredColumn*> stored = view && *view ? (*view)->column(column - 1) : nullptr;
    const std::optional<size_t> entries = stored && *stored ? (*stored)->dictionary_size() : std::nullopt;
    if (!entries || 2 * *entries > (*view)->rows()) return INFINITY;
    most = std::max(most, static_cast<double>(*entries));
  }
  return std::max(most, 1.0);
}

// The least of the column's rows, the numbers that its zone maps span, and the entries of its dictionaries.
double most_distinct_values(const TableSnapshot& table, int column) {
  const auto rows = static_cast<double>(table.row_count());
  if (column == 0) return rows;
  const ColumnType type = table.schema()->columns[column - 1].type;
  if (info(type).storage == StorageClass::String) return std::min(rows, distinct_texts(table, column));
  double least = INFINITY, greatest = -INFINITY, outside = 0;
  for (size_t index = 0; index < table.segment_count(); ++index) {
    const Segment& segment = table.segment(index);
    if (segment.live_rows() == 0) continue;
    if (!segment.group()) {
      outside += segment.live_rows();
      continue;
    }
    if (segment.has_changes(column)) return rows;
    const auto extremes = zone_extremes(segment.group()->entry().zone_map, column - 1, type);
    if (!extremes || !extremes->first.is_signed()) return rows;
    least = std::min(least, static_cast<double>(extremes->first.as_int64()));
    greatest = std::max(greatest, static_cast<double>(extremes->second.as_int64()));
  }
  return std::clamp(std::max(greatest - least + 1, 0.0) + outside, 1.0, std::max(rows, 1.0));
}

// Rows scattered over the whole table, so that values which stand side by side count no more than others. Of compressed
// row groups only some have any.
Vector<RowPosition> scattered_sample(const TableSnapshot& table) {
  const size_t step = is_compressed(table.segment(0)) ? 1 + table.segment_count() / kStretchesOfCompressed : 1;
  uint64_t rows = 0;
  for (size_t index = 0; index < table.segment_count(); index += step) rows += table.segment(index).rows();
  const uint64_t distance = std::max<uint64_t>(rows / kSampleRows, 1);
  Vector<RowPosition> positions;
  uint64_t segment_begin = 0, state = 0;
  uint32_t index = 0;
  for (uint64_t begin = 0; begin + distance <= rows; begin += distance) {
    state = state * 6364136223846793005 + 1442695040888963407;
    const uint64_t row = begin + (state >> 33) % distance;
    while (row >= segment_begin + table.segment(index).rows()) {
      segment_begin += table.segment(index).rows();
      index += step;
    }
    const RowPosition position{index, static_cast<uint32_t>(row - segment_begin)};
    if (!table.segment(index).is_deleted(position.row)) positions.push_back(position);
  }
  return positions;
}

}  // namespace

double estimate_rows(const TableSnapshot& table, const ScanPredicate& predicate) {
  if (predicate.keeps_all()) return static_cast<double>(table.row_count());
  std::vector<uint32_t> segments;
  uint64_t rows = 0, live_rows = 0;
  for (uint32_t index = 0; index < table.segment_count(); ++index) {
    const Segment& segment = table.segment(index);
    if (segment.live_rows() == 0 || !may_match(table, segment, predicate)) continue;
    segments.push_back(index);
    rows += segment.rows();
    live_rows += segment.live_rows();
  }
  if (segments.empty()) return 0;
  const auto ids = predicate.as_lookup(0);
  if (ids) live_rows = std::min<uint64_t>(live_rows, ids->values.size());
  const ScanPredicate& rest = ids ? ids->rest : predicate;
  const auto most = static_cast<double>(live_rows);
  if (rest.keeps_all()) return most;
  const std::vector<int> columns = rest.columns();
  if (std::ranges::any_of(columns, [&](int column) { return is_blob_column(table, column); })) {
    return most * kUnknownShare;
  }

  const Vector<RowPosition> positions = sample(table, segments, rows);
  const Result<Selection> passing = rest.match(std::ssize(positions), [&](int column) -> Result<ArrayPtr> {
    return TRY(gather_columns(table, positions, {&column, 1}))[0];
  });
  if (!passing || positions.empty()) return most * kUnknownShare;
  const double found = passing->empty() ? 0.5 : static_cast<double>(passing->size());
  return std::min(most, most * found / static_cast<double>(positions.size()));
}

Vector<uint64_t> sorted_hashes(const arrow::Array& array) {
  Vector<uint64_t> hashes;
  const auto add = [&](auto value_at) {
    for_each_valid_run(array, [&](int64_t first, int64_t count) {
      for (int64_t row = first; row < first + count; ++row) hashes.push_back(value_at(row));
    });
  };
  const auto hash = [](std::string_view text) -> uint64_t { return std::hash<std::string_view>()(text); };
  if (array.type_id() == arrow::Type::STRING) {
    add([&](int64_t row) { return hash(static_cast<const arrow::StringArray&>(array).GetView(row)); });
  } else if (array.type_id() == arrow::Type::DICTIONARY) {
    const auto& encoded = static_cast<const arrow::DictionaryArray&>(array);
    const auto& texts = static_cast<const arrow::StringArray&>(*encoded.dictionary());
    add([&](int64_t row) { return hash(texts.GetView(encoded.GetValueIndex(row))); });
  } else if (array.type()->byte_width() == sizeof(uint64_t)) {
    add([values = values_of<uint64_t>(array)](int64_t row) { return values[row]; });
  }
  std::ranges::sort(hashes);
  return hashes;
}

Vector<uint64_t> sampled_values(const TableSnapshot& table, int column) {
  if (table.segment_count() == 0 || is_blob_column(table, column)) return {};
  const Result<arrow::ArrayVector> columns = gather_columns(table, scattered_sample(table), {&column, 1});
  return columns ? sorted_hashes(*(*columns)[0]) : Vector<uint64_t>();
}

bool is_surely_unique(const TableSnapshot& table, int column) {
  if (column == 0) return true;
  const ColumnConstraints& constraints = table.schema()->columns[column - 1].constraints;
  if (constraints.primary_key || constraints.unique) return true;
  if (table.segment_count() == 0 || is_blob_column(table, column)) return false;
  std::vector<uint32_t> segments(table.segment_count());
  std::iota(segments.begin(), segments.end(), 0);
  uint64_t rows = 0;
  for (const uint32_t index : segments) rows += table.segment(index).rows();
  const Vector<RowPosition> positions = sample(table, segments, rows, kRowsInOrder);
  const Result<arrow::ArrayVector> columns = gather_columns(table, positions, {&column, 1});
  if (!columns || positions.empty()) return false;
  const arrow::Array& values = *(*columns)[0];
  return ascends(values) || (rows <= kSampleRows && !sorted_hashes(values).empty());
}

double distinct_values(const TableSnapshot& table, int column) {
  const double most = most_distinct_values(table, column);
  const auto rows = static_cast<double>(table.row_count());
  // A small table is counted whole: what bounds the values of a large one may be all of its rows.
  if (column == 0 || (most <= kSampleRows && rows > kSampleRows)) return most;
  const Vector<uint64_t> values = sampled_values(table, column);
  return values.empty() ? most : std::min(most, distinct_values(values, rows));
}

double distinct_values(const Vector<uint64_t>& values, double rows) {
  double distinct = 0, single = 0;
  for (auto value = values.begin(); value != values.end(); ++distinct) {
    const auto next = std::upper_bound(value, values.end(), *value);
    single += next - value == 1;
    value = next;
  }
  // The estimator of Haas and Stokes: what comes once in the sample may stand for many values.
  const auto size = static_cast<double>(values.size());
  return size * distinct / (size - single + single * size / std::max(rows, size));
}

}  // namespace corvane
