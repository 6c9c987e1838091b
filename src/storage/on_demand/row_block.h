// Rows in memory that gather one by one and are Arrow arrays at every moment.
#pragma once

#include <memory>

#include "data/arrays.h"

namespace corvane {

// The first rows of columns that only grow. A block never changes: `appended` gives another, which writes behind the
// rows that this one counts and shares them. So adding a row costs that row, and reading costs nothing. Of two blocks
// that are appended to the same one, the second gets a copy.
class RowBlock {
 public:
  RowBlock() = default;
  // Keeps the arrays as they are.
  RowBlock(arrow::ArrayVector columns, uint32_t rows);

  uint32_t rows() const { return rows_; }
  size_t column_count() const;
  const TypePtr& type(size_t column) const;
  ArrayPtr column(size_t column) const;
  // About how much memory the rows take.
  uint64_t byte_size() const;

  // The values of a fixed-width column.
  template <class T>
  std::span<const T> values(size_t column) const {
    return {static_cast<const T*>(first_value(column, sizeof(T))), rows_};
  }

  // This block and `rows` more. Unless it is empty, `columns` has its number of columns and their logical types.
  Result<RowBlock> appended(std::span<const ArrayPtr> columns, uint32_t rows) const;

 private:
  struct Storage;

  const void* first_value(size_t column, size_t width) const;

  std::shared_ptr<Storage> storage_;
  uint32_t rows_ = 0;
};

}  // namespace corvane
