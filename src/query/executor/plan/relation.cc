#include "query/executor/plan/relation.h"

#include <cmath>
#include <ranges>
#include <set>

#include "base/check.h"
#include "query/executor/expressions/node.h"
#include "query/executor/operators/materialized_rows.h"
#include "query/executor/plan/join_inputs.h"
#include "query/planner/rewrites.h"
#include "query/planner/table_statistics.h"
#include "storage/engine/table_totals.h"
#include "storage/on_demand/mmap_scan/estimate.h"

namespace corvane {
namespace {

bool is_identity(const Columns& positions, int width) {
  return std::ranges::equal(positions, std::views::iota(0, width));
}

ScanPredicate scan_predicate(const Expressions& conditions) {
  std::vector<ScanPredicate> tests;
  std::ranges::transform(conditions, std::back_inserter(tests), to_scan_predicate);
  return ScanPredicate::all_of(std::move(tests));
}

// Opens a scan by `open`. A correlated subquery runs for many rows at once, and so behind it.
Result<SourcePtr> open_scan(int width, RowRequest request, FunctionRef<Result<SourcePtr>(ScanRequest)> open) {
  Expressions& conditions = request.conditions;
  const auto is_correlated = [](const Expression& condition) { return condition.is_correlated(); };
  if (std::ranges::none_of(conditions, is_correlated)) {
    // Whether a condition fails must not depend on which rows are passed over.
    if (std::ranges::any_of(conditions, &Expression::can_fail)) {
      request.top = nullptr;
      request.wanted = {};
    }
    return open({std::move(request.columns), ScanPredicate::all_of({scan_predicate(conditions), request.wanted}),
                 request.row_bound, std::move(request.top), std::move(request.skipped), request.only_extremes});
  }
  const auto first = std::ranges::find_if(conditions, is_correlated);
  const auto behind = std::stable_partition(first, conditions.end(), [&](const Expression& condition) {
    return rewrites_enabled() && !condition.is_correlated() && !condition.can_fail();
  });
  const Expressions early(conditions.begin(), behind);
  conditions.erase(conditions.begin(), behind);
  return open_and_filter(width, std::move(request), [&](const Columns& columns, RowBound) {
    return open({columns, scan_predicate(early)});
  });
}

// A predicate over columns that are computed first: `inputs` has one for each of its own.
class TestOfComputed final : public Node {
 public:
  TestOfComputed(Expression predicate, Nodes inputs)
      : Node(predicate.type(), std::move(inputs), Effort::Light, Kind::Other, predicate.can_fail()),
        predicate_(std::move(predicate)) {}

  Result<Operand> evaluate(const Rows& rows) const override {
    arrow::FieldVector fields;
    arrow::ArrayVector columns;
    for (const NodePtr& input : children()) {
      columns.push_back(TRY(TRY(input->evaluate(rows)).spread(rows.size())));
      fields.push_back(arrow::field("", columns.back()->type()));
    }
    const BatchPtr batch = make_batch(arrow::schema(std::move(fields)), rows.size(), std::move(columns));
    return Operand{TRY(predicate_.evaluate(batch))};
  }

 private:
  const Expression predicate_;
};

class ScannedTable final : public Relation {
 public:
  ScannedTable(SnapshotPtr snapshot, TablePtr table, const QueryContext* context)
      : Relation(snapshot->arrow_schema()->num_fields()),
        snapshot_(std::move(snapshot)),
        table_(std::move(table)),
        context_(context) {}

  TypePtr type(int column) const override { return logical_type(field(column).type()); }

  Result<SourcePtr> open(RowRequest request) const override {
    return open_scan(width(), std::move(request), [&](ScanRequest scanned) -> Result<SourcePtr> {
      scanned.context = context_;
      if (scanned.top && scanned.top->column > 0 && (scanned.top->nulls_first || scanned.top->descending) && table_) {
        scanned.top->sound_segments = TRY(find_sound_segments(
            table_, snapshot_, scanned.top->column, [&] { return context_ ? context_->check_cancelled() : Status(); }));
      }
      return scan(snapshot_, std::move(scanned));
    });
  }

