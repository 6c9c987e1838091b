#include "query/executor/plan/relation_steps.h"

#include <numeric>

#include "query/executor/operators/distinct.h"
#include "query/executor/operators/set_operations.h"
#include "query/executor/plan/partial_groups.h"
#include "query/executor/plan/rows_by_id.h"
#include "query/planner/rewrites.h"

namespace corvane {
namespace {

// A condition on keys takes or leaves whole groups of rows, so it may be tested before they are formed. But a float
// key stands for both 0.0 and -0.0, which an expression can tell apart.
Expressions take_conditions_on(const Expressions& keys, Expressions& conditions) {
  return take_conditions(conditions, [&](int column) {
    return std::ranges::any_of(keys, [&](const Expression& key) {
      return key.as_column() == column && key.type()->id() != arrow::Type::DOUBLE;
    });
  });
}

// A step in which a row depends on other rows, so that most conditions have to wait until it is done.
class Barrier : public Relation {
 public:
  Barrier(RelationPtr input, size_t added_columns, QueryContext& context)
      : Relation(input->width() + static_cast<int>(added_columns)), input_(std::move(input)), context_(context) {}

  // Of the columns behind those of the input.
  TypePtr type(int column) const final {
    return column < input_->width() ? input_->type(column) : added_type(column - input_->width());
  }

  RowEstimate make_estimate(const Expressions& conditions) const final {
    Expressions rest = conditions;
    RowEstimate estimate = input_->estimate(take_early(rest));
    estimate.rows = estimate_rows_of(estimate.rows);
    return guess_rows(estimate, rest.size());
  }

  double distinct_values(const Columns& columns) const final {
    const double rows = estimate_rows({});
    const bool are_of_input = std::ranges::all_of(columns, [&](int column) { return column < input_->width(); });
    return are_of_input ? std::min(rows, input_->distinct_values(columns)) : rows;
  }

  Result<SourcePtr> open(RowRequest request) const override {
    Expressions early = take_early(request.conditions);
    std::shared_ptr<TopRows> top = request.conditions.empty() ? std::move(request.top) : nullptr;
    const bool any_order = request.any_order;
    // Of two rows that count as equal a condition may take one: 0.0 and -0.0 are so.
    const bool may_repeat = request.may_repeat && request.conditions.empty();
    return open_and_filter(width(), std::move(request), [&](const Columns& columns, RowBound row_bound) {
      return open_rows({.columns = columns,
                        .conditions = std::move(early),
                        .row_bound = row_bound,
                        .top = std::move(top),
                        .any_order = any_order,
                        .may_repeat = may_repeat});
    });
  }

 protected:
  virtual TypePtr added_type(int) const { return nullptr; }
  // Estimated output for `input_rows`.
  virtual double estimate_rows_of(double input_rows) const { return input_rows; }
  // Takes from `conditions` those that may as well be left to the input.
  virtual Expressions take_early(Expressions& conditions) const = 0;
  // Its conditions are those of `take_early`.
  virtual Result<SourcePtr> open_rows(RowRequest request) const = 0;

  const RelationPtr input_;
  QueryContext& context_;
};

// Whether it matters for which other rows it is computed.
bool depends_on_more_than_row(const Expression& value) {
  return value.can_fail() || value.is_random() || value.is_correlated();
}

AggregateCall over(InputColumns& needed, AggregateCall call) {
  for (Expression& argument : call.arguments) argument = needed.add(argument);
  return call;
}

std::vector<SortKey> over(InputColumns& needed, std::vector<SortKey> keys) {
  for (SortKey& key : keys) key.value = needed.add(key.value);
  return keys;
}

// The columns of a relation, and behind them results that it computes. A step that holds its rows then holds these, and
// not what they were computed from.
class WithResults {
 public:
  explicit WithResults(RelationPtr input) : input_(std::move(input)) {}

  int width() const { return input_->width() + static_cast<int>(results_.size()); }
  RelationPtr relation() const { return extended(input_, results_); }

  // `value` as a column.
  Expression add(const Expression& value) {
    if (value.as_column()) return value;
    results_.push_back(value);
    return Expression::column(width() - 1, value.type());
  }
  std::vector<SortKey> add(std::vector<SortKey> keys) {
    for (SortKey& key : keys) key.value = add(key.value);
    return keys;
  }

