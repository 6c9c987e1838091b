#include "query/executor/aggregation/accumulator.h"

#include <arrow/compute/api.h>

#include "base/parallel.h"
#include "query/executor/aggregation/accumulator_parts.h"
#include "query/executor/aggregation/folds.h"

namespace corvane {
namespace {

// `result_of(group)` for some groups, as a column of Int64 or Float64.
Result<ArrayPtr> number_column(size_t begin, size_t end, auto result_of) {
  using Number = typename decltype(result_of(begin))::value_type::value_type;
  Vector<Number> values(end - begin);
  std::optional<Bitmap> valid;
  for (size_t i = 0; i < values.size(); ++i) {
    const auto result = result_of(begin + i);
    if (!result) return Failure(result.error());
    values[i] = result->value_or(0);
    if (*result) continue;
    if (!valid) valid.emplace(values.size(), true);
    valid->clear(i);
  }
  return make_array(arrow::CTypeTraits<Number>::type_singleton(), std::move(values),
                    valid ? std::move(*valid).into_buffer() : nullptr);
}

// `Input` is the type of the argument; void where its values don't matter, and `Fold` for the states of a partial call.
template <class Fold, class Input>
class FoldAccumulator final : public StateAccumulator<Fold> {
 public:
  FoldAccumulator(TypePtr type, QueryMemoryBudget& budget) : StateAccumulator<Fold>(budget), type_(std::move(type)) {}

  Status update(const AccumulatorInput& input) override {
    Fold* const states = this->states_.data();
    if constexpr (std::derived_from<Fold, IntegerSum> && std::same_as<Input, int64_t>) {
      if (!input.groups && input.columns[0]->null_count() == 0) {
        states[0].add_all(values_of<int64_t>(*input.columns[0]).subspan(input.first, input.count));
        return {};
      }
    }
    const auto value_at = reader(input);
    if (input.groups) {
      for_each_value(input, [=](size_t group, size_t row) { take_in(states[group], value_at(row)); });
    } else {
      Fold in_registers = states[0];
      for_each_value(input, [&](size_t, size_t row) { take_in(in_registers, value_at(row)); });
      states[0] = in_registers;
    }
    return {};
  }

  Status merge(Accumulator& later, RowSpan groups, const uint32_t* chosen) override {
    this->merge_states(later, groups, chosen, [](Fold& ours, const Fold& theirs) { ours.merge(theirs); });
    return {};
  }

  Result<ArrayPtr> finish(size_t begin, size_t end) override {
    if (type_->id() == arrow::Type::FIXED_SIZE_BINARY) {
      return make_array(type_, Vector<Fold>(this->states_.begin() + begin, this->states_.begin() + end));
    }
    return restored(TRY(number_column(begin, end, [&](size_t group) { return this->states_[group].result(); })), type_);
  }

 private:
  static void take_in(Fold& state, auto value) {
    if constexpr (std::same_as<Input, Fold>) {
      state.merge(value);
    } else {
      state.add(value);
    }
  }

  static auto reader(const AccumulatorInput& input) {
    if constexpr (std::is_void_v<Input>) {
      return std::identity();
    } else {
      return [values = values_of<Input>(*input.columns[0]).data()](size_t row) { return values[row]; };
    }
  }

  const TypePtr type_;
};

// Keeps every value, and answers with one of them.
class PercentileAccumulator final : public StateAccumulator<std::vector<double>> {
 public:
  PercentileAccumulator(double fraction, QueryMemoryBudget& budget) : StateAccumulator(budget), fraction_(fraction) {}

  Status update(const AccumulatorInput& input) override {
    TRY(hold(input.count * sizeof(double)));
    const std::span<const double> values = values_of<double>(*input.columns[0]);
    for_each_value(input, [&](size_t group, size_t row) { states_[group].push_back(values[row]); });
    return {};
  }

  Status merge(Accumulator& later, RowSpan groups, const uint32_t* chosen) override {
    merge_states(later, groups, chosen, [](std::vector<double>& ours, std::vector<double> theirs) {
      ours.empty() ? void(ours = std::move(theirs)) : void(ours.insert(ours.end(), theirs.begin(), theirs.end()));
    });
    return {};
  }

  Result<ArrayPtr> finish(size_t begin, size_t end) override {
    const size_t groups_per_task = held_bytes() < kParallelBytes ? end - begin : (end - begin) / 64 + 1;
    TRY(parallel_ranges(end - begin, groups_per_task, [&](size_t first, size_t last) {
      for (size_t group = begin + first; group < begin + last; ++group) keep_only_result(states_[group]);
      return Status();
    }));
    return number_column(begin, end, [&](size_t group) -> Result<std::optional<double>> {
      return states_[group].empty() ? std::nullopt : std::optional(states_[group][0]);
    });
  }

 private:
  static constexpr uint64_t kParallelBytes = 1 << 20;

  void keep_only_result(std::vector<double>& values) const {
    if (values.empty()) return;
    const auto numbers_end = std::ranges::partition(values, [](double value) { return !std::isnan(value); }).begin();
    const auto wanted = values.begin() + std::llround(fraction_ * (values.size() - 1));
    if (wanted < numbers_end) std::nth_element(values.begin(), wanted, numbers_end);
    values = std::vector{*wanted};
  }

