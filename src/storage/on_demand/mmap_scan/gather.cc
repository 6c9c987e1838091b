#include "storage/on_demand/mmap_scan/gather.h"

#include <ranges>

#include "base/parallel.h"
#include "data/cell.h"
#include "storage/on_demand/mmap_scan/scan.h"
#include "storage/on_demand/snapshot/blob_store.h"

namespace corvane {
namespace {

// So many rows, each perhaps a miss of the cache, are worth waking another thread.
constexpr size_t kRowsPerTask = crossover(4096);
// So few are sooner read cell by cell than as an array for each segment and column.
constexpr size_t kFewRows = crossover(64);
// The vectors of a batch take about this much, and stay in a core's cache.
constexpr uint64_t kVectorBytesPerBatch = 1 << 19;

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

// Consecutive rows of a block need not be copied. Those of a row group are, or they would hold its whole body.
RowChoice chosen(const Selection& rows, const Segment& segment) {
  if (segment.group()) return RowSpan(rows);
  const auto skips = [](uint32_t row, uint32_t next) { return next != row + 1; };
  const bool are_consecutive = std::ranges::adjacent_find(rows, skips) == rows.end();
  return are_consecutive ? RowChoice(rows.front(), rows.size()) : RowChoice(RowSpan(rows));
}

// Segment by segment, so that a compressed one is unpacked once and need not stay in memory.
Result<arrow::ArrayVector> scattered_columns(const TableSnapshot& table, std::span<const RowPosition> positions,
                                             std::span<const int> columns) {
  Shares all = share_out(positions);
  const size_t tasks = 1 + positions.size() / kRowsPerTask;
  TRY(parallel_ranges(all.shares.size(), (all.shares.size() + tasks - 1) / tasks,
                      [&](size_t begin, size_t end) -> Status {
                        for (Share& share : std::span(all.shares).subspan(begin, end - begin)) {
                          const RowChoice rows = chosen(share.rows, table.segment(share.segment));
                          for (const int column : columns) {
                            share.columns.push_back(TRY(table.column(share.segment, column, rows)));
                          }
                        }
                        return {};
                      }));
  if (all.shares.size() == 1) return std::move(all.shares[0].columns);

  arrow::ArrayVector arrays(columns.size());
  TRY(parallel_ranges(columns.size(), tasks > 1 ? 1 : columns.size(), [&](size_t begin, size_t end) -> Status {
    Vector<Cell> cells(positions.size());
    for (size_t i = begin; i < end; ++i) {
      std::ranges::transform(all.places, cells.begin(), [&](RowPosition place) {
        return cell_at(*all.shares[place.segment].columns[i]->data(), place.row);
      });
      arrays[i] = TRY(array_of(table.arrow_schema()->field(columns[i])->type(), cells));
    }
    return {};
  }));
  return arrays;
}

// Nothing where several row groups may be compressed, since all of them would have to stay in memory together.
ScanOutcome<arrow::ArrayVector> few_rows_columns(const TableSnapshot& table, std::span<const RowPosition> positions,
                                                 std::span<const int> columns) {
  std::vector<RowGroupViewPtr> views(positions.size());
  for (size_t i = 0; i < positions.size(); ++i) {
    const RowGroupPtr& group = table.segment(positions[i].segment).group();
    if (!group) continue;
    views[i] = i > 0 && positions[i - 1].segment == positions[i].segment ? views[i - 1] : TRY(group->view());
    if (!views[i]->deletion_bits_offset() && positions.size() > 1) return std::nullopt;
    for (const int column : columns) {
      if (column > 0) views[i]->prefetch(column - 1, positions[i].row);
    }
  }
  arrow::ArrayVector arrays;
  Vector<Cell> cells(positions.size());
  for (const int column : columns) {
    for (size_t i = 0; i < positions.size(); ++i) {
      cells[i] = TRY(table.segment(positions[i].segment).cell(views[i].get(), column, positions[i].row));
    }
    arrays.push_back(TRY(naming(table.path(), array_of(table.arrow_schema()->field(column)->type(), cells))));
  }
  return arrays;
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

uint32_t rows_per_batch(const TableSnapshot& table, std::span<const int> columns) {
  uint64_t vector_bytes = 1;
  for (const int column : columns) {
    const VectorType* vectors = as_vector_type(*table.arrow_schema()->field(column)->type());
    if (vectors) vector_bytes += vectors->storage_type()->byte_width();
  }
  return std::clamp<uint64_t>(kVectorBytesPerBatch / vector_bytes / 64 * 64, 64, kBatchRows);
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
  std::optional<arrow::ArrayVector> few =
      positions.size() <= kFewRows ? TRY(few_rows_columns(table, positions, columns)) : std::nullopt;
  arrays = few ? std::move(*few) : TRY(scattered_columns(table, positions, columns));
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
  const RowGroupViewPtr view = segment.group() ? TRY(segment.group()->view()) : nullptr;
  for (const int column : columns) {
    if (view && column > 0) view->prefetch(column - 1, position.row);
  }
  std::vector<Value> values;
  values.reserve(columns.size());
  for (const int column : columns) {
    Cell cell = TRY(segment.cell(view.get(), column, position.row));
    ByteWriter blob;
    if (cell.valid && is_blob_column(table, column)) {
      TRY(BlobReader(table.path()).read(cell.view(), std::nullopt, blob));
      cell = Cell::of_bytes(as_text(blob.view()));
    }
    values.push_back(TRY(naming(table.path(), value_of(cell, *table.arrow_schema()->field(column)->type()))));
  }
  return values;
}

}  // namespace corvane
