// What `gather` and `scan` share.
#pragma once

#include "storage/on_demand/snapshot/snapshot.h"

namespace corvane {

// The fields of `columns`, in that order.
SchemaPtr projected_schema(const TableSnapshot& table, std::span<const int> columns);

// How long batches of these columns are: a multiple of 64, so that morsels begin at whole words of bitmaps and packed
// integers.
uint32_t rows_per_batch(const TableSnapshot& table, std::span<const int> columns);

inline bool is_blob_column(const TableSnapshot& table, int column) {
  return column > 0 && table.schema()->columns[column - 1].type == ColumnType::Blob;
}

// The columns of `gather`.
Result<arrow::ArrayVector> gather_columns(const TableSnapshot& table, std::span<const RowPosition> positions,
                                          std::span<const int> columns);

}  // namespace corvane