  // A result that surely takes less room than a column which it reads; else the value as it is.
  Expression add_if_narrower(const Expression& value) {
    const auto is_wide = [](const TypePtr& type) { return !arrow::is_primitive(type->id()); };
    const bool reads_wide =
        std::ranges::any_of(value.columns(), [&](int column) { return is_wide(input_->type(column)); });
    return reads_wide && !is_wide(value.type()) ? add(value) : value;
  }

 private:
  const RelationPtr input_;
  Expressions results_;
};

class Grouped final : public Barrier {
 public:
  Grouped(RelationPtr input, Aggregation aggregation, QueryContext& context)
      : Barrier(std::move(input), aggregation.keys.size() + aggregation.calls.size(), context),
        aggregation_(std::move(aggregation)) {}

  bool are_distinct_by(const Columns& columns) const override {
    const auto has_key = [&](size_t key) {
      return std::ranges::any_of(columns, [&](int column) { return is_key(column, key); });
    };
    const auto keys = std::views::iota(size_t{0}, aggregation_.keys.size());
    return aggregation_.sets.empty() && std::ranges::all_of(keys, has_key);
  }
  // A float is left out: the last digit of a sum may depend on the order of the additions, and 0.0 and -0.0 are one key.
  // Of a column that is no key the first row of a group decides.
  bool has_one_content(const Columns& columns) const override {
    Columns read;
    const auto has_one = [&](int column) {
      if (type(column)->id() == arrow::Type::DOUBLE) return false;
      if (key_of(column)) return true;
      const int call = column - input_->width() - static_cast<int>(aggregation_.keys.size());
      return call >= 0 && !aggregation_.calls[call].traits().depends_on_order &&
             add_read_columns(aggregation_.calls[call].arguments, read);
    };
    return add_read_columns(aggregation_.keys, read) && std::ranges::all_of(columns, has_one) &&
           input_->has_one_content(read);
  }

 private:
  TypePtr added_type(int column) const override {
    const int key_count = static_cast<int>(aggregation_.keys.size());
    return column < key_count ? aggregation_.keys[column].type() : aggregation_.calls[column - key_count].type;
  }

  bool knows_top_of(int column) const override { return column >= input_->width() + std::ssize(aggregation_.keys); }

  double estimate_rows_of(double input_rows) const override {
    Columns columns;
    double groups = 1;
    for (const Expression& key : aggregation_.keys) {
      if (const std::optional<int> column = key.as_column()) {
        columns.push_back(*column);
      } else {
        groups = input_rows;
      }
    }
    if (!columns.empty()) groups *= std::max(input_->distinct_values(columns), 1.0);
    return std::min(groups, input_rows) * std::max<size_t>(aggregation_.sets.size(), 1);
  }

  // A total comes from all rows, and also from none.
  Expressions take_early(Expressions& conditions) const override {
    const bool has_totals = aggregation_.keys.empty() || !aggregation_.sets.empty();
    return has_totals ? Expressions() : take_conditions_on(aggregation_.keys, conditions);
  }

  Result<SourcePtr> open_rows(RowRequest request) const override { return open_groups(std::move(request), true); }

  Result<SourcePtr> open_groups(RowRequest request, bool may_group_below) const {
    const Columns& columns = request.columns;
    const Expressions& early = request.conditions;
    const int key_count = static_cast<int>(aggregation_.keys.size());
    InputColumns needed(input_->width());
    Aggregation run{
        .sets = aggregation_.sets, .group_bound = request.row_bound, .batch_count = aggregation_.batch_count};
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
        if (request.top && request.top->column == column) run.top = {request.top, run.calls.size()};
        run.calls.push_back(over(needed, aggregation_.calls[column - input_->width() - key_count]));
      }
    }
    if (may_group_below && first_values.empty()) {
      Aggregation below{.keys = aggregation_.keys, .sets = aggregation_.sets};
      for (const int column : columns) {
        if (!key_of(column)) below.calls.push_back(aggregation_.calls[column - input_->width() - key_count]);
      }
      if (SourcePtr groups = aggregate_below_join(input_, early, below, context_)) {
        groups = pick(std::move(groups), positions);
        const bool can_fail = std::ranges::any_of(below.calls, [](const AggregateCall& call) {
          return std::ranges::any_of(call.arguments, &Expression::can_fail);
        });
        if (!can_fail) return groups;
        auto self = std::static_pointer_cast<const Grouped>(shared_from_this());
        return or_else(std::move(groups), context_, [self, request] { return self->open_groups(request, false); });
      }
    }
    // Groups come in the order of their first rows.
    const bool shows_order = first_values.empty() && std::ranges::none_of(run.calls, &AggregateTraits::depends_on_order,
                                                                          &AggregateCall::traits);
    RowRequest below{.columns = needed.columns(),
                     .conditions = early,
                     .any_order = shows_order && (run.keys.empty() || request.any_order),
                     .shows_order = shows_order};
    if (first_values.empty()) below.first = rows_of_extremes();
    below.only_extremes =
        run.keys.empty() && !run.calls.empty() && std::ranges::all_of(run.calls, is_extreme_of_column);
    SourcePtr rows = TRY(input_->open(std::move(below)));
    for (const auto& [call, position] : first_values) run.calls[call] = first_value_call(column_of(*rows, position));
    return pick(aggregate(std::move(rows), std::move(run), context_), positions);
  }

