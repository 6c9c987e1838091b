#include "query/executor/relation.h"

#include <numeric>

namespace corvane {
namespace {

bool is_identity(const Columns& positions, int width) {
  return std::ranges::equal(positions, std::views::iota(0, width));
}

Columns first_positions(size_t count) {
  Columns positions(count);
  std::iota(positions.begin(), positions.end(), 0);
  return positions;
}

class Scanned final : public Relation {
 public:
  Scanned(int width, Scanner scanner) : Relation(width), scanner_(std::move(scanner)) {}

  Result<SourcePtr> open(RowRequest request) const override {
    RowFilter filter =
        request.conditions.empty() ? RowFilter() : to_row_filter(Expression::all_of(std::move(request.conditions)));
    return scanner_({std::move(request.columns), std::move(filter), request.row_bound});
  }

 private:
  Scanner scanner_;
};

class Held final : public Relation {
 public:
  explicit Held(std::shared_ptr<const HeldRows> rows) : Relation(rows->schema->num_fields()), rows_(std::move(rows)) {}

  Result<SourcePtr> open(RowRequest request) const override {
    return open_and_filter(width(), std::move(request), [&](const Columns& columns, RowBound) -> Result<SourcePtr> {
      const auto keep_charged = [rows = rows_](const BatchPtr& batch, BatchSink sink) { return sink(batch); };
      return pick(transform(source_of(rows_->schema, rows_->batches), rows_->schema, keep_charged), columns);
    });
  }

 private:
  std::shared_ptr<const HeldRows> rows_;
};

class Filtered final : public Relation {
 public:
  Filtered(RelationPtr input, Expressions conditions)
      : Relation(input->width()), input_(std::move(input)), conditions_(std::move(conditions)) {}

  Result<SourcePtr> open(RowRequest request) const override {
    request.conditions.insert(request.conditions.begin(), conditions_.begin(), conditions_.end());
    return input_->open(std::move(request));
  }

 private:
  RelationPtr input_;
  Expressions conditions_;
};

class Extended final : public Relation {
 public:
  Extended(RelationPtr input, Expressions expressions)
      : Relation(input->width() + std::ssize(expressions)),
        input_(std::move(input)),
        expressions_(std::move(expressions)) {}

  Result<SourcePtr> open(RowRequest request) const override {
    Expressions early = take_leading_conditions(request.conditions, input_->width());
    if (request.conditions.empty()) return open_unfiltered({request.columns, std::move(early), request.row_bound});

    // What the conditions don't read is computed only for the rows that pass: for the others it might fail.
    InputColumns tested(width());
    Expression predicate = tested.add(Expression::all_of(std::move(request.conditions)));
    const Columns computed_early = tested.columns();
    Expressions late;
    for (const int column : request.columns) {
      if (is_computed(column) && std::ranges::count(computed_early, column) == 0) {
        late.push_back(tested.add(expression_of(column)));
      } else {
        tested.add(column);
        late.emplace_back();
      }
    }
    SourcePtr rows = filter(TRY(open_unfiltered({tested.columns(), std::move(early)})), std::move(predicate));
    return compute(std::move(rows), request.columns, tested, std::move(late), computed_early);
  }