  const double fraction_;
};

template <class IntegerFold, class FloatFold>
std::unique_ptr<Accumulator> make_fold(const AggregateCall& call, QueryMemoryBudget& budget) {
  if (call.arguments[0].type()->id() == arrow::Type::DOUBLE) {
    return std::make_unique<FoldAccumulator<FloatFold, double>>(call.type, budget);
  }
  return std::make_unique<FoldAccumulator<IntegerFold, int64_t>>(call.type, budget);
}

// The type of the states of `Fold` in a column.
template <class Fold>
TypePtr state_type() {
  return arrow::fixed_size_binary(sizeof(Fold));
}

std::unique_ptr<Accumulator> make_merging(const AggregateCall& call, QueryMemoryBudget& budget) {
  const auto make = [&]<class Fold>(const Fold&) -> std::unique_ptr<Accumulator> {
    return std::make_unique<FoldAccumulator<Fold, Fold>>(call.type, budget);
  };
  static_assert(sizeof(IntegerSum) != sizeof(FloatSum));
  const bool of_floats = call.arguments[0].type()->byte_width() == sizeof(FloatSum);
  if (call.kind == AggregateKind::Count) return make(Counter());
  if (call.kind == AggregateKind::Sum) return of_floats ? make(FloatSum()) : make(IntegerSum());
  return of_floats ? make(Average<FloatSum>()) : make(Average<IntegerSum>());
}

template <bool kMaximum>
std::unique_ptr<Accumulator> make_extreme(const AggregateCall& call, QueryMemoryBudget& budget) {
  if (!arrow::is_primitive(call.type->id())) return make_text_extreme(kMaximum, call.type, budget);
  return make_fold<Extreme<kMaximum, int64_t>, Extreme<kMaximum, double>>(call, budget);
}

}  // namespace

Result<ArrayPtr> restored(const ArrayPtr& values, const TypePtr& type) {
  if (values->type_id() == type->id()) return values;
  if (type->id() == arrow::Type::BOOL) return to_result(arrow::compute::Cast(*values, type));
  if (type->id() == arrow::Type::DATE32)
    return to_result(TRY(arrow::compute::Cast(*values, arrow::int32()))->View(type));
  return to_result(values->View(type));
}

Result<arrow::ArrayVector> accumulator_columns(const AggregateCall& call, const BatchPtr& batch) {
  arrow::ArrayVector columns;
  for (const Expression& argument : call.arguments) {
    const ArrayPtr values = TRY(argument.evaluate(batch));
    const bool is_nested = values->type_id() == arrow::Type::LIST || values->type_id() == arrow::Type::EXTENSION;
    if (call.kind == AggregateKind::First || (call.kind == AggregateKind::Count && !is_text(*values->type()))) {
      columns.push_back(values);
    } else {
      columns.push_back(TRY(comparable(values)));
      // Their bytes do not lead back to them.
      if (is_nested && (call.kind == AggregateKind::Min || call.kind == AggregateKind::Max)) columns.push_back(values);
    }
  }
  return columns;
}

std::optional<AggregateCall> partial_call(AggregateCall call) {
  switch (call.kind) {
    case AggregateKind::Count:
      call.type = state_type<Counter>();
      return call;
    case AggregateKind::Sum:
    case AggregateKind::Avg:
      call.type =
          call.arguments[0].type()->id() == arrow::Type::DOUBLE ? state_type<FloatSum>() : state_type<IntegerSum>();
      return call;
    case AggregateKind::Min:
    case AggregateKind::Max:
      return call;
    default:
      return std::nullopt;
  }
}

AggregateCall merging_call(const AggregateCall& call, Expression partial_results) {
  return {call.kind, {std::move(partial_results)}, call.type};
}

std::unique_ptr<Accumulator> make_accumulator(const AggregateCall& call, QueryMemoryBudget& budget) {
  const bool takes_states = !call.arguments.empty() && call.arguments[0].type()->id() == arrow::Type::FIXED_SIZE_BINARY;
  if (takes_states) return make_merging(call, budget);
  switch (call.kind) {
    case AggregateKind::Count:
    case AggregateKind::CountDistinct:
      return std::make_unique<FoldAccumulator<Counter, void>>(call.type, budget);
    case AggregateKind::Sum:
      return make_fold<IntegerSum, FloatSum>(call, budget);
    case AggregateKind::Avg:
      return make_fold<Average<IntegerSum>, Average<FloatSum>>(call, budget);
    case AggregateKind::Min:
      return make_extreme<false>(call, budget);
    case AggregateKind::Max:
      return make_extreme<true>(call, budget);
    case AggregateKind::Percentile:
      return std::make_unique<PercentileAccumulator>(call.fraction, budget);
    case AggregateKind::CollectList:
    case AggregateKind::CollectSet:
    case AggregateKind::GroupConcat:
      return make_text_joiner(budget);
    case AggregateKind::First:
      break;
  }
  return nullptr;
}

}  // namespace corvane
