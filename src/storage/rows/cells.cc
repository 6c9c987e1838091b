#include "storage/rows/cells.h"

#include <numeric>

#include "data/vector_codec.h"
#include "storage/on_demand/mmap_scan/scan.h"

namespace corvane {

Result<arrow::ArrayVector> stored_cells(const TableSnapshot& table, std::span<const RowId> ids,
                                        const ColumnPositions& columns) {
  std::vector<int> fields;
  for (const size_t column : columns) fields.push_back(column + 1);
  return TRY(gather(table, TRY(locate(table, ids)), fields))->columns();
}

Result<arrow::ArrayVector> finished_cells(const TableSnapshot& table, const CellChanges& changed,
                                          const ColumnPositions& columns) {
  arrow::ArrayVector cells;
  for (const size_t column : columns) {
    const auto written = std::ranges::find(changed.columns, column);
    cells.push_back(written != changed.columns.end() ? changed.values[written - changed.columns.begin()]
                                                     : TRY(stored_cells(table, changed.ids, {column}))[0]);
  }
  return cells;
}

arrow::ArrayVector columns_of(const arrow::RecordBatch& rows, const ColumnPositions& columns) {
  arrow::ArrayVector cells;
  for (const size_t column : columns) cells.push_back(rows.column(column));
  return cells;
}

bool touches(const CellChanges& changed, const ColumnPositions& columns) {
  return std::ranges::find_first_of(changed.columns, columns) != changed.columns.end();
}

RowIds ids_of_new_rows(const RowChanges& changes, RowId first_id) {
  if (!changes.new_ids.empty()) return changes.new_ids;
  RowIds ids(count_rows(changes.new_rows));
  std::iota(ids.begin(), ids.end(), first_id);
  return ids;
}

uint64_t rows_of(const RowChanges& changes) {
  uint64_t rows = count_rows(changes.new_rows) + changes.deleted.size();
  for (const CellChanges& changed : changes.changed) rows += changed.ids.size();
  return rows;
}

Result<std::optional<int64_t>> first_difference(const ArrayPtr& a, const ArrayPtr& b) {
  const ArrayPtr left = TRY(plain(a)), right = TRY(plain(b));
  const auto options = arrow::EqualOptions().nans_equal(true).signed_zeros_equal(false);
  if (left->Equals(*right, options)) return std::nullopt;
  for (int64_t row = 0; row < left->length(); ++row) {
    // A vector column changes its type with its first vector.
    if (left->IsNull(row) && right->IsNull(row)) continue;
    if (!left->RangeEquals(row, row + 1, row, *right, options)) return row;
  }
  return std::nullopt;
}

Result<CellChanges> without_recoding(const TableSnapshot& table, CellChanges changed) {
  for (size_t i = 0; i < changed.columns.size(); ++i) {
    ArrayPtr& values = changed.values[i];
    const TypePtr type = values->type();
    const VectorType* vector = as_vector_type(*type);
    if (!vector || vector->codec() < VectorCodec::TurboQuant2) continue;
    const ArrayPtr stored = TRY(stored_cells(table, changed.ids, {changed.columns[i]}))[0];
    if (!stored->type()->Equals(*type)) continue;
    const ArrayPtr read = TRY(recode_vectors(stored, VectorCodec::Float32));
    const ArrayPtr written_back = TRY(recode_vectors(read, vector->codec()));
    Selection places(values->length());
    for (uint32_t row = 0; row < places.size(); ++row) {
      const bool is_read_back = values->IsValid(row) && values->RangeEquals(row, row + 1, row, *written_back);
      places[row] = is_read_back ? values->length() + row : row;
    }
    values = TRY(take(TRY(concatenate(type, {values, stored})), places));
  }
  return changed;
}

bool is_companion(const FileSchema& schema, std::string_view column) {
  return std::ranges::find(schema.derivations, column, &VectorDerivation::target) != schema.derivations.end();
}

}  // namespace corvane
