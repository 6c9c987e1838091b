#include "query/executor/relation_steps.h"

#include <numeric>

#include "query/executor/distinct.h"
#include "query/executor/set_operations.h"

namespace corvane {
namespace {

// A step that needs all the rows of its input, whatever is asked of its own.
class Barrier : public Relation {
 public:
  Barrier(RelationPtr input, size_t added_columns, QueryContext& context)
      : Relation(input->width() + static_cast<int>(added_columns)), input_(std::move(input)), context_(context) {}

  Result<SourcePtr> open(RowRequest request) const override {
    return open_and_filter(width(), std::move(request),
                           [&](const Columns& columns, RowBound bound) { return open_rows(columns, bound); });
  }

 protected:
  virtual Result<SourcePtr> open_rows(const Columns& columns, RowBound row_bound) const = 0;

  const RelationPtr input_;
  QueryContext& context_;
};

AggregateCall over(InputColumns& needed, AggregateCall call) {
  for (Expression& argument : call.arguments) argument = needed.add(argument);
  return call;
}

std::vector<SortKey> over(InputColumns& needed, std::vector<SortKey> keys) {
  for (SortKey& key : keys) key.value = needed.add(key.value);
  return keys;
}

class Grouped final : public Relation {
 public:
  Grouped(RelationPtr input, Aggregation aggregation, QueryContext& context)
      : Relation(input->width() + std::ssize(aggregation.keys) + std::ssize(aggregation.calls)),
        input_(std::move(input)),
        aggregation_(std::move(aggregation)),
        context_(context) {}

  Result<SourcePtr> open(RowRequest request) const override {
    // A condition on keys takes or leaves whole groups. But a total comes from all rows, and a float key stands for
    // both 0.0 and -0.0, which an expression can tell apart.
    Expressions early;
    if (!aggregation_.keys.empty() && aggregation_.sets.empty()) {
      early = take_leading_conditions(request.conditions, [&](int column) {
        const std::optional<int> key = column < input_->width() ? key_of(column) : std::nullopt;
        return key && aggregation_.keys[*key].type()->id() != arrow::Type::DOUBLE;
      });
    }
    return open_and_filter(width(), std::move(request),
                           [&](const Columns& columns, RowBound) { return open_groups(columns, std::move(early)); });
  }

 private:
  Result<SourcePtr> open_groups(const Columns& columns, Expressions conditions) const {
    const int key_count = static_cast<int>(aggregation_.keys.size());
    InputColumns needed(input_->width());
    Aggregation run{.sets = aggregation_.sets};
    for (const Expression& key : aggregation_.keys) run.keys.push_back(needed.add(key));

    Columns positions;
    std::vector<std::pair<size_t, int>> first_values;  // a call, and where its column stands in the input
    for (const int column : columns) {
      if (const std::optional<int> key = key_of(column)) {
        positions.push_back(*key);
        continue;
      }
      positions.push_back(key_count + static_cast<int>(run.calls.size()));
      if (column < input_->width()) {
        first_values.emplace_back(run.calls.size(), needed.add(column));
        run.calls.emplace_back();
      } else {
        run.calls.push_back(over(needed, aggregation_.calls[column - input_->width() - key_count]));
      }
    }
    SourcePtr rows = TRY(input_->open({needed.columns(), std::move(conditions)}));
    for (const auto& [call, position] : first_values) run.calls[call] = first_value_call(column_of(*rows, position));
    return pick(aggregate(std::move(rows), std::move(run), context_), positions);
  }

  std::optional<int> key_of(int column) const {
    for (int key = 0; key < std::ssize(aggregation_.keys); ++key) {
      if (column == input_->width() + key || aggregation_.keys[key].as_column() == column) return key;
    }
    return std::nullopt;
  }

  RelationPtr input_;
  Aggregation aggregation_;
  QueryContext& context_;
};

// A step that keeps the rows of its input and puts the results of calls behind them.
class Appending : public Barrier {
 public:
  using Barrier::Barrier;

 protected:
  // Opens the input, and appends the calls of these numbers in their order.
  virtual Result<SourcePtr> append(InputColumns& needed, const Columns& calls) const = 0;

 private:
  Result<SourcePtr> open_rows(const Columns& columns, RowBound row_bound) const override {
    InputColumns needed(input_->width());
    Columns calls;
    for (const int column : columns) {
      if (column < input_->width()) {
        needed.add(column);
      } else {
        calls.push_back(column - input_->width());
      }
    }
    if (calls.empty()) return input_->open({columns, {}, row_bound});
    SourcePtr rows = TRY(append(needed, calls));
    int next_call = static_cast<int>(needed.columns().size());
    Columns positions;
    for (const int column : columns) positions.push_back(column < input_->width() ? needed.add(column) : next_call++);
    return pick(std::move(rows), positions);
  }
};

class WithTotals final : public Appending {
 public:
  WithTotals(RelationPtr input, std::vector<AggregateCall> calls, QueryContext& context)
      : Appending(std::move(input), calls.size(), context), calls_(std::move(calls)) {}

 private:
  Result<SourcePtr> append(InputColumns& needed, const Columns& calls) const override {
    std::vector<AggregateCall> run;
    for (const int call : calls) run.push_back(over(needed, calls_[call]));
    SourcePtr rows = TRY(input_->open({needed.columns()}));
    return append_totals(std::move(rows), std::move(run), context_);
  }

  std::vector<AggregateCall> calls_;
};

class WithWindow final : public Appending {
 public:
  WithWindow(RelationPtr input, Window window, QueryContext& context)
      : Appending(std::move(input), window.calls.size(), context), window_(std::move(window)) {}

