// The answer to one statement.
#pragma once

#include "data/arrays.h"
#include "data/value.h"

namespace corvane {

// Rows under a schema, or the number of rows that a statement changed.
class QueryOutput {
 public:
  QueryOutput(SchemaPtr schema, Batches batches) : schema_(std::move(schema)), batches_(std::move(batches)) {}
  explicit QueryOutput(BatchPtr batch) : schema_(batch->schema()), batches_{std::move(batch)} {}

  // To whoever wants rows, a count is one row with the column "result".
  static QueryOutput affected(uint64_t rows);

  // A few rows, of values that have the types of `schema`.
  static Result<QueryOutput> of_rows(const SchemaPtr& schema, const std::vector<std::vector<Value>>& rows);

  std::optional<uint64_t> rows_affected() const { return rows_affected_; }
  const SchemaPtr& schema() const { return schema_; }
  // In the engine's own kinds: text may be coded, vectors are as stored.
  Batches batches() const;

  // All rows in one batch, as callers outside the engine get them.
  Result<BatchPtr> into_record_batch() const;

 private:
  SchemaPtr schema_;
  Batches batches_;
  std::optional<uint64_t> rows_affected_;
};

}  // namespace corvane