  static bool is_extreme_of_column(const AggregateCall& call) {
    return (call.kind == AggregateKind::Min || call.kind == AggregateKind::Max) && call.arguments[0].as_column();
  }

  // A lone MIN or MAX needs one row of each group. But of floats NaN would come first, which it passes over.
  std::shared_ptr<const FirstRows> rows_of_extremes() const {
    if (aggregation_.keys.size() != 1 || aggregation_.calls.size() != 1 || !aggregation_.sets.empty()) return nullptr;
    const std::optional<int> key = aggregation_.keys[0].as_column();
    const AggregateCall& call = aggregation_.calls[0];
    if (!key || (call.kind != AggregateKind::Min && call.kind != AggregateKind::Max)) return nullptr;
    const Expression& value = call.arguments[0];
    if (value.type()->id() == arrow::Type::DOUBLE || depends_on_more_than_row(value)) return nullptr;
    std::vector<SortKey> order = {{value, call.kind == AggregateKind::Max, false}};
    return std::make_shared<FirstRows>(*key, std::move(order), 1);
  }

  bool is_key(int column, size_t key) const {
    return column == input_->width() + static_cast<int>(key) || aggregation_.keys[key].as_column() == column;
  }
  std::optional<int> key_of(int column) const {
    for (size_t key = 0; key < aggregation_.keys.size(); ++key) {
      if (is_key(column, key)) return static_cast<int>(key);
    }
    return std::nullopt;
  }

  Aggregation aggregation_;
};

// A step that keeps the rows of its input and puts the results of calls behind them.
class Appending : public Barrier {
 public:
  using Barrier::Barrier;

 protected:
  // Opens the input, and appends the calls of these numbers in their order.
  virtual Result<SourcePtr> append(InputColumns& needed, const Columns& calls, Expressions early) const = 0;

 private:
  Result<SourcePtr> open_rows(RowRequest request) const override {
    const Columns& columns = request.columns;
    InputColumns needed(input_->width());
    Columns calls;
    for (const int column : columns) {
      if (column < input_->width()) {
        needed.add(column);
      } else {
        calls.push_back(column - input_->width());
      }
    }
    if (calls.empty()) return input_->open({columns, std::move(request.conditions), request.row_bound});
    SourcePtr rows = TRY(append(needed, calls, std::move(request.conditions)));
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
  TypePtr added_type(int column) const override { return calls_[column].type; }
  Expressions take_early(Expressions&) const override { return {}; }

  Result<SourcePtr> append(InputColumns& needed, const Columns& calls, Expressions) const override {
    std::vector<AggregateCall> run;
    for (const int call : calls) run.push_back(over(needed, calls_[call]));
    SourcePtr rows = TRY(input_->open({needed.columns()}));
    return append_totals(std::move(rows), std::move(run), context_);
  }

  std::vector<AggregateCall> calls_;
};

class WithWindow final : public Appending {
 public:
  WithWindow(RelationPtr input, Window window, QueryContext& context, bool keeps_order = false)
      : Appending(std::move(input), window.calls.size(), context),
        window_(std::move(window)),
        keeps_order_(keeps_order) {}

