#include "query/executor/plan/lateral_views.h"

namespace corvane {
namespace {

// What one row of `batch` holds in texts, but for the last column.
uint64_t long_bytes_of_row(const arrow::RecordBatch& batch, int64_t row) {
  uint64_t bytes = 0;
  for (int column = 0; column + 1 < batch.num_columns(); ++column) {
    const arrow::ArrayData& data = *batch.column_data(column);
    if (arrow::is_binary_like(data.type->id())) bytes += byte_size(*data.Slice(row, 1));
  }
  return bytes;
}

// The pieces of some rows, gathered until they fill a batch.
class Pieces {
 public:
  bool is_empty() const { return rows_.empty(); }
  // Each piece repeats the other columns of its row, which may be long texts.
  bool is_full() const { return std::ssize(rows_) >= kBatchRows || bytes_ >= kMostBytes; }

  Status add(uint32_t row, int64_t position, std::string_view piece, uint64_t bytes_of_row) {
    rows_.push_back(row);
    bytes_ += bytes_of_row;
    TRY(positions_.Append(position));
    return to_result(texts_.Append(piece));
  }

  Status add_null(uint32_t row) {
    rows_.push_back(row);
    TRY(positions_.AppendNull());
    return to_result(texts_.AppendNull());
  }

  // The columns of `input` but its last, then positions and pieces.
  Result<BatchPtr> finish(const arrow::RecordBatch& input, const SchemaPtr& schema) {
    const Selection rows = std::exchange(rows_, {});
    bytes_ = 0;
    arrow::ArrayVector columns;
    for (int column = 0; column + 1 < input.num_columns(); ++column) {
      columns.push_back(TRY(take(input.column(column), rows)));
    }
    columns.push_back(TRY(positions_.Finish()));
    columns.push_back(TRY(texts_.Finish()));
    return make_batch(schema, std::ssize(rows), std::move(columns));
  }

 private:
  static constexpr uint64_t kMostBytes = 4 << 20;

  Selection rows_;
  uint64_t bytes_ = 0;  // of the repeated texts
  arrow::Int64Builder positions_;
  arrow::StringBuilder texts_;
};

// The text is the last column of `batch`.
Status explode(const BatchPtr& batch, const SchemaPtr& schema, bool outer, BatchSink sink) {
  const ArrayPtr column = TRY(plain(batch->column(batch->num_columns() - 1)));
  const auto& texts = static_cast<const arrow::StringArray&>(*column);
  Pieces pieces;
  for (int64_t row = 0; row < texts.length(); ++row) {
    if (texts.IsNull(row)) {
      if (outer) TRY(pieces.add_null(row));
      continue;
    }
    std::string_view rest = texts.GetView(row);
    const uint64_t bytes_of_row = long_bytes_of_row(*batch, row);
    for (int64_t position = 0;; ++position) {
      const size_t end = rest.find('\0');
      TRY(pieces.add(row, position, rest.substr(0, end), bytes_of_row));
      if (pieces.is_full()) TRY(sink(TRY(pieces.finish(*batch, schema))));
      if (end == rest.npos) break;
      rest.remove_prefix(end + 1);
    }
  }
  return pieces.is_empty() ? Status() : sink(TRY(pieces.finish(*batch, schema)));
}

class Exploded final : public Relation {
 public:
  Exploded(RelationPtr input, Expression text, bool outer)
      : Relation(input->width() + 2),
        first_new_(input->width()),
        with_text_(extended(std::move(input), {std::move(text)})),
        outer_(outer) {}

  TypePtr type(int column) const override {
    return column < first_new_ ? with_text_->type(column) : column == first_new_ ? arrow::int64() : arrow::utf8();
  }

  bool has_one_content(const Columns& columns) const override {
    Columns read = {first_new_};
    std::ranges::copy_if(columns, std::back_inserter(read), [&](int column) { return column < first_new_; });
    return with_text_->has_one_content(read);
  }

  RowEstimate make_estimate(const Expressions& conditions) const override {
    constexpr double kPiecesOfText = 4;
    return guess_rows(kPiecesOfText * with_text_->estimate_rows({}), conditions.size());
  }

