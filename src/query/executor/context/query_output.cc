#include "query/executor/context/query_output.h"

#include "data/array_value.h"
#include "data/concatenation.h"
#include "data/stream/batch_source.h"
#include "data/text_size.h"

namespace corvane {
namespace {

// What the long texts of dictionaries take when each row has its own. GROUP_CONCAT without GROUP BY puts one text on all rows,
// which may then need terabytes.
uint64_t bytes_of_repeated_texts(const Batches& batches) {
  constexpr uint64_t kLongText = 1024;
  uint64_t bytes = 0;
  for (const BatchPtr& batch : batches) {
    for (const ArrayPtr& column : batch->columns()) {
      const uint64_t texts = column->data()->dictionary ? text_size(*column) : 0;
      if (texts >= kLongText * column->length()) bytes += texts;
    }
  }
  return bytes;
}

}  // namespace

QueryOutput QueryOutput::affected(uint64_t rows) {
  static const SchemaPtr schema = arrow::schema({arrow::field("result", arrow::int64(), false)});
  QueryOutput output(schema, {});
  output.rows_affected_ = rows;
  return output;
}

Result<QueryOutput> QueryOutput::of_rows(const SchemaPtr& schema, const std::vector<std::vector<Value>>& rows) {
  arrow::ArrayVector columns;
  for (int column = 0; column < schema->num_fields(); ++column) {
    std::vector<Value> cells;
    for (const std::vector<Value>& row : rows) cells.push_back(row[column]);
    columns.push_back(TRY(array_of(schema->field(column)->type(), cells)));
  }
  return QueryOutput(make_batch(schema, std::ssize(rows), std::move(columns)));
}

Batches QueryOutput::batches() const {
  if (!rows_affected_) return batches_;
  return {make_batch(schema_, 1, {make_array(arrow::int64(), Vector<uint64_t>{*rows_affected_})})};
}

Result<BatchPtr> QueryOutput::into_record_batch() const {
  QueryMemoryBudget budget(query_memory_limit_from_env());
  TRY(MemoryReservation(budget).grow(bytes_of_repeated_texts(batches_)));
  return exported_as_one(*schema_, batches());
}

}  // namespace corvane