  Result<SourcePtr> open(RowRequest request) const override {
    std::optional<Window> bounded = window_.most_rows ? std::nullopt : bounded_by(request);
    if (!bounded) return Appending::open(std::move(request));
    return WithWindow(input_, *std::move(bounded), context_, true).open(std::move(request));
  }

 private:
  TypePtr added_type(int column) const override { return window_.calls[column].type; }

  // The window with what the conditions above it promise, if they do:
  //
  //   SELECT … FROM (SELECT …, ROW_NUMBER() OVER (PARTITION BY k ORDER BY t) AS place FROM …) WHERE place <= 3
  std::optional<Window> bounded_by(const RowRequest& request) const {
    // Nobody may read what depends on the rows behind those.
    const auto are_known = [&](const Columns& columns) {
      return std::ranges::all_of(columns, [&](int column) { return column < input_->width() || is_rank(column); });
    };
    const auto reads_rank = [&](const Expression& condition) {
      return std::ranges::any_of(condition.columns(), [&](int column) { return is_rank(column); });
    };
    if (!rewrites_enabled() || !are_known(request.columns) ||
        std::ranges::any_of(window_.order_by, depends_on_more_than_row, &SortKey::value)) {
      return std::nullopt;
    }
    // A condition that may fail has to see all rows which those before it have left.
    bool may_have_failed = false;
    std::vector<ScanPredicate> tests;
    for (const Expression& condition : request.conditions) {
      if (!are_known(condition.columns())) return std::nullopt;
      may_have_failed |= condition.can_fail();
      if (!may_have_failed && reads_rank(condition) && !condition.has_subquery()) {
        tests.push_back(to_scan_predicate(condition));
      }
    }
    // With fewer rows between, such a condition would also see rows that lie behind the end of a LIMIT.
    if (tests.empty() || (may_have_failed && request.row_bound)) return std::nullopt;

    const ScanPredicate test = ScanPredicate::all_of(std::move(tests));
    std::optional<Window> bounded;
    for (int column = input_->width(); column < width(); ++column) {
      const auto may_exceed = [&](int64_t rank) {
        return test.may_match([&](int tested) -> ScanPredicate::Extremes {
          if (tested != column) return std::nullopt;
          return std::pair(Value::int64(rank + 1), Value::int64(INT64_MAX));
        });
      };
      if (!is_rank(column) || may_exceed(INT64_MAX - 1)) continue;
      const WindowKind kind = window_.calls[column - input_->width()].kind;
      if (bounded && bounded->ranked_by <= kind) continue;
      if (!bounded) bounded = window_;
      bounded->most_rows = *std::ranges::partition_point(std::views::iota(int64_t{0}, INT64_MAX), may_exceed);
      bounded->ranked_by = kind;
    }
    return bounded;
  }

  // Whether it is ROW_NUMBER, RANK or DENSE_RANK.
  bool is_rank(int column) const {
    return column >= input_->width() && window_.calls[column - input_->width()].kind <= WindowKind::DenseRank;
  }

  Expressions take_early(Expressions& conditions) const override {
    return take_conditions_on(window_.partition_by, conditions);
  }

  Result<SourcePtr> append(InputColumns& needed, const Columns& calls, Expressions early) const override {
    WithResults input(input_);
    const auto add = [&](const Expression& value) { return needed.add(input.add_if_narrower(value)); };
    Window run{.order_by = window_.order_by, .most_rows = window_.most_rows, .ranked_by = window_.ranked_by};
    for (SortKey& key : run.order_by) key.value = add(key.value);
    for (const Expression& key : window_.partition_by) run.partition_by.push_back(add(key));
    for (const int number : calls) {
      WindowCall& call = run.calls.emplace_back(window_.calls[number]);
      if (call.value) call.value = add(*call.value);
      if (call.fallback) call.fallback = add(*call.fallback);
    }
    RowRequest request{needed.columns(), std::move(early)};
    const bool has_first =
        window_.most_rows && window_.ranked_by == WindowKind::RowNumber && !window_.partition_by.empty();
    const std::optional<int> partition = has_first ? window_.partition_by[0].as_column() : std::nullopt;
    if (partition && window_.partition_by.size() == 1 && std::ranges::none_of(window_.order_by, [](const SortKey& key) {
          return key.value.is_random() || key.value.is_correlated();
        })) {
      request.first = std::make_shared<FirstRows>(*partition, window_.order_by, *window_.most_rows, keeps_order_);
    }
    SourcePtr rows = TRY(input.relation()->open(std::move(request)));
    return append_window(std::move(rows), std::move(run), context_);
  }