  Result<SourcePtr> open(RowRequest request) const override {
    Expressions early = take_conditions(request.conditions, [&](int column) { return column < first_new_; });
    return open_and_filter(width(), std::move(request), [&](const Columns& columns, RowBound) -> Result<SourcePtr> {
      InputColumns needed(with_text_->width());
      const int kept =
          static_cast<int>(std::ranges::count_if(columns, [&](int column) { return column < first_new_; }));
      Columns positions;
      for (const int column : columns) {
        positions.push_back(column < first_new_ ? needed.add(column) : kept + column - first_new_);
      }
      needed.add(first_new_);
      SourcePtr rows = TRY(with_text_->open({needed.columns(), std::move(early)}));
      SchemaPtr schema = TRY(rows->schema()->AddField(kept, arrow::field("", arrow::int64())));
      auto step = [schema, outer = outer_](const BatchPtr& batch, BatchSink sink) {
        return explode(batch, schema, outer, sink);
      };
      return pick(transform(std::move(rows), std::move(schema), std::move(step)), positions);
    });
  }

 private:
  int first_new_;
  RelationPtr with_text_;
  bool outer_;
};

// Opens `input` with the expressions of each block behind its columns, one block after the other.
SourcePtr read_for_each_block(const RelationPtr& input, std::span<const Expressions> blocks,
                              const RowRequest& request) {
  const size_t half = blocks.size() / 2;
  if (half > 0) {
    return chain(read_for_each_block(input, blocks.first(half), request),
                 read_for_each_block(input, blocks.subspan(half), request));
  }
  const RelationPtr block = extended(input, blocks[0]);
  return deferred(schema_of(request.columns, *block), [block, request] { return block->open(request); });
}

// Halves, so that the chain is no deeper than it has to be.
SourcePtr project_blocks(const RowsPtr& rows, std::span<const Expressions> blocks) {
  const size_t half = blocks.size() / 2;
  if (half == 0) return project(source_of(rows), blocks[0], Names(blocks[0].size()));
  return chain(project_blocks(rows, blocks.first(half)), project_blocks(rows, blocks.subspan(half)));
}

class Stacked final : public Relation {
 public:
  Stacked(RelationPtr input, std::vector<Expressions> blocks, QueryContext& context)
      : Relation(input->width() + std::ssize(blocks[0])),
        input_(std::move(input)),
        blocks_(std::move(blocks)),
        context_(context) {}

  TypePtr type(int column) const override {
    return column < input_->width() ? input_->type(column) : blocks_[0][column - input_->width()].type();
  }

  RowEstimate make_estimate(const Expressions& conditions) const override {
    return guess_rows(static_cast<double>(blocks_.size()) * input_->estimate_rows({}), conditions.size());
  }

  Result<SourcePtr> open(RowRequest request) const override {
    Expressions early = take_conditions(request.conditions, *input_);
    return open_and_filter(width(), std::move(request), [&](const Columns& columns, RowBound row_bound) {
      return open_rows(columns, std::move(early), row_bound);
    });
  }

 private:
  Result<SourcePtr> open_rows(const Columns& columns, Expressions conditions, RowBound row_bound) const {
    // To read the rows of a table once more takes no memory. With a random call, they might be others then.
    if (input_->table() && context_.random_calls == 0) {
      return read_for_each_block(input_, blocks_, {columns, std::move(conditions), row_bound});
    }
    InputColumns needed(input_->width());
    std::vector<Expressions> blocks(blocks_.size(), Expressions(columns.size()));
    for (size_t i = 0; i < columns.size(); ++i) {
      if (columns[i] < input_->width()) {
        needed.add(columns[i]);
        continue;
      }
      for (size_t block = 0; block < blocks.size(); ++block) {
        blocks[block][i] = needed.add(blocks_[block][columns[i] - input_->width()]);
      }
    }
    SourcePtr input = TRY(input_->open({needed.columns(), std::move(conditions), row_bound}));
    arrow::FieldVector fields;
    for (size_t i = 0; i < columns.size(); ++i) {
      if (columns[i] < input_->width()) {
        for (Expressions& block : blocks) block[i] = column_of(*input, needed.add(columns[i]));
      }
      fields.push_back(arrow::field("", blocks[0][i].type()));
    }
    auto read = [input = std::move(input), blocks = std::move(blocks), row_bound,
                 &context = context_]() -> Result<SourcePtr> {
      return project_blocks(TRY(collect_charged(*input, context, row_bound)), blocks);
    };
    return deferred(arrow::schema(std::move(fields)), std::move(read));
  }

  RelationPtr input_;
  std::vector<Expressions> blocks_;
  QueryContext& context_;
};

}  // namespace

RelationPtr stacked(RelationPtr input, std::vector<Expressions> blocks, QueryContext& context) {
  if (blocks.size() == 1) return extended(std::move(input), std::move(blocks[0]));
  return std::make_shared<Stacked>(std::move(input), std::move(blocks), context);
}

RelationPtr exploded(RelationPtr input, Expression text, bool outer) {
  return std::make_shared<Exploded>(std::move(input), std::move(text), outer);
}

}  // namespace corvane
