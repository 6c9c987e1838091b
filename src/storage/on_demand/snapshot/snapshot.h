// A table as it stood at one moment.
//
//   const SnapshotPtr now = TRY(table->snapshot());
//   const SourcePtr rows = TRY(scan(now, {.columns = {0, 1}}));   // `_id` and the first column
#pragma once

#include "base/file.h"
#include "storage/on_demand/snapshot/segment_list.h"
#include "storage/row_changes.h"

namespace corvane {

// Where a row lies in one snapshot. It means nothing in another.
struct RowPosition {
  uint32_t segment;  // row groups first, then blocks of side-file rows, then blocks of buffered rows
  uint32_t row;
  auto operator<=>(const RowPosition&) const = default;
};

struct TableFiles;
class TableSnapshot;
using SnapshotPtr = std::shared_ptr<const TableSnapshot>;

// Immutable and shared: readers take one and hold no lock. A writer builds the next, which shares all that stayed the
// same, so a write costs what it changes. A table in memory is a snapshot without a file.
class TableSnapshot {
 public:
  // No rows and no file: a new table in memory, or one whose file the first write creates.
  static SnapshotPtr empty(Path path, FileSchemaPtr schema);

  const Path& path() const { return shape_->path; }
  // Whether the path is that of a table which never gets a file.
  bool in_memory() const { return shape_->in_memory; }
  bool has_file() const { return files_ != nullptr; }

  // The pointer changes only when the schema does.
  const FileSchemaPtr& schema() const { return shape_->schema; }
  // `_id`, then the columns of `schema`. Readers number columns by their position here. A vector column has the
  // dimension of the table's vectors, 0 before the first.
  const SchemaPtr& arrow_schema() const { return shape_->arrow_schema; }

  // Live rows.
  uint64_t row_count() const { return row_count_; }
  // Live rows, and the deleted ones that still take room.
  uint64_t stored_rows() const { return stored_rows_; }
  // Above every id that the table's rows and files name. The lock file may know a higher one.
  RowId next_row_id() const { return next_row_id_; }

  // In the order of their rows.
  size_t segment_count() const { return segments_.size(); }
  const Segment& segment(size_t index) const { return segments_[index]; }
  const SegmentList& segments() const { return segments_; }

  // `Segment::column` in the column's type.
  Result<ArrayPtr> column(size_t segment, int column, RowChoice rows) const {
    return segments_[segment].column(column, arrow_schema()->field(column)->type(), rows);
  }

  // Where the live row `id` lies. Among many ids, the segment of the one before is a good `guess`.
  Result<std::optional<RowPosition>> locate(RowId id, uint32_t guess = 0) const;

  // This table with `changes` laid over it, in memory alone; the new rows have the ids from `first_id` on. As a `Draft`
  // they don't take the room behind the table's last block, so the write itself need not copy that.
  Result<SnapshotPtr> with_changes(const RowChanges& changes, RowId first_id,
                                   Segment::Source new_rows = Segment::Source::Draft) const;

  // Whether the row is stored, be it deleted.
  Result<bool> holds(RowId id) const { return TRY(find(id, 0)).has_value(); }

  // Rows that wait in memory for `flush_table`; a table in memory has none.
  uint64_t buffered_rows() const;
  // Rows of the side file and buffered rows, and the memory that they take.
  uint64_t rows_outside_row_groups() const;
  uint64_t bytes_outside_row_groups() const;
  // The memory that buffered rows take, or all rows of a table in memory.
  uint64_t estimate_memory_bytes() const;
  // Whether deletions or changed cells wait in the delta store.
  bool has_delta_changes() const;

  // What the writers know of the table's files; only where it `has_file`.
  const TableFiles& files() const { return *files_; }

 private:
  friend class SnapshotBuilder;

  struct Shape {
    Path path;
    bool in_memory;
    FileSchemaPtr schema;
    SchemaPtr arrow_schema;
  };

  // As `locate`, but a deleted row counts where there is no live one.
  Result<std::optional<RowPosition>> find(RowId id, uint32_t guess) const;

  std::shared_ptr<const Shape> shape_;
  std::shared_ptr<const TableFiles> files_;
  SegmentList segments_;
  size_t ordered_segments_ = 0;  // so many, from the first on, have id ranges that ascend and don't overlap
  uint64_t row_count_ = 0;
  uint64_t stored_rows_ = 0;
  RowId next_row_id_ = 1;
};

// Whether two states of a table have the same columns, and rows that nobody has changed or moved.
bool has_same_rows(const TableSnapshot& a, const TableSnapshot& b);

// For a row that the table holds but does not find by its id.
inline Failure damaged_ids(const TableSnapshot& table) {
  return invalid_data("The ids of its rows are damaged: ", table.path());
}

}  // namespace corvane
