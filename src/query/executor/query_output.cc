#include "query/executor/query_output.h"

#include "base/parallel.h"
#include "data/array_value.h"

namespace corvane {

QueryOutput QueryOutput::affected(uint64_t rows) {
  static const SchemaPtr schema = arrow::schema({arrow::field("result", arrow::int64(), false)});
  QueryOutput output(schema, {});
  output.rows_affected_ = rows;
  return output;
}

Batches QueryOutput::batches() const {
  if (!rows_affected_) return batches_;
  return {make_batch(schema_, 1, {make_array(arrow::int64(), Vector<uint64_t>{*rows_affected_})})};
}

Result<BatchPtr> QueryOutput::into_record_batch() const {
  Batches pieces = batches();
  TRY(parallel_for(pieces.size(), [&](size_t piece) -> Status {
    pieces[piece] = TRY(exported(pieces[piece]));
    return {};
  }));
  return concatenate(exported_schema(*schema_), pieces);
}

}  // namespace corvane
