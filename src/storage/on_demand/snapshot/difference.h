// What has become of a table's rows between two of its snapshots.
#pragma once

#include "storage/on_demand/snapshot/snapshot.h"

namespace corvane {

// Some rows of one segment.
struct RowsOfSegment {
  uint32_t segment;
  std::optional<Selection> rows;  // ascending, deleted ones too; nothing stands for all

  // Those that `table` has not deleted.
  Selection live_in(const TableSnapshot& table) const;
};

// A row that is in neither list is the same in both snapshots. One that was changed, or only moved as by a fold, is in
// both lists. They are in the order of the segments.
struct SnapshotDifference {
  std::vector<RowsOfSegment> before, after;
  uint64_t row_count = 0;  // of both, at most
};

// Reads no values: it compares what the snapshots share. `columns`, numbered as in the Arrow schema, are those whose
// values count, and stand for the same ones in both. Any two snapshots of a table will do, in either order.
SnapshotDifference difference(const TableSnapshot& before, const TableSnapshot& after, std::span<const int> columns);

}  // namespace corvane