  const TableSnapshot* table() const override { return snapshot_.get(); }

  RowEstimate make_estimate(const Expressions& conditions) const override {
    return corvane::estimate_rows(*snapshot_, scan_predicate(conditions));
  }
  double distinct_values(const Columns& columns) const override {
    double values = 1;
    for (const int column : columns) values *= std::max(values_in(column), 1.0);
    return std::min(values, static_cast<double>(snapshot_->row_count()));
  }
  bool has_one_content(const Columns&) const override { return true; }

 private:
  const arrow::Field& field(int column) const { return *snapshot_->arrow_schema()->field(column); }

  double values_in(int column) const {
    return table_ ? corvane::distinct_values(*table_, snapshot_, column) : corvane::distinct_values(*snapshot_, column);
  }

  SnapshotPtr snapshot_;
  TablePtr table_;
  const QueryContext* context_;
};

class Scanned final : public Relation {
 public:
  Scanned(SchemaPtr schema, Scanner scanner, double guessed_rows)
      : Relation(schema->num_fields()),
        schema_(std::move(schema)),
        scanner_(std::move(scanner)),
        guessed_rows_(guessed_rows) {}

  TypePtr type(int column) const override { return logical_type(schema_->field(column)->type()); }

  Result<SourcePtr> open(RowRequest request) const override { return open_scan(width(), std::move(request), scanner_); }

  bool knows_top_of(int) const override { return true; }

  RowEstimate make_estimate(const Expressions& conditions) const override {
    return guess_rows(guessed_rows_, conditions.size());
  }

 private:
  SchemaPtr schema_;
  Scanner scanner_;
  const double guessed_rows_;
};

class InMemory final : public Relation {
 public:
  explicit InMemory(RowsPtr rows)
      : Relation(rows->schema->num_fields()), rows_(std::move(rows)), values_in_(this->width()) {}

  TypePtr type(int column) const override { return logical_type(rows_->schema->field(column)->type()); }

  Result<SourcePtr> open(RowRequest request) const override {
    return open_and_filter(width(), std::move(request), [&](const Columns& columns, RowBound) -> Result<SourcePtr> {
      return pick(source_of(rows_), columns);
    });
  }

  double distinct_values(const Columns& columns) const override {
    double values = 1;
    for (const int column : columns) values *= values_in_[column].get([&] { return count_values(column); });
    return std::min(values, static_cast<double>(count_rows(rows_->batches)));
  }
  bool are_distinct_by(const Columns& columns) const override {
    return rows_->unique_column && std::ranges::count(columns, *rows_->unique_column) > 0;
  }
  bool has_one_content(const Columns&) const override { return true; }

 private:
  // By rows at even distances.
  double count_values(int column) const {
    constexpr int64_t kSampleRows = 2048;
    const int64_t rows = count_rows(rows_->batches), distance = 1 + rows / kSampleRows;
    Vector<uint64_t> values;
    int64_t next = 0;
    for (const BatchPtr& batch : rows_->batches) {
      Selection some;
      for (; next < batch->num_rows(); next += distance) some.push_back(static_cast<uint32_t>(next));
      next -= batch->num_rows();
      const Result<ArrayPtr> taken = take(batch->column(column), some);
      if (taken) std::ranges::copy(sorted_hashes(**taken), std::back_inserter(values));
    }
    std::ranges::sort(values);
    return values.empty() ? static_cast<double>(rows) : corvane::distinct_values(values, static_cast<double>(rows));
  }

  // By the rows of some batches, which are evenly spread.
  RowEstimate make_estimate(const Expressions& conditions) const override {
    constexpr size_t kMostBatches = 8;
    constexpr int64_t kMostRowsOfBatch = crossover(1024);
    const auto rows = static_cast<double>(count_rows(rows_->batches));
    if (conditions.empty() || rows == 0) return rows;
    const Expression predicate = Expression::all_of(conditions);
    predicate.prepare();
    const size_t step = 1 + (rows_->batches.size() - 1) / kMostBatches;
    double tested = 0, passed = 0;
    for (size_t i = 0; i < rows_->batches.size(); i += step) {
      const BatchPtr some = rows_->batches[i]->Slice(0, kMostRowsOfBatch);
      const Result<Selection> found = predicate.select(some);
      if (!found) return guess_rows(rows, conditions.size());
      tested += some->num_rows();
      passed += found->size();
    }
    return rows * std::max(passed, 0.5) / std::max(tested, 1.0);
  }

