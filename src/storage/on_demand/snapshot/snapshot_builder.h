// How the next snapshot comes about.
#pragma once

#include "base/functional.h"
#include "storage/on_demand/snapshot/snapshot.h"

namespace corvane {

// A snapshot while it is being made. It touches no file. Columns are numbered as in the `FileSchema`, and blobs are
// their cells. After a failure it is good for nothing.
class SnapshotBuilder {
 public:
  // The most rows of a block.
  static constexpr uint32_t kBlockRows = 65'536;

  explicit SnapshotBuilder(const TableSnapshot& from) : table_(new TableSnapshot(from)) {}
  // Without rows and files.
  SnapshotBuilder(Path path, FileSchemaPtr schema);

  const TableSnapshot& table() const { return *table_; }
  SnapshotPtr finish() { return std::move(table_); }

  // Columns that the table has already keep their places and their dimensions.
  void set_schema(FileSchemaPtr schema);
  // Takes the columns that `schema` has behind those of the table.
  void add_columns_of(const FileSchema& schema);
  // Gives a vector column its dimension, if `type` has one; refuses a second one.
  Status note_dimension(size_t column, const TypePtr& type);
  void set_files(TableFiles files);
  void note_id(RowId id);

  // `index` may be the number of segments, which adds one.
  void set_segment(size_t index, Segment segment);
  void add_segment(Segment segment) { set_segment(table_->segment_count(), std::move(segment)); }
  // With one allocation for all.
  void add_segments(std::vector<Segment> segments);
  // Takes away the segments of `source` and those behind them.
  void remove_segments(Segment::Source source);

  // Few rows are copied to the end of the last block, many are kept as they come.
  Status append_rows(std::span<const ArrayPtr> columns, int64_t rows, RowGroupIds ids, Segment::Source source);
  // The ids are those from `first_id` on, unless they are `listed`.
  Status append_rows(const Batches& batches, RowId first_id, Segment::Source source,
                     std::span<const RowId> listed = {});

  // `change_cells` and `delete_rows` pass over ids that the table does not hold, and return the highest of them, or 0.
  // Of two changes to one cell the later holds.
  Result<RowId> change_cells(const CellChanges& changes);
  Result<RowId> delete_rows(std::span<const RowId> ids);

  // Takes back the deletion of rows, whose ids ascend, where it is not yet a bit in the file.
  Status revive_rows(std::span<const RowId> ids);

  // All but the new rows.
  Status apply_to_stored_rows(const RowChanges& changes);
  // The new rows stay in memory.
  Status apply(const RowChanges& changes, RowId first_id, Segment::Source new_rows = Segment::Source::Memory);

 private:
  // The rows of one segment among some ids, and the place of each among those.
  struct Hits {
    Selection rows;
    Selection places;
  };

  void put(size_t index, std::shared_ptr<const Segment> shared);
  Result<RowId> change_segments(std::span<const RowId> ids, FunctionRef<Status(Segment&, const Hits&)> change);

  std::shared_ptr<TableSnapshot> table_;
};

}  // namespace corvane
