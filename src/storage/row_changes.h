// What one write does to one table, converted to the types of its columns.
#pragma once

#include "data/arrays.h"
#include "storage/schema.h"

namespace corvane {

// Counts from 1. Never given twice in the life of a table, but with gaps, and rows may come to show in another order.
using RowId = uint64_t;
using RowIds = Vector<RowId>;

enum class DurabilityLevel : uint8_t { Fast, Safe, Max };

// New values for some columns of some live rows.
struct CellChanges {
  RowIds ids;                   // each once
  std::vector<size_t> columns;  // positions in the schema
  arrow::ArrayVector values;    // one for each of `columns`, one row for each id
};

struct RowChanges {
  // The table's schema, or that with further columns behind it when the write brings some.
  FileSchemaPtr schema;
  // Every column of `schema`, without `_id`; blobs as their content. Ids are given when the rows are written.
  Batches new_rows;
  // A row stands in at most one of these and `deleted`.
  std::vector<CellChanges> changed;
  RowIds deleted;  // live rows, each once
  RowIds new_ids;  // ascending, of `new_rows`, if a transaction has given them; else they follow one another
};

}  // namespace corvane
