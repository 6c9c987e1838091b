#include "storage/on_demand/snapshot/snapshot.h"

#include "storage/on_demand/snapshot/blob_store.h"
#include "storage/on_demand/snapshot/file_state.h"
#include "storage/on_demand/snapshot/snapshot_builder.h"

namespace corvane {
namespace {

// The sum of `measure` over the segments from the first of `source` on.
uint64_t sum_from(const TableSnapshot& table, Segment::Source source, auto measure) {
  uint64_t sum = 0;
  for (size_t index = table.segment_count(); index > 0 && table.segment(index - 1).source() >= source; --index) {
    sum += std::invoke(measure, table.segment(index - 1));
  }
  return sum;
}

uint64_t bytes_with_ids(const Segment& segment) { return segment.byte_size() + sizeof(RowId) * segment.rows(); }

}  // namespace

SnapshotPtr TableSnapshot::empty(Path path, FileSchemaPtr schema) {
  return SnapshotBuilder(std::move(path), std::move(schema)).finish();
}

Result<std::optional<RowPosition>> TableSnapshot::locate(RowId id, uint32_t guess) const {
  const std::optional<RowPosition> found = TRY(find(id, guess));
  if (found && segments_[found->segment].is_deleted(found->row)) return std::nullopt;
  return found;
}

Result<std::optional<RowPosition>> TableSnapshot::find(RowId id, uint32_t guess) const {
  std::optional<RowPosition> found;
  const auto is_live_in = [&](uint32_t index) -> Result<bool> {
    const std::optional<uint32_t> row = TRY(segments_[index].find(id));
    if (row) found = RowPosition{index, *row};
    return row && !segments_[index].is_deleted(*row);
  };

  for (size_t index = segments_.size(); index > ordered_segments_; --index) {
    if (TRY(is_live_in(index - 1))) return found;
  }
  if (guess >= ordered_segments_ || id < segments_[guess].min_id() || id > segments_[guess].max_id()) {
    guess = 0;
    for (uint32_t end = ordered_segments_; guess < end;) {
      const uint32_t middle = guess + (end - guess) / 2;
      segments_[middle].max_id() < id ? guess = middle + 1 : end = middle;
    }
  }
  if (guess < ordered_segments_) TRY(is_live_in(guess));
  return found;
}

Result<SnapshotPtr> TableSnapshot::with_changes(const RowChanges& changes, RowId first_id,
                                                Segment::Source new_rows) const {
  const std::optional<RowChanges> with_cells = TRY(with_blob_cells(*this, changes, &inline_blobs));
  SnapshotBuilder next(*this);
  TRY(next.apply(with_cells ? *with_cells : changes, first_id, new_rows));
  return next.finish();
}

uint64_t TableSnapshot::buffered_rows() const {
  return in_memory() ? 0 : sum_from(*this, Segment::Source::Memory, &Segment::rows);
}

uint64_t TableSnapshot::rows_outside_row_groups() const {
  return sum_from(*this, Segment::Source::SideFile, &Segment::rows);
}

uint64_t TableSnapshot::bytes_outside_row_groups() const {
  return sum_from(*this, Segment::Source::SideFile, bytes_with_ids);
}

uint64_t TableSnapshot::estimate_memory_bytes() const {
  return sum_from(*this, Segment::Source::Memory, bytes_with_ids);
}

bool TableSnapshot::has_delta_changes() const {
  return files_ && files_->store.seen && sum_from(*this, Segment::Source::RowGroup, &Segment::has_pending) > 0;
}

bool has_same_rows(const TableSnapshot& a, const TableSnapshot& b) {
  if (&a == &b) return true;
  // What stays the same is shared, but for the columns of a table that gets its file, or an index in memory.
  const bool has_same_columns = a.schema() == b.schema() || *a.schema() == *b.schema();
  return has_same_columns && a.segment_count() == b.segment_count() &&
         a.segments().mismatch(b.segments(), 0) == a.segment_count();
}

}  // namespace corvane
