// The changed cells of one segment, and how they are laid over its stored columns.
#pragma once

#include "data/bitmap.h"
#include "storage/on_demand/format/row_choice.h"
#include "storage/on_demand/snapshot/row_block.h"

namespace corvane {

// For each column a log of (row, value) in which a later entry wins. Copies share their logs, so one more change
// costs the same however many there are.
class Overlay {
 public:
  struct Cells {
    Selection rows;  // ascending
    ArrayPtr values;
  };

  bool empty() const { return logs_.empty(); }
  bool changes(int column) const { return find(column) != nullptr; }
  std::vector<int> columns() const;
  // The changes of one column alone.
  Overlay of(int column) const;
  // The most changes recorded for one column, among them some that later ones have replaced.
  uint32_t longest_log() const;

  // About how much memory the changes take.
  uint64_t byte_size() const;

  Status record(int column, RowSpan rows, const ArrayPtr& values);

  // `stored` holds the stored cells of `rows`.
  Result<ArrayPtr> lay_over(int column, const ArrayPtr& stored, RowChoice rows) const;

  // How many bytes of text `lay_over` may add to some consecutive rows.
  uint64_t text_size(int column, uint32_t first, uint32_t count) const;

  // `nullopt` where the cell is as it is stored.
  std::optional<Cell> cell(int column, uint32_t row) const;

  // Adds the rows in which a column may have other values than with `earlier`, in no order and perhaps repeatedly.
  void add_rows_changed_since(const Overlay& earlier, int column, Selection& rows) const;

  // The changes to `count` rows from `first` on, counted from there, in the order in which they were made: of two to
  // one row the later holds.
  Result<Cells> changes_in(int column, uint32_t first, uint32_t count) const;

  // The changed cells among `count` rows from `first` on, if they are at least three quarters of them.
  struct Replacement {
    Bitmap rows;
    ArrayPtr values;  // the present one for each set bit
  };
  Result<std::optional<Replacement>> replacement(int column, uint32_t first, uint32_t count) const;

  // The present value of each changed cell of a column that has some.
  Result<Cells> cells(int column) const;
  // The same values in no order, in a fraction of the time.
  Result<ArrayPtr> present_values(int column) const;

 private:
  struct Log {
    int column;
    uint32_t tidy_length;  // when it last held each cell once
    RowBlock entries;      // the row as UInt32, then the value
    uint64_t tidy_bytes;
  };

  const Log* find(int column) const;
  Result<ArrayPtr> values_at(int column, const Selection& entries) const;

  std::vector<Log> logs_;
};

}  // namespace corvane
