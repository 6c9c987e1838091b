#include "query/executor/plan/relation.h"

#include <ranges>

namespace corvane {
namespace {

bool is_identity(const Columns& positions, int width) {
  return std::ranges::equal(positions, std::views::iota(0, width));
}

class Scanned final : public Relation {
 public:
  Scanned(int width, Scanner scanner) : Relation(width), scanner_(std::move(scanner)) {}

  Result<SourcePtr> open(RowRequest request) const override {
    std::vector<ScanPredicate> tests;
    std::ranges::transform(request.conditions, std::back_inserter(tests), to_scan_predicate);
    return scanner_({std::move(request.columns), ScanPredicate::all_of(std::move(tests)), request.row_bound});
  }

 private:
  Scanner scanner_;
};

class InMemory final : public Relation {
 public:
  explicit InMemory(RowsPtr rows) : Relation(rows->schema->num_fields()), rows_(std::move(rows)) {}

  Result<SourcePtr> open(RowRequest request) const override {
    return open_and_filter(width(), std::move(request), [&](const Columns& columns, RowBound) -> Result<SourcePtr> {
      return pick(source_of(rows_), columns);
    });
  }

 private:
  RowsPtr rows_;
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
    Expressions early = take_leading_conditions(request.conditions, *input_);
    if (request.conditions.empty()) {
      return compute(request.columns, InputColumns(input_->width()), [&](const Columns& columns) {
        return input_->open({columns, std::move(early), request.row_bound});
      });
    }
    // What the conditions don't read is computed only for the rows that pass: for the others it might fail.
    InputColumns tested(width());
    Expression predicate = tested.add(Expression::all_of(std::move(request.conditions)));
    return compute(request.columns, std::move(tested), [&](const Columns& columns) -> Result<SourcePtr> {
      SourcePtr rows = TRY(compute(columns, InputColumns(input_->width()), [&](const Columns& read) {
        return input_->open({read, std::move(early)});
      }));
      return filter(std::move(rows), std::move(predicate));
    });
  }

 private:
  // The columns `wanted`, over the rows that `open_input` gives. Those that `given` has already are not computed again.
  Result<SourcePtr> compute(const Columns& wanted, InputColumns given,
                            FunctionRef<Result<SourcePtr>(const Columns&)> open_input) const {
    std::vector<std::variant<int, Expression>> outputs;
    Columns positions;
    for (const int column : wanted) {
      if (column >= input_->width() && !given.has(column)) {
        outputs.emplace_back(given.add(expressions_[column - input_->width()]));
      } else {
        outputs.emplace_back(positions.emplace_back(given.add(column)));
      }
    }
    SourcePtr rows = TRY(open_input(given.columns()));
    if (positions.size() == wanted.size()) return pick(std::move(rows), positions);
    Expressions expressions;
    for (auto& output : outputs) {
      const int* position = std::get_if<int>(&output);
      expressions.push_back(position ? column_of(*rows, *position) : std::get<Expression>(std::move(output)));
    }
    return project(std::move(rows), std::move(expressions), Names(wanted.size()));
  }

  RelationPtr input_;
  Expressions expressions_;
};

}  // namespace

int InputColumns::add(int column) {
  if (!has(column)) {
    positions_[column] = static_cast<int>(columns_.size());
    columns_.push_back(column);
  }
  return positions_[column];
}

Columns InputColumns::add(const Columns& columns) {
  Columns positions;
  positions.reserve(columns.size());
  for (const int column : columns) positions.push_back(add(column));
  return positions;
}

Expression InputColumns::add(const Expression& expression) {
  for (const int column : expression.columns()) add(column);
  return expression.remapped(positions_);
}

Expression column_of(const BatchSource& source, int position) {
  return Expression::column(position, source.schema()->field(position)->type());
}

SourcePtr pick(SourcePtr input, const Columns& positions) {
  if (is_identity(positions, input->schema()->num_fields())) return input;
  arrow::FieldVector fields;
  for (const int position : positions) fields.push_back(input->schema()->field(position));
  return pick(std::move(input), positions, arrow::schema(std::move(fields)));
}

SourcePtr pick(SourcePtr input, Columns positions, SchemaPtr schema) {
  auto step = [positions = std::move(positions), schema](const BatchPtr& batch, BatchSink sink) {
    arrow::ArrayVector columns;
    columns.reserve(positions.size());
    for (const int position : positions) columns.push_back(batch->column(position));
    return sink(make_batch(schema, batch->num_rows(), std::move(columns)));
  };
  return transform(std::move(input), std::move(schema), std::move(step));
}

Result<SourcePtr> open_and_filter(int width, RowRequest request, OpenRows open) {
  if (request.conditions.empty()) return open(request.columns, request.row_bound);
  InputColumns needed(width);
  const Columns positions = needed.add(request.columns);
  Expression predicate = needed.add(Expression::all_of(std::move(request.conditions)));
  SourcePtr rows = TRY(open(needed.columns(), {}));
  return pick(filter(std::move(rows), std::move(predicate)), positions);
}

Expressions take_leading_conditions(Expressions& conditions, const Relation& input) {
  return take_leading_conditions(conditions, [&](int column) { return column < input.width(); });
}

Expressions take_leading_conditions(Expressions& conditions, FunctionRef<bool(int)> passes_on) {
  const auto end = std::ranges::find_if(conditions, [&](const Expression& condition) {
    return condition.is_random() || !std::ranges::all_of(condition.columns(), passes_on);
  });
  Expressions leading(conditions.begin(), end);
  conditions.erase(conditions.begin(), end);
  return leading;
}

RelationPtr scanned(int width, Scanner scanner) { return std::make_shared<Scanned>(width, std::move(scanner)); }

RowsPtr collected_rows(SchemaPtr schema, Batches batches, MemoryReservation reservation) {
  return std::make_shared<CollectedRows>(std::move(schema), std::move(batches), std::move(reservation));
}

Result<RowsPtr> collect_charged(BatchSource& source, QueryContext& context, RowBound row_bound) {
  MemoryReservation reservation(context.budget);
  Batches batches = TRY(collect(source, context, row_bound, &reservation));
  return collected_rows(source.schema(), std::move(batches), std::move(reservation));
}

SourcePtr source_of(const RowsPtr& rows) {
  const auto keep_charged = [rows](const BatchPtr& batch, BatchSink sink) { return sink(batch); };
  return transform(source_of(rows->schema, rows->batches), rows->schema, keep_charged);
}

RelationPtr in_memory(RowsPtr rows) { return std::make_shared<InMemory>(std::move(rows)); }

RelationPtr filtered(RelationPtr input, Expressions conditions) {
  if (conditions.empty()) return input;
  return std::make_shared<Filtered>(std::move(input), std::move(conditions));
}

RelationPtr extended(RelationPtr input, Expressions expressions) {
  if (expressions.empty()) return input;
  return std::make_shared<Extended>(std::move(input), std::move(expressions));
}

}  // namespace corvane
