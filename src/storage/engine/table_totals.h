// The totals of whole columns, which are kept in memory and beside the table file, so that most of them are had without
// reading a row.
#pragma once

#include "base/functional.h"
#include "storage/on_demand/format/column_totals.h"
#include "storage/on_demand/mmap_scan/top_rows.h"
#include "storage/table/table_backend.h"

namespace corvane {

// For each of `columns`, numbered as in the snapshot's Arrow schema, the totals over its live rows. Only segments whose
// totals nobody has asked for yet are read, on all cores. Who had to read a large table leaves its statistics file.
Result<std::vector<ColumnTotals>> read_totals(const TablePtr& table, const SnapshotPtr& snapshot,
                                              std::span<const int> columns, FunctionRef<Status()> check_cancelled);

// Reads a large column of floats if there is no statistics file, and leaves one.
Result<SoundSegments> find_sound_segments(const TablePtr& table, const SnapshotPtr& snapshot, int column,
                                          FunctionRef<Status()> check_cancelled);

}  // namespace corvane
