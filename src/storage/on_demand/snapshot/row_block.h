// Rows in memory that gather one by one and are Arrow arrays at every moment.
#pragma once

#include <memory>

#include "data/cell.h"

namespace corvane {

// Whether a column of this type can only be NULL: bare NULLs, or vectors that have no dimension yet.
inline bool is_valueless(const arrow::DataType& type) {
  const VectorType* vector = as_vector_type(type);
  return vector ? vector->dimension() == 0 : type.id() == arrow::Type::NA;
}

// The first rows of columns that only grow. A block never changes: `appended` gives another, which writes behind the
// rows that this one counts and shares them. So adding a row costs that row, and reading costs nothing. Of two blocks
// that are appended to the same one, the second gets a copy.
class RowBlock {
 public:
  RowBlock() = default;
  // Keeps the arrays as they are.
  RowBlock(std::span<const ArrayPtr> columns, uint32_t rows);

  uint32_t rows() const { return rows_; }
  // Blocks of one origin begin with the same rows. One that was copied has another.
  const void* origin() const { return storage_.get(); }
  // Null for a column that the block lacks, or that `is_valueless`.
  ArrayPtr column(size_t column) const;
  Cell cell(size_t column, uint32_t row) const;
  // About how much memory the rows take.
  uint64_t byte_size() const;
  static uint64_t byte_size(std::span<const ArrayPtr> columns);
  // Whether it keeps long texts dictionary-encoded, as many rows name them. Then `appended` copies the whole block.
  bool repeats_long_texts() const;
  // Whether the place behind its rows is taken, so that `appended` copies them.
  bool has_successor() const;

  // The values of a fixed-width column.
  template <class T>
  std::span<const T> values(size_t column) const {
    return {static_cast<const T*>(first_value(column, sizeof(T))), rows_};
  }

  // This block and `rows` more. A column that has values on both sides has one logical type; where one side lacks
  // it, it is NULL there.
  Result<RowBlock> appended(std::span<const ArrayPtr> columns, uint32_t rows) const;

 private:
  struct Storage;

  Result<RowBlock> joined(std::span<const ArrayPtr> columns, uint32_t rows) const;

  const void* first_value(size_t column, size_t width) const;

  std::shared_ptr<Storage> storage_;
  uint32_t rows_ = 0;
};

}  // namespace corvane
