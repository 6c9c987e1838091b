// Which rows go into which new row group, and how they are read for it.
#pragma once

#include "storage/on_demand/snapshot/snapshot.h"

namespace corvane {

// A group is in memory twice while it is encoded. Only rows of some kilobytes come near this.
inline constexpr uint64_t kMostGroupBytes = 64 << 20;

// The live rows of a segment from `begin` to before `end` whose ids lie in a range.
struct Piece {
  uint32_t segment;
  uint32_t begin;
  uint32_t end;
  RowId least_id = 0;
  RowId greatest_id = UINT64_MAX;
};

struct PlannedGroup {
  std::vector<Piece> pieces;
  uint64_t rows = 0;
  uint64_t bytes = 0;  // an estimate
};

// The live rows of one segment.
PlannedGroup plan_as_it_is(const TableSnapshot& table, uint32_t segment);

// The live rows of the segments from `first_segment` on, in the order of their ids and in groups of `rows_per_group`.
// A row group that no change touches and that is at least half full stays one, so that it can be copied.
Result<std::vector<PlannedGroup>> plan_row_groups(const TableSnapshot& table, size_t first_segment,
                                                  uint32_t rows_per_group);

// The row group of the table that is the same as `group`, or null.
RowGroupPtr untouched_row_group(const TableSnapshot& table, const PlannedGroup& group);

// Where a column of the new rows comes from.
struct ColumnSource {
  size_t column;                     // in the table's schema
  std::optional<VectorCodec> codec;  // for a companion of that column
};
// `nullopt`: the columns stay unchanged.
using ColumnPlan = std::optional<std::vector<ColumnSource>>;

struct GroupRows {
  RowIds ids;                 // ascending
  Batches batches;            // without `_id`, with changes laid over, blobs as cells
  bool is_reordered = false;  // else they have the order of their segments
};

Result<GroupRows> read_planned(const TableSnapshot& table, const PlannedGroup& group, const ColumnPlan& columns);

}  // namespace corvane