  const Window window_;
  const bool keeps_order_;  // of the input, which decides among ties
};

class WithoutDuplicates final : public Barrier {
 public:
  WithoutDuplicates(RelationPtr input, Expressions keys, QueryContext& context)
      : Barrier(std::move(input), 0, context), keys_(std::move(keys)) {}

 private:
  Expressions take_early(Expressions& conditions) const override { return take_conditions_on(keys_, conditions); }

  Result<SourcePtr> open_rows(RowRequest request) const override {
    Columns of_keys;
    for (const int column : request.columns) {
      const auto key = std::ranges::find(keys_, column, [](const Expression& key) { return *key.as_column(); });
      if (key != keys_.end()) of_keys.push_back(static_cast<int>(key - keys_.begin()));
    }
    const bool are_keys = of_keys.size() == request.columns.size();
    if (are_keys && !request.row_bound) {
      SourcePtr groups = aggregate_below_join(input_, request.conditions, {.keys = keys_}, context_);
      if (groups) return pick(std::move(groups), of_keys);
    }
    // A UNION of many parts is one step for every two of them, and only the last has to remove duplicates.
    if (are_keys && request.may_repeat) return input_->open(std::move(request));
    InputColumns needed(width());
    const Columns positions = needed.add(request.columns);
    Columns keys;
    for (const Expression& key : keys_) keys.push_back(needed.add(*key.as_column()));
    SourcePtr rows = TRY(
        input_->open({.columns = needed.columns(), .conditions = std::move(request.conditions), .may_repeat = true}));
    return pick(distinct(std::move(rows), std::move(keys), context_), positions);
  }

  Expressions keys_;
};

class Ordered final : public Barrier {
 public:
  Ordered(RelationPtr input, std::vector<SortKey> keys, Page page, QueryContext& context)
      : Barrier(std::move(input), 0, context), keys_(std::move(keys)), page_(page) {}

 private:
  double estimate_rows_of(double input_rows) const override {
    return std::min(input_rows, static_cast<double>(page_.limit.value_or(UINT64_MAX)));
  }

  Expressions take_early(Expressions& conditions) const override {
    return page_.limit || page_.offset > 0 ? Expressions() : std::exchange(conditions, {});
  }

  Result<SourcePtr> open_rows(RowRequest request) const override {
    const Columns& columns = request.columns;
    const Expressions& early = request.conditions;
    Page page = page_;
    if (request.row_bound) page.limit = std::min(*request.row_bound, page.limit.value_or(UINT64_MAX));
    if (!page.limit || !can_read_late(columns, early, *page.limit)) return open_page(columns, early, page);
    return rows_by_id(TRY(open_page({0}, early, page)), filtered(input_, early), columns, context_);
  }

  Result<SourcePtr> open_page(const Columns& columns, const Expressions& early, Page page) const {
    WithResults keyed(input_);
    std::vector<SortKey> keys = keyed.add(keys_);
    const RelationPtr input = keyed.relation();
    std::shared_ptr<TopRows> top = top_rows(page, *input, keys);
    InputColumns needed(input->width());
    const Columns positions = needed.add(columns);
    keys = over(needed, std::move(keys));
    // The one place where a row bound arises. Every step that needs more rows than it gives drops it.
    RowBound input_bound;
    if (keys.empty() && page.limit && page.end() < UINT64_MAX) input_bound = page.end();
    // The order of rows that the keys leave open is that of the input.
    Columns ordered_by;
    for (const SortKey& key : keys_) {
      if (const std::optional<int> column = key.value.as_column()) ordered_by.push_back(*column);
    }
    const auto skipped = keys.empty() && page.offset > 0 ? std::make_shared<SkippedRows>(page.offset) : nullptr;
    SourcePtr rows = TRY(input->open({.columns = needed.columns(),
                                      .conditions = early,
                                      .row_bound = input_bound,
                                      .top = top,
                                      .any_order = input_->are_distinct_by(ordered_by),
                                      .skipped = skipped}));
    if (skipped) page.offset -= skipped->left_out;
    return pick(order(std::move(rows), std::move(keys), page, context_, std::move(top)), positions);
  }

