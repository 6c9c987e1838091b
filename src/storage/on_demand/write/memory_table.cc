#include "storage/on_demand/write/memory_table.h"

#include "storage/on_demand/snapshot/snapshot_builder.h"

namespace corvane {
namespace {

// A few deleted rows stay, unless they are long.
bool is_untidy(const Segment& segment) {
  constexpr uint64_t kFewRows = 1024, kFewBytes = 1 << 20;
  const uint64_t half = segment.rows() / 2, limit = std::max(half, kFewRows);
  return segment.live_rows() == 0 || segment.deleted_rows() > limit || segment.overlay().longest_log() > limit ||
         (segment.deleted_rows() > half && segment.byte_size() / 2 > kFewBytes);
}

Status copy_live_rows(const TableSnapshot& table, size_t segment, const ColumnPlan& columns, SnapshotBuilder& next) {
  if (table.segment(segment).live_rows() == 0) return {};
  const GroupRows rows = TRY(read_planned(table, plan_as_it_is(table, segment), columns));
  std::span<const RowId> ids = rows.ids;
  for (const BatchPtr& batch : rows.batches) {
    const size_t count = batch->num_rows();
    TRY(next.append_rows(batch->columns(), count, ids.first(count), Segment::Source::Memory));
    ids = ids.subspan(count);
  }
  return {};
}

}  // namespace

Result<SnapshotPtr> tidy_blocks(const SnapshotPtr& table) {
  size_t index = 0;
  while (index < table->segment_count() && !is_untidy(table->segment(index))) ++index;
  if (index == table->segment_count()) return table;

  SnapshotBuilder next(*table);
  next.remove_segments(Segment::Source::Memory);
  for (index = 0; index < table->segment_count(); ++index) {
    if (is_untidy(table->segment(index))) {
      TRY(copy_live_rows(*table, index, {}, next));
    } else {
      next.add_segment(table->segment(index));
    }
  }
  return next.finish();
}

Result<SnapshotPtr> rebuild_blocks(const TableSnapshot& table, FileSchemaPtr schema, const ColumnPlan& columns) {
  SnapshotBuilder next(table.path(), std::move(schema));
  next.note_id(table.next_row_id() - 1);
  for (size_t index = 0; index < table.segment_count(); ++index) TRY(copy_live_rows(table, index, columns, next));
  return next.finish();
}

}  // namespace corvane
