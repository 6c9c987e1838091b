// Rows as a caller gives them, and their conversion into rows of a table.
#pragma once

#include <variant>

#include "data/value.h"
#include "storage/row_changes.h"
#include "storage/rows/value_conversion.h"

namespace corvane {

// An array where the cells are of one kind already, else the cells one by one. Moved, never copied: like that of
// `Value`, a copy for which memory runs out would end the process.
using InputCells = std::variant<ArrayPtr, std::vector<Value>>;

struct InputColumn {
  std::string name;
  InputCells cells;
  // The rows that gave no value, ascending. Their cells are NULL, and they take the column's default.
  Selection omitted;
};

struct ColumnBatch {
  int64_t row_count = 0;  // stated, so that rows without columns count
  std::vector<InputColumn> columns;
};

struct CoerceOptions {
  bool add_columns = false;     // a name that the table lacks makes a new column; else it is an error
  bool name_rows = false;       // a message about a value says in which row it stands
  bool exact = false;           // an integer column refuses a float with a fraction; else it is cut
  bool nan_is_missing = false;  // columns that take texts take NaN for NULL
  bool from_file = false;       // then rows count from 1, and new columns keep their order
  bool replaces_rows = false;   // all that the table has
};

class TableSnapshot;

// New rows get an `_id` of their own, so a given one is dropped. That is for the numbers of rows which have been stored
// before: for a column of another type, as other databases keep their keys in `_id`, this fails.
Status check_row_ids(const arrow::DataType& type);

// `schema` and, behind its columns, those that only `batch` has, with the types that hold their values. Unless they are
// to `keep_order` they stand by kind and name, whatever the order of a dict's keys was.
Result<FileSchemaPtr> with_columns_of(const FileSchemaPtr& schema, const ColumnBatch& batch, bool keep_order = false);

// Converts and checks everything before anything changes: each value becomes one of its column's type or is refused
// as `UnfitValue`, defaults are filled in and companion vectors derived. The answer holds `schema` and `new_rows`.
Result<RowChanges> coerce(const TableSnapshot& table, const ColumnBatch& batch, const CoerceOptions& options = {});

// Converts the batches of one statement. They share one reading of the clock, and the columns and vector dimensions
// that earlier batches brought hold for later ones. Where no other row is left, vectors may have a new dimension.
class Coercion {
 public:
  Coercion(const TableSnapshot& table, const CoerceOptions& options);

  Result<BatchPtr> convert(const ColumnBatch& batch);
  const FileSchemaPtr& schema() const { return schema_; }

 private:
  Result<BatchPtr> convert_rows(const ColumnBatch& batch);
  // For each column of the schema, the one of `batch` that names it, or null.
  Result<std::vector<const InputColumn*>> match_columns(const ColumnBatch& batch);

  FileSchemaPtr schema_;
  SchemaPtr row_schema_;  // of the converted rows
  CoerceOptions options_;
  ConversionRules rules_;
  int64_t now_;
  bool may_forget_dimensions_;
};

// Converts changed cells: `batch` has one row for each id. The companions of a changed vector change with it. Of the
// options, `exact` and `nan_is_missing` count.
Result<CellChanges> coerce_changes(const TableSnapshot& table, RowIds ids, const ColumnBatch& batch,
                                   const CoerceOptions& options = {});

}  // namespace corvane