  // Null where the input, of which `keys` are columns, can do nothing with it.
  std::shared_ptr<TopRows> top_rows(const Page& page, const Relation& input, std::span<const SortKey> keys) const {
    const std::optional<int> column = keys.empty() ? std::nullopt : keys[0].value.as_column();
    if (!rewrites_enabled() || !page.limit || !column || !input.knows_top_of(*column)) return nullptr;
    // Whether a key fails must not depend on which rows are passed over.
    if (std::ranges::any_of(keys_, &Expression::can_fail, &SortKey::value)) return nullptr;
    return std::make_shared<TopRows>(*column, keys_[0].descending, keys_[0].nulls_first.value_or(keys_[0].descending),
                                     page.end(), keys_.size() == 1);
  }

  // Whether it pays to read all rows for the keys alone, and then those of the page for the other columns.
  bool can_read_late(const Columns& columns, const Expressions& early, uint64_t limit) const {
    constexpr uint64_t kRowsPerLookup = 64;
    const TableSnapshot* table = keys_.empty() || !rewrites_enabled() ? nullptr : input_->table();
    if (!table || table->row_count() < std::max<uint64_t>(kBatchRows, limit * kRowsPerLookup)) return false;
    if (std::ranges::any_of(keys_, &Expression::is_random, &SortKey::value)) return false;
    if (std::ranges::any_of(early, &Expression::is_random)) return false;
    return std::ranges::any_of(columns, [&](int column) {
      return std::ranges::none_of(keys_, [&](const SortKey& key) { return key.value.as_column() == column; });
    });
  }

  std::vector<SortKey> keys_;
  Page page_;
};

class Combined final : public Relation {
 public:
  Combined(SetOperand left, SetOperand right, SetOperation operation, QueryContext& context)
      : Relation(static_cast<int>(left.columns.size())),
        left_(std::move(left)),
        right_(std::move(right)),
        operation_(operation),
        context_(context) {}

  TypePtr type(int column) const override { return left_.rows->type(left_.columns[column]); }

  bool has_one_content(const Columns& columns) const override {
    const auto has_one = [&](const SetOperand& operand) {
      Columns read;
      for (const int column : columns) read.push_back(operand.columns[column]);
      return operand.rows->has_one_content(read);
    };
    return operation_ == SetOperation::Union && has_one(left_) && has_one(right_);
  }

  RowEstimate make_estimate(const Expressions& conditions) const override {
    double rows = left_.rows->estimate_rows({});
    if (operation_ == SetOperation::Union) rows += right_.rows->estimate_rows({});
    return guess_rows(rows, conditions.size());
  }

  Result<SourcePtr> open(RowRequest request) const override {
    if (operation_ == SetOperation::Union) return combine(request);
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
    return set_operation(std::move(left), std::move(right), operation_, context_);
  }

  static Result<SourcePtr> open_operand(const SetOperand& operand, const RowRequest& request) {
    InputColumns needed(operand.rows->width());
    Columns positions;
    for (const int column : request.columns) positions.push_back(needed.add(operand.columns[column]));
    Expressions conditions;
    for (const Expression& condition : request.conditions) conditions.push_back(condition.remapped(operand.columns));
    SourcePtr rows = TRY(operand.rows->open({.columns = needed.columns(),
                                             .conditions = std::move(conditions),
                                             .row_bound = request.row_bound,
                                             .may_repeat = request.may_repeat}));
    return pick(std::move(rows), positions);
  }

  SetOperand left_, right_;
  SetOperation operation_;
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

RelationPtr without_duplicates(RelationPtr input, Expressions keys, QueryContext& context) {
  return std::make_shared<WithoutDuplicates>(std::move(input), std::move(keys), context);
}

RelationPtr ordered(RelationPtr input, std::vector<SortKey> keys, Page page, QueryContext& context) {
  if (keys.empty() && !page.limit && page.offset == 0) return input;
  return std::make_shared<Ordered>(std::move(input), std::move(keys), page, context);
}

RelationPtr combined(SetOperand left, SetOperand right, SetOperation operation, QueryContext& context) {
  return std::make_shared<Combined>(std::move(left), std::move(right), operation, context);
}

}  // namespace corvane