 private:
  Result<SourcePtr> append(InputColumns& needed, const Columns& calls) const override {
    Window run{.order_by = over(needed, window_.order_by)};
    for (const Expression& key : window_.partition_by) run.partition_by.push_back(needed.add(key));
    for (const int number : calls) {
      WindowCall& call = run.calls.emplace_back(window_.calls[number]);
      if (call.value) call.value = needed.add(*call.value);
      if (call.fallback) call.fallback = needed.add(*call.fallback);
    }
    SourcePtr rows = TRY(input_->open({needed.columns()}));
    return append_windows(std::move(rows), {std::move(run)}, context_);
  }

  Window window_;
};

class WithoutDuplicates final : public Barrier {
 public:
  WithoutDuplicates(RelationPtr input, Columns keys, QueryContext& context)
      : Barrier(std::move(input), 0, context), keys_(std::move(keys)) {}

 private:
  Result<SourcePtr> open_rows(const Columns& columns, RowBound) const override {
    InputColumns needed(width());
    const Columns positions = needed.add(columns);
    Columns keys = needed.add(keys_);
    SourcePtr rows = TRY(input_->open({needed.columns()}));
    return pick(distinct(std::move(rows), std::move(keys), context_), positions);
  }

  Columns keys_;
};

class Ordered final : public Barrier {
 public:
  Ordered(RelationPtr input, std::vector<SortKey> keys, Page page, QueryContext& context)
      : Barrier(std::move(input), 0, context), keys_(std::move(keys)), page_(page) {}

  Result<SourcePtr> open(RowRequest request) const override {
    if (page_.limit || page_.offset > 0) return Barrier::open(std::move(request));
    return open_page(request.columns, std::move(request.conditions), request.row_bound);
  }

 private:
  Result<SourcePtr> open_rows(const Columns& columns, RowBound row_bound) const override {
    return open_page(columns, {}, row_bound);
  }

  Result<SourcePtr> open_page(const Columns& columns, Expressions conditions, RowBound row_bound) const {
    Page page = page_;
    if (row_bound) page.limit = std::min(*row_bound, page.limit.value_or(UINT64_MAX));
    InputColumns needed(width());
    const Columns positions = needed.add(columns);
    std::vector<SortKey> keys = over(needed, keys_);
    // The one place where a row bound arises. Every step that needs more rows than it gives drops it.
    RowBound input_bound;
    if (keys.empty() && page.limit && *page.limit <= UINT64_MAX - page.offset) input_bound = page.offset + *page.limit;
    SourcePtr rows = TRY(input_->open({needed.columns(), std::move(conditions), input_bound}));
    return pick(order(std::move(rows), std::move(keys), page, context_), positions);
  }

  std::vector<SortKey> keys_;
  Page page_;
};

class Combined final : public Relation {
 public:
  Combined(SetOperand left, SetOperand right, SetOperation operation, bool all, QueryContext& context)
      : Relation(static_cast<int>(left.columns.size())),
        left_(std::move(left)),
        right_(std::move(right)),
        operation_(operation),
        all_(all),
        context_(context) {}

  Result<SourcePtr> open(RowRequest request) const override {
    if (operation_ == SetOperation::Union && all_) return combine(request);
    return open_and_filter(width(), std::move(request), [&](const Columns& columns, RowBound) -> Result<SourcePtr> {
      RowRequest whole_rows{Columns(width())};
      std::iota(whole_rows.columns.begin(), whole_rows.columns.end(), 0);
      return pick(TRY(combine(whole_rows)), columns);
    });
  }

 private:
  Result<SourcePtr> combine(const RowRequest& request) const {
    SourcePtr left = TRY(open_operand(left_, request));
    SourcePtr right = TRY(open_operand(right_, request));
    return set_operation(std::move(left), std::move(right), operation_, all_, context_);
  }

  static Result<SourcePtr> open_operand(const SetOperand& operand, const RowRequest& request) {
    InputColumns needed(operand.rows->width());
    Columns positions;
    for (const int column : request.columns) positions.push_back(needed.add(operand.columns[column]));
    Expressions conditions;
    for (const Expression& condition : request.conditions) conditions.push_back(condition.remapped(operand.columns));
    return pick(TRY(operand.rows->open({needed.columns(), std::move(conditions), request.row_bound})), positions);
  }

  SetOperand left_, right_;
  SetOperation operation_;
  bool all_;
  QueryContext& context_;
};

}  // namespace

RelationPtr grouped(RelationPtr input, Aggregation aggregation, QueryContext& context) {
  return std::make_shared<Grouped>(std::move(input), std::move(aggregation), context);
}

RelationPtr with_totals(RelationPtr input, std::vector<AggregateCall> calls, QueryContext& context) {
  return std::make_shared<WithTotals>(std::move(input), std::move(calls), context);
}

RelationPtr with_window(RelationPtr input, Window window, QueryContext& context) {
  return std::make_shared<WithWindow>(std::move(input), std::move(window), context);
}

RelationPtr without_duplicates(RelationPtr input, Columns keys, QueryContext& context) {
  return std::make_shared<WithoutDuplicates>(std::move(input), std::move(keys), context);
}

RelationPtr ordered(RelationPtr input, std::vector<SortKey> keys, Page page, QueryContext& context) {
  if (keys.empty() && !page.limit && page.offset == 0) return input;
  return std::make_shared<Ordered>(std::move(input), std::move(keys), page, context);
}

RelationPtr combined(SetOperand left, SetOperand right, SetOperation operation, bool all, QueryContext& context) {
  return std::make_shared<Combined>(std::move(left), std::move(right), operation, all, context);
}

}  // namespace corvane
