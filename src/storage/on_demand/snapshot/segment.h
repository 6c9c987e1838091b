// A run of a table's rows that is read as one: a row group of the file, or a block of rows in memory.
#pragma once

#include <optional>
#include <span>

#include "storage/on_demand/format/row_group.h"
#include "storage/on_demand/format/row_group_writer.h"
#include "storage/on_demand/snapshot/overlay.h"
#include "storage/on_demand/snapshot/row_block.h"

namespace corvane {

// One bit for each row of a segment, least significant first; a set bit is a deleted row.
struct DeletionBits {
  std::vector<uint8_t> bytes;  // padded with zeros to a multiple of 8
  uint32_t count = 0;

  static size_t byte_size(uint32_t rows) { return (size_t{rows} + 63) / 64 * 8; }

  explicit DeletionBits(uint32_t rows) : bytes(byte_size(rows)) {}
  // After `bytes` was changed.
  void recount();
  bool test(uint32_t row) const { return bytes[row / 8] >> (row % 8) & 1; }
  void set(uint32_t row) {
    count += !test(row);
    bytes[row / 8] |= 1 << (row % 8);
  }
};
using DeletionBitsPtr = std::shared_ptr<const DeletionBits>;

// Stored rows with the deletions and cell changes that lie over them. A snapshot holds its segments as constants; the
// next one changes copies, which are cheap. Columns are numbered as in the table's Arrow schema: `_id` is 0.
class Segment {
 public:
  // In the order in which they stand in a table. Those of a `Draft` are yet to be written, if they ever are.
  enum class Source : uint8_t { RowGroup, SideFile, Memory, Draft };

  explicit Segment(RowGroupPtr group);
  // `block` has the table's columns without `_id`.
  Segment(RowBlock block, RowId first_id, Source source);
  // A block that is yet to be appended to.
  explicit Segment(Source source) : source_(source) {}

  Source source() const { return source_; }

  // Deleted ones included; in a snapshot never 0.
  uint32_t rows() const { return rows_; }
  uint32_t deleted_rows() const { return deleted_ ? deleted_->count : 0; }
  uint32_t live_rows() const { return rows_ - deleted_rows(); }
  // Null when no row is deleted.
  const uint8_t* deletion_bits() const { return deleted_ ? deleted_->bytes.data() : nullptr; }
  bool is_deleted(uint32_t row) const { return deleted_ && deleted_->test(row); }

  RowId min_id() const { return min_id_; }
  RowId max_id() const { return max_id_; }
  // Of a block; row groups are written in order.
  bool has_unordered_ids() const { return !rows_by_id_.empty(); }
  // Segments of one origin are states of the same rows, of which a later one may have more.
  const void* origin() const { return group_ ? group_.get() : block_.origin(); }
  // The rows in which two states may differ, for one has deleted them, has other values in `columns`, or lacks them.
  Selection rows_changed_since(const Segment& earlier, std::span<const int> columns) const;

  // The row with this id, deleted or not.
  Result<std::optional<uint32_t>> find(RowId id) const;
  // Whether that is always the row at the id's distance from `min_id`.
  Result<bool> has_consecutive_ids() const;

  // The cells of `rows` (in any order, deleted or not) with the changes laid over. `type` is the column's in the table:
  // a column that the segment lacks is NULLs of it. Text may be dictionary-encoded. Blobs come as cells, see
  // `resolve_blobs`.
  Result<ArrayPtr> column(int column, const TypePtr& type, RowChoice rows) const;
  // Whether so many consecutive rows have more text in a column than `column` should return at once.
  Result<bool> is_too_long(int column, uint32_t first, uint32_t count) const;
  // One cell, where it lies. `view` is that of `group()`; the caller holds it for as long as it needs the cell.
  Result<Cell> cell(const RowGroupView* view, int column, uint32_t row) const;

  // The stored form, for whoever can do better than `column`. It and the zone maps say nothing about a column that
  // `has_changes`.
  bool has_changes(int column) const { return overlay_.changes(column); }
  // All snapshots that have this row group share the object. Null for a block.
  const RowGroupPtr& group() const { return group_; }
  const Overlay& overlay() const { return overlay_; }

  // For those who write the table.

  // What the stored rows take, in the file or in memory.
  uint64_t byte_size() const { return group_ ? group_->entry().length : block_.byte_size(); }
  const DeletionBitsPtr& deleted() const { return deleted_; }
  // The deletions that stand as bits in the table file.
  const DeletionBitsPtr& marked() const { return marked_; }
  uint32_t unmarked_rows() const { return deleted_rows() - (marked_ ? marked_->count : 0); }
  // Whether it has deletions or changes that only the delta store can remember.
  bool has_pending() const { return unmarked_rows() > 0 || !overlay_.empty(); }

  // Takes `bits` for those of the table file; the other deletions stay.
  void set_marked(DeletionBitsPtr bits);
  // Deletes a row whose bit has been set in the table file.
  void mark(uint32_t row);
  void delete_rows(RowSpan rows);
  // Takes back the deletions that are not marked, of the sorted `ids`.
  Status revive(std::span<const RowId> ids);
  Status change_cells(int column, RowSpan rows, const ArrayPtr& values);
  // Back to what the table file and the side file say.
  void forget_pending();
  // Whether adding a row to the block costs little more than that row. After a rollback, it may have to be copied.
  bool can_grow() const {
    constexpr uint32_t kFewRows = crossover(1024);
    return !block_.repeats_long_texts() && (rows_ <= kFewRows || !block_.has_successor());
  }
  // Adds rows to a block.
  Status append(std::span<const ArrayPtr> columns, uint32_t rows, RowGroupIds ids);

 private:
  Result<ArrayPtr> stored_column(int column, const TypePtr& type, RowChoice rows) const;
  ArrayPtr block_ids(RowChoice rows) const;
  Status add_ids(RowGroupIds ids, uint32_t count);
  void sort_added_rows();

  RowGroupPtr group_;
  RowBlock block_;
  RowBlock ids_;  // of a block; empty while they are consecutive
  // Of a block whose ids don't ascend: its rows in pieces, each longer than the next and in the order of its ids.
  std::vector<std::shared_ptr<const Selection>> rows_by_id_;
  DeletionBitsPtr deleted_;
  DeletionBitsPtr marked_;
  Overlay overlay_;
  RowId min_id_ = 0;
  RowId max_id_ = 0;
  uint32_t rows_ = 0;
  Source source_;
};

}  // namespace corvane
