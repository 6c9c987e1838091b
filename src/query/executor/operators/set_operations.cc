#include "query/executor/operators/set_operations.h"

#include "data/bitmap.h"
#include "data/common_type.h"
#include "data/keys/row_keys.h"
#include "data/stream/wave_reader.h"

namespace corvane {
namespace {

Result<std::shared_ptr<const RowKeys>> read_row_set(SourcePtr input, QueryContext& context) {
  std::vector<TypePtr> types;
  for (const auto& field : input->schema()->fields()) types.push_back(field->type());
  const auto set = std::make_shared<RowKeys>(std::move(types));
  set->charge_to(context.budget);
  WaveReader reader(std::move(input), context);
  while (const std::optional<Batches> wave = TRY(reader.next_wave())) {
    std::vector<arrow::ArrayVector> columns;
    for (const BatchPtr& batch : *wave) columns.push_back(batch->columns());
    TRY(set->insert_all(columns));
  }
  TRY(set->prepare_to_find());
  return set;
}

// The rows of `left` that `right` has, or those that it has not.
SourcePtr by_membership(SourcePtr left, SourcePtr right, bool wanted, QueryContext& context) {
  const SchemaPtr schema = left->schema();
  return deferred(
      schema, [=, left = std::move(left), right = std::move(right), &context]() mutable -> Result<SourcePtr> {
        const std::shared_ptr<const RowKeys> set = TRY(read_row_set(std::move(right), context));
        return transform(std::move(left), schema, [set, wanted](const BatchPtr& batch, BatchSink sink) -> Status {
          const Selection numbers = TRY(set->find(batch->columns()));
          const Selection rows =
              Bitmap::from(numbers.size(), [&](size_t row) { return (numbers[row] != kNoKey) == wanted; }).rows();
          if (rows.empty()) return {};
          return sink(rows.size() == numbers.size() ? batch : TRY(take(batch, rows)));
        });
      });
}

}  // namespace

Result<SchemaPtr> common_schema(const arrow::Schema& left, const arrow::Schema& right) {
  if (left.num_fields() != right.num_fields()) return invalid_data("Set operation requires same number of columns");
  arrow::FieldVector fields;
  for (int i = 0; i < left.num_fields(); ++i) {
    const TypePtr &ours = left.field(i)->type(), &theirs = right.field(i)->type();
    TypePtr type = common_type(ours, theirs);
    const bool mixes_times =
        arrow::is_temporal(ours->id()) && arrow::is_temporal(theirs->id()) && !ours->Equals(theirs);
    if (!type || mixes_times) {
      return invalid_data("Set operation cannot combine ", type_name(*ours, *theirs), " and ",
                          type_name(*theirs, *ours), " in column '", left.field(i)->name(), "'");
    }
    fields.push_back(arrow::field(left.field(i)->name(), std::move(type)));
  }
  return arrow::schema(std::move(fields));
}

SourcePtr widen(SourcePtr input, SchemaPtr schema) {
  if (input->schema()->Equals(*schema)) return input;
  return transform(std::move(input), schema, [schema](const BatchPtr& batch, BatchSink sink) -> Status {
    arrow::ArrayVector columns;
    for (int i = 0; i < schema->num_fields(); ++i) {
      columns.push_back(TRY(widen(batch->column(i), schema->field(i)->type())));
    }
    return sink(make_batch(schema, batch->num_rows(), std::move(columns)));
  });
}

SourcePtr set_operation(SourcePtr left, SourcePtr right, SetOperation operation, QueryContext& context) {
  if (operation != SetOperation::Union) {
    return by_membership(std::move(left), std::move(right), operation == SetOperation::Intersect, context);
  }
  SourcePtr renamed = widen(std::move(right), left->schema());
  return chain(std::move(left), std::move(renamed));
}

}  // namespace corvane