  RowsPtr rows_;
  std::vector<Once<double>> values_in_;  // by column
};

class Filtered final : public Relation {
 public:
  Filtered(RelationPtr input, Expressions conditions)
      : Relation(input->width()), input_(std::move(input)), conditions_(std::move(conditions)) {}

  TypePtr type(int column) const override { return input_->type(column); }

  Result<SourcePtr> open(RowRequest request) const override {
    request.conditions.insert(request.conditions.begin(), conditions_.begin(), conditions_.end());
    return input_->open(std::move(request));
  }

  const TableSnapshot* table() const override {
    return std::ranges::any_of(conditions_, &Expression::is_random) ? nullptr : input_->table();
  }

  RowEstimate make_estimate(const Expressions& conditions) const override {
    Expressions all;
    for (const Expression& condition : conditions_) {
      if (!condition.is_correlated()) all.push_back(condition.as_hint());
    }
    all.insert(all.end(), conditions.begin(), conditions.end());
    return guess_rows(input_->estimate(all), conditions_.size() + conditions.size() - all.size());
  }
  double distinct_values(const Columns& columns) const override { return input_->distinct_values(columns); }
  bool are_distinct_by(const Columns& columns) const override { return input_->are_distinct_by(columns); }
  bool has_one_content(const Columns& columns) const override {
    Columns read = columns;
    return add_read_columns(conditions_, read) && input_->has_one_content(read);
  }

