// Reading a table: in bulk, or single rows by id.
#pragma once

#include "data/stream/batch_source.h"
#include "storage/on_demand/mmap_scan/scan_predicate.h"
#include "storage/on_demand/mmap_scan/top_rows.h"
#include "storage/on_demand/snapshot/snapshot.h"

namespace corvane {

// The first rows, of which the reader only has to know that they are there.
struct SkippedRows {
  uint64_t count;
  uint64_t left_out = 0;  // so many of them the source doesn't give; set when it is opened
};

// What a reader wants of a table or a file. Any source may ignore the promises at the end.
struct ScanRequest {
  std::vector<int> columns;  // positions in the source's whole schema, in the order wanted; none counts rows
  ScanPredicate filter;
  RowBound row_bound;                    // a promise to use no more rows than these, so that no more need be decoded
  std::shared_ptr<TopRows> top;          // null if the reader wants all
  std::shared_ptr<SkippedRows> skipped;  // null if there are none
  // Of each column only the least and the greatest value matter, so a few rows with these may stand for all.
  bool only_extremes = false;
  const QueryContext* context = nullptr;  // of a table: its `scanned_bytes` grow by what the scan gives
};

// Every live row that passes the filter, in storage order, with pending changes laid over and blobs as their content.
// Text that the file stores dictionary-encoded stays dictionary-encoded. A filter on `_id` goes to its rows without
// looking at others.
Result<SourcePtr> scan(SnapshotPtr table, ScanRequest request);

// The positions of the live rows among `ids`, in their order: an id given twice comes twice, a missing one is left out.
Result<Vector<RowPosition>> locate(const TableSnapshot& table, std::span<const RowId> ids);

// The rows at `positions`, in that order.
Result<BatchPtr> gather(const TableSnapshot& table, std::span<const RowPosition> positions,
                        std::span<const int> columns);

// One row as `value_at` would give it from `gather`, in a fraction of the time.
Result<std::vector<Value>> read_row(const TableSnapshot& table, RowPosition position, std::span<const int> columns);

}  // namespace corvane
