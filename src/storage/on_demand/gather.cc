#include "storage/on_demand/gather.h"

#include "base/parallel.h"
#include "data/array_value.h"
#include "data/cell.h"
#include "storage/on_demand/blob_store.h"
#include "storage/on_demand/scan.h"
#include "storage/on_demand/stored_column.h"

namespace corvane {
namespace {

// So many rows, each perhaps a miss of the cache, are worth waking another thread.
constexpr size_t kRowsPerTask = 4096;

// The wanted rows of one segment.
struct Share {
  uint32_t segment;
  Selection rows;
  arrow::ArrayVector columns;
};

// Each position as a share and a row of that share's columns.
struct Shares {
  std::vector<Share> shares;
  Vector<RowPosition> places;
};

Shares share_out(std::span<const RowPosition> positions) {
  const auto [least, greatest] = std::ranges::minmax(positions | std::views::transform(&RowPosition::segment));
  Selection counts(greatest - least + 1);
  for (const RowPosition position : positions) ++counts[position.segment - least];

  Shares result;
  Selection share_of(counts.size());
  for (uint32_t i = 0; i < counts.size(); ++i) {
    if (counts[i] == 0) continue;
    share_of[i] = result.shares.size();
    result.shares.emplace_back(least + i).rows.reserve(counts[i]);
  }
  result.places.reserve(positions.size());
  for (const RowPosition position : positions) {
    const uint32_t share = share_of[position.segment - least];
    Selection& rows = result.shares[share].rows;
    result.places.push_back({share, static_cast<uint32_t>(rows.size())});
    rows.push_back(position.row);
  }
  return result;
}

Result<arrow::ArrayVector> segment_columns(const TableSnapshot& table, uint32_t segment, RowSpan rows,
                                           std::span<const int> columns) {
  arrow::ArrayVector arrays;
  arrays.reserve(columns.size());
  for (const int column : columns) arrays.push_back(TRY(table.column(segment, column, rows)));
  return arrays;
}

// Segment by segment, so that a compressed one is unpacked once and need not stay in memory.
Result<arrow::ArrayVector> scattered_columns(const TableSnapshot& table, std::span<const RowPosition> positions,
                                             std::span<const int> columns) {
  Shares all = share_out(positions);
  const size_t tasks = 1 + positions.size() / kRowsPerTask;
  TRY(parallel_ranges(all.shares.size(), (all.shares.size() + tasks - 1) / tasks,
                      [&](size_t begin, size_t end) -> Status {
                        for (Share& share : std::span(all.shares).subspan(begin, end - begin)) {
                          share.columns = TRY(segment_columns(table, share.segment, share.rows, columns));
                        }
                        return {};
                      }));
  if (all.shares.size() == 1) return std::move(all.shares[0].columns);

  arrow::ArrayVector arrays(columns.size());
  TRY(parallel_ranges(columns.size(), tasks > 1 ? 1 : columns.size(), [&](size_t begin, size_t end) -> Status {
    Vector<Cell> cells(positions.size());
    for (size_t i = begin; i < end; ++i) {
      std::ranges::transform(all.places, cells.begin(), [&](RowPosition place) {
        return cell_at(*all.shares[place.segment].columns[i], place.row);
      });
      arrays[i] = TRY(array_of(table.arrow_schema()->field(columns[i])->type(), cells));
    }
    return {};
  }));
  return arrays;
}

Result<Value> stored_value(const RowGroupView& view, int column, const arrow::DataType& type, uint32_t row) {
  if (column == 0) return Value::int64(view.id_at(row));
  const StoredColumn* stored = TRY(view.column(column - 1));
  if (!stored) return Value();
  const Result<Cell> cell = stored->cell(row);
  Result<Value> value = cell ? value_of(*cell, type) : Failure(cell.error());
  return value ? std::move(value) : view.damaged(value.error());
}

}  // namespace

SchemaPtr projected_schema(const TableSnapshot& table, std::span<const int> columns) {
  const SchemaPtr& whole = table.arrow_schema();
  if (std::ranges::equal(columns, std::views::iota(0, whole->num_fields()))) return whole;
  arrow::FieldVector fields;
  fields.reserve(columns.size());
  for (const int column : columns) fields.push_back(whole->field(column));
  return arrow::schema(std::move(fields));
}

Result<Vector<RowPosition>> locate(const TableSnapshot& table, std::span<const RowId> ids) {
  constexpr uint32_t kMissing = UINT32_MAX;
  Vector<RowPosition> positions(ids.size());
  TRY(parallel_ranges(ids.size(), kRowsPerTask, [&](size_t begin, size_t end) -> Status {
    uint32_t guess = 0;
    for (size_t i = begin; i < end; ++i) {
      const std::optional<RowPosition> position = TRY(table.locate(ids[i], guess));
      positions[i] = position.value_or(RowPosition{kMissing, 0});
      if (position) guess = position->segment;
    }
    return {};
  }));
  std::erase_if(positions, [](RowPosition position) { return position.segment == kMissing; });
  return positions;
}

Result<arrow::ArrayVector> gather_columns(const TableSnapshot& table, std::span<const RowPosition> positions,
                                          std::span<const int> columns) {
  arrow::ArrayVector arrays;
  if (positions.empty() || columns.empty()) {
    for (const int column : columns) {
      arrays.push_back(TRY(array_of(table.arrow_schema()->field(column)->type(), std::span<const Cell>())));
    }
    return arrays;
  }
  arrays = TRY(positions.size() == 1 ? segment_columns(table, positions[0].segment, {&positions[0].row, 1}, columns)
                                     : scattered_columns(table, positions, columns));
  for (size_t i = 0; i < columns.size(); ++i) {
    if (is_blob_column(table, columns[i])) arrays[i] = TRY(resolve_blobs(table.path(), arrays[i]));
  }
  return arrays;
}

Result<BatchPtr> gather(const TableSnapshot& table, std::span<const RowPosition> positions,
                        std::span<const int> columns) {
  arrow::ArrayVector arrays = TRY(gather_columns(table, positions, columns));
  return make_batch(projected_schema(table, columns), positions.size(), std::move(arrays));
}

Result<std::vector<Value>> read_row(const TableSnapshot& table, RowPosition position, std::span<const int> columns) {
  const Segment& segment = table.segment(position.segment);
  const arrow::FieldVector& fields = table.arrow_schema()->fields();
  const RowGroupViewPtr view = segment.group() ? TRY(segment.group()->view()) : nullptr;
  std::vector<Value> values;
  values.reserve(columns.size());
  for (const int column : columns) {
    if (view && !segment.has_changes(column) && !is_blob_column(table, column)) {
      values.push_back(TRY(stored_value(*view, column, *fields[column]->type(), position.row)));
    } else {
      values.push_back(TRY(value_at(*TRY(gather_columns(table, {&position, 1}, {&column, 1}))[0], 0)));
    }
  }
  return values;
}

}  // namespace corvane