  bool add_to(JoinInputs& join, int first_column) const override {
    if (std::ranges::any_of(conditions_, &Expression::is_random)) return false;
    join.add(input_, first_column, conditions_);
    return true;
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

  TypePtr type(int column) const override {
    return column < input_->width() ? input_->type(column) : expressions_[column - input_->width()].type();
  }

  const TableSnapshot* table() const override {
    return std::ranges::any_of(expressions_, &Expression::is_random) ? nullptr : input_->table();
  }

  bool knows_top_of(int column) const override {
    if (std::ranges::any_of(expressions_, &Expression::is_random)) return false;
    if (column < input_->width()) return input_->knows_top_of(column);
    const Expression& value = expressions_[column - input_->width()];
    const Columns read = value.columns();
    return !read.empty() && !value.can_fail() && !value.has_subquery() &&
           std::ranges::all_of(read, [&](int column) { return input_->knows_top_of(column); });
  }

  RowEstimate make_estimate(const Expressions& conditions) const override {
    Expressions rest = conditions;
    Expressions early = take_conditions(rest, *input_);
    std::erase_if(rest, [&](const Expression& condition) {
      std::optional<Expression> test = test_of_input(condition);
      if (test) early.push_back(*std::move(test));
      return test.has_value();
    });
    return guess_rows(input_->estimate(early), rest.size());
  }
  double distinct_values(const Columns& columns) const override {
    // What is computed has at most as many values as what it is computed from.
    Columns read;
    if (!add_inputs(columns, read)) return Relation::distinct_values(columns);
    if (read == columns) return input_->distinct_values(columns);
    std::ranges::sort(read);
    read.erase(std::unique(read.begin(), read.end()), read.end());
    return std::min(input_->distinct_values(read), estimate_rows({}));
  }
  bool has_one_content(const Columns& columns) const override {
    Columns read;
    return add_inputs(columns, read) && input_->has_one_content(read);
  }
  bool are_distinct_by(const Columns& columns) const override {
    Columns of_input;
    std::ranges::copy_if(columns, std::back_inserter(of_input), [&](int column) { return column < input_->width(); });
    return input_->are_distinct_by(of_input);
  }

  Result<SourcePtr> open(RowRequest request) const override {
    Expressions early = take_conditions(request.conditions, *input_);
    if (request.conditions.empty()) {
      // Correlated subqueries run over morsels of their own, and whether others fail must not depend on the rows that
      // are passed over.
      if (std::ranges::any_of(request.columns, [&](int column) {
            const Expression* computed = column < input_->width() ? nullptr : &expressions_[column - input_->width()];
            return computed && (computed->is_correlated() || computed->can_fail());
          })) {
        request.top = nullptr;
        if (request.first && request.first->keeps_order) request.first = nullptr;
        if (request.first) request.first = std::make_shared<FirstRows>(request.first->column, std::vector<SortKey>());
        request.skipped = nullptr;
        request.wanted = {};
      }
      const Columns tested = request.wanted.columns();
      if (!tested.empty() && tested.back() >= input_->width()) request.wanted = {};
      if (request.top && request.top->column >= input_->width()) {
        const std::shared_ptr<TopRows> top = std::exchange(request.top, nullptr);
        InputColumns read(input_->width());
        const Expression value = read.add(expressions_[top->column - input_->width()]);
        request.wanted =
            wanted_rows(top, read.columns(), [value](const BatchPtr& rows) { return value.evaluate(rows); });
      }
      request.only_extremes &=
          std::ranges::all_of(request.columns, [&](int column) { return column < input_->width(); });
      if (request.first && !is_of_input(*request.first)) request.first = nullptr;
      return compute(request.columns, InputColumns(input_->width()), [&](const Columns& columns) {
        return input_->open({columns, std::move(early), request.row_bound, std::move(request.top), request.any_order,
                             std::move(request.first), std::move(request.skipped), request.only_extremes,
                             std::move(request.wanted), request.shows_order});
      });
    }
    // What the conditions don't read is computed only for the rows that pass: for the others it might fail.
    InputColumns tested(width());
    Expression predicate = tested.add(Expression::all_of(std::move(request.conditions)));
    return compute(request.columns, std::move(tested), [&](const Columns& columns) -> Result<SourcePtr> {
      SourcePtr rows = TRY(compute(columns, InputColumns(input_->width()), [&](const Columns& read) {
        return input_->open({.columns = read,
                             .conditions = std::move(early),
                             .any_order = request.any_order,
                             .shows_order = request.shows_order});
      }));
      return filter(std::move(rows), std::move(predicate), request.row_bound);
    });
  }

 private:
  // Adds the columns of the input behind `columns`, and says whether these alone decide about their values.
  bool add_inputs(const Columns& columns, Columns& read) const {
    return std::ranges::all_of(columns, [&](int column) {
      if (column >= input_->width()) return add_read_columns({expressions_[column - input_->width()]}, read);
      read.push_back(column);
      return true;
    });
  }

  // `condition` for an estimate, with what it reads computed from the input. Nothing where that would run a subquery.
  std::optional<Expression> test_of_input(const Expression& condition) const {
    const auto is_plain = [](const Expression& value) { return !value.is_random() && !value.has_subquery(); };
    Nodes inputs;
    InputColumns read(width());
    const Expression predicate = read.add(condition);
    for (const int column : read.columns()) {
      const Expression value = column < input_->width() ? Expression::column(column, input_->type(column))
                                                        : expressions_[column - input_->width()];
      if (!is_plain(value)) return std::nullopt;
      inputs.push_back(value.root());
    }
    if (inputs.empty() || !is_plain(condition)) return std::nullopt;
    return Expression(std::make_shared<TestOfComputed>(predicate, std::move(inputs))).as_hint();
  }

  bool is_of_input(const FirstRows& first) const {
    return first.column < input_->width() && std::ranges::all_of(first.order, [&](const SortKey& key) {
             const Columns read = key.value.columns();
             return read.empty() || read.back() < input_->width();
           });
  }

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

bool Relation::knows_top_of(int column) const { return table() && column < table()->arrow_schema()->num_fields(); }
double Relation::distinct_values(const Columns&) const { return estimate_rows({}); }
bool Relation::is_nearly_unique(int column) const {
  const TableSnapshot* const rows = table();
  if (!rows || column >= rows->arrow_schema()->num_fields()) return false;
  // The number of values doesn't tell whether many rows share one of them. A sample does.
  const Vector<uint64_t> some = sampled_values(*rows, column);
  const auto count = static_cast<double>(rows->row_count());
  return !some.empty() && 2 * corvane::distinct_values(some, count) > count;
}
bool Relation::add_to(JoinInputs&, int) const { return false; }
std::optional<OuterJoin> Relation::as_outer_join(const Expressions&) const { return std::nullopt; }

RowEstimate Relation::estimate(const Expressions& conditions) const {
  return conditions.empty() ? estimate_of_all_.get([&] { return make_estimate({}); }) : make_estimate(conditions);
}

RowEstimate guess_rows(RowEstimate rows, size_t conditions) {
  rows.rows *= std::pow(0.25, conditions);
  return rows;
}

int InputColumns::add(int column) {
  if (!has(column)) {
    if (column >= std::ssize(positions_)) positions_.resize(column + 1, -1);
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

bool add_read_columns(const Expressions& expressions, Columns& columns) {
  return std::ranges::all_of(expressions, [&](const Expression& expression) {
    std::ranges::copy(expression.columns(), std::back_inserter(columns));
    return !expression.is_random() && !expression.is_correlated();
  });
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

std::vector<TypePtr> types_of(const Relation& relation) {
  std::vector<TypePtr> types;
  for (int column = 0; column < relation.width(); ++column) types.push_back(relation.type(column));
  return types;
}

SchemaPtr schema_of(const Columns& columns, const Relation& relation) {
  arrow::FieldVector fields;
  fields.reserve(columns.size());
  for (const int column : columns) fields.push_back(arrow::field("", relation.type(column)));
  return arrow::schema(std::move(fields));
}

Result<SourcePtr> open_and_filter(int width, RowRequest request, OpenRows open) {
  DCHECK(std::set(request.columns.begin(), request.columns.end()).size() == request.columns.size());
  if (request.conditions.empty()) return open(request.columns, request.row_bound);
  InputColumns needed(width);
  const Columns positions = needed.add(request.columns);
  Expression predicate = needed.add(Expression::all_of(std::move(request.conditions)));
  SourcePtr rows = TRY(open(needed.columns(), {}));
  return pick(filter(std::move(rows), std::move(predicate), request.row_bound), positions);
}

Expressions take_conditions(Expressions& conditions, const Relation& input) {
  return take_conditions(conditions, [&](int column) { return column < input.width(); });
}

Expressions take_conditions(Expressions& conditions, FunctionRef<bool(int)> passes_on) {
  Expressions taken;
  if (!rewrites_enabled()) return taken;
  bool overtakes = false;
  std::erase_if(conditions, [&](const Expression& condition) {
    const bool moves = !condition.is_random() && !(overtakes && condition.can_fail()) &&
                       std::ranges::all_of(condition.columns(), passes_on);
    overtakes |= !moves;
    if (moves) taken.push_back(condition);
    return moves;
  });
  return taken;
}

RelationPtr scanned(SnapshotPtr snapshot, TablePtr table, const QueryContext* context) {
  return std::make_shared<ScannedTable>(std::move(snapshot), std::move(table), context);
}
RelationPtr scanned(SchemaPtr schema, Scanner scanner, double guessed_rows) {
  return std::make_shared<Scanned>(std::move(schema), std::move(scanner), guessed_rows);
}

RowsPtr collected_rows(SchemaPtr schema, Batches batches, MemoryReservation reservation) {
  return std::make_shared<CollectedRows>(std::move(schema), std::move(batches), std::move(reservation));
}

Result<RowsPtr> collect_charged(BatchSource& source, QueryContext& context, RowBound row_bound) {
  MemoryReservation reservation(context.budget);
  Batches batches = TRY(collect(source, context, row_bound, &reservation));
  return collected_rows(source.schema(), std::move(batches), std::move(reservation));
}

Result<RowsPtr> collect_few(SourcePtr source, double most, QueryContext& context) {
  MemoryReservation reservation(context.budget);
  SchemaPtr schema = source->schema();
  std::optional<Batches> few = TRY(collect_few(std::move(source), most, reservation, context));
  return few ? collected_rows(std::move(schema), *std::move(few), std::move(reservation)) : nullptr;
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
