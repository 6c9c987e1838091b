#include "query/executor/operators/distinct.h"

#include "base/parallel.h"
#include "data/keys/row_keys.h"
#include "data/stream/wave_reader.h"

namespace corvane {
namespace {

class FirstRows {
 public:
  FirstRows(SourcePtr input, std::vector<int> key_columns, bool may_repeat, QueryContext& context)
      : key_columns_(std::move(key_columns)),
        may_repeat_(may_repeat),
        keys_(key_types(*input->schema())),
        input_(std::move(input), context) {
    keys_->charge_to(context.budget);
  }

  Result<std::optional<Batches>> next_wave() {
    std::optional<Batches> wave = TRY(input_.next_wave());
    if (!wave || !keys_) return wave;
    Batches& batches = *wave;
    std::vector<arrow::ArrayVector> columns(batches.size());
    for (size_t i = 0; i < batches.size(); ++i) {
      for (const int column : key_columns_) columns[i].push_back(batches[i]->column(column));
    }
    const std::vector<KeyBatch> keyed = TRY(keys_->insert_all(columns));
    rows_ += count_rows(batches);
    TRY(parallel_for(batches.size(), [&](size_t i) -> Status {
      const Selection& rows = keyed[i].first_rows;
      if (std::ssize(rows) < batches[i]->num_rows()) batches[i] = rows.empty() ? nullptr : TRY(take(batches[i], rows));
      return {};
    }));
    std::erase(batches, nullptr);
    if (may_repeat_ && rows_ > kBatchRows && keys_->size() > rows_ / 2) keys_.reset();
    return wave;
  }

 private:
  std::vector<TypePtr> key_types(const arrow::Schema& schema) const {
    std::vector<TypePtr> types;
    for (const int column : key_columns_) types.push_back(schema.field(column)->type());
    return types;
  }

  const std::vector<int> key_columns_;
  const bool may_repeat_;
  std::optional<RowKeys> keys_;  // nothing once repeated rows are let through
  size_t rows_ = 0;
  WaveReader input_;
};

SourcePtr first_rows(SourcePtr input, std::vector<int> key_columns, bool may_repeat, QueryContext& context) {
  const SchemaPtr schema = input->schema();
  auto rows = std::make_unique<FirstRows>(std::move(input), std::move(key_columns), may_repeat, context);
  return from_waves(schema, [rows = std::move(rows)] { return rows->next_wave(); });
}

}  // namespace

SourcePtr distinct(SourcePtr input, std::vector<int> key_columns, QueryContext& context) {
  return first_rows(std::move(input), std::move(key_columns), false, context);
}

SourcePtr with_few_repeats(SourcePtr input, QueryContext& context) {
  std::vector<int> all_columns(input->schema()->num_fields());
  std::iota(all_columns.begin(), all_columns.end(), 0);
  return first_rows(std::move(input), std::move(all_columns), true, context);
}

}  // namespace corvane
