#include "query/executor/aggregation/accumulator.h"

#include <arrow/compute/api.h>

#include "data/folds.h"
#include "query/executor/aggregation/accumulator_parts.h"
#include "query/executor/expressions/operand.h"

namespace corvane {
namespace {

using enum AggregateKind;

bool can_share(const AggregateCall& one, const AggregateCall& other) {
  if (one.arguments.empty() || other.arguments.empty() || !one.arguments[0].is_copy_of(other.arguments[0])) {
    return false;
  }
  if (one.kind == Percentile) return other.kind == one.kind;
  return one.traits().sums_up && other.traits().sums_up && arrow::is_primitive(one.arguments[0].type()->id());
}

// Whether Booleans are added up as they are.
bool adds_flags(const SharedCalls& calls) {
  const auto is_extreme = [](const AggregateCall* call) { return call->kind == Min || call->kind == Max; };
  return !calls[0]->arguments.empty() && calls[0]->arguments[0].type()->id() == arrow::Type::BOOL &&
         calls[0]->traits().sums_up && std::ranges::none_of(calls, is_extreme);
}

size_t count_values(const AccumulatorInput& input) {
  const arrow::Array* column = input.columns.empty() ? nullptr : input.columns[0].get();
  if (!column || column->null_count() == 0) return input.count;
  return Bitmap::copy_of(column->null_bitmap_data(), column->offset() + input.first, input.count).count();
}

// What `Parts` keep of the numbers of one column; without any, how many rows have a value. `Input` is the type of these
// numbers, a Boolean for those that are 1 or 0, or the state for the results of a partial call.
template <class Input, class Number, class... Parts>
class NumberAccumulator final : public StateAccumulator<Summary<Parts...>> {
  using State = Summary<Parts...>;
  template <class Part>
  static constexpr bool kHas = std::derived_from<State, Part>;

  // An addition waits for the one before it to the same state. While there are few groups, that is often that of the
  // row before, so neighbours add to different copies.
  static constexpr size_t kCopies = 4, kMostCopiedGroups = 32, kFewestRows = crossover(1024);

 public:
  NumberAccumulator(SharedCalls calls, QueryMemoryBudget& budget)
      : StateAccumulator<State>(budget), calls_(std::move(calls)) {}

  Status update(const AccumulatorInput& input) override {
    State* const states = this->states_.data();
    const auto value_at = reader(input);
    if (!input.groups) {
      update_only_group(states[0], input, value_at);
      return {};
    }
    const bool has_few_groups = this->states_.size() <= kMostCopiedGroups && input.count >= kFewestRows;
    if (has_few_groups && update_by_copies(input, value_at)) return {};
    for_each_value(input, [=](size_t group, size_t row) { take_in(states[group], value_at(row)); });
    return {};
  }

  Status merge(Accumulator& later, RowSpan groups, const uint32_t* chosen) override {
    this->merge_states(later, groups, chosen, [](State& ours, const State& theirs) { ours.merge(theirs); });
    return {};
  }

  Result<ArrayPtr> finish(size_t index, size_t begin, size_t end) override {
    const AggregateCall& call = *calls_[index];
    const auto column = [&](auto result_of) -> Result<ArrayPtr> {
      const auto of_group = [&](size_t group) { return result_of(this->states_[group]); };
      return restored(TRY(number_column(begin, end, of_group)), call.type);
    };
    if (call.type->id() == arrow::Type::FIXED_SIZE_BINARY) return states_for(call, begin, end);
    switch (call.kind) {
      case Count:
        return column([](const State& state) -> Result<std::optional<int64_t>> { return state.count; });
      case Sum:
        if constexpr (kHas<SumOf<Number>>) return column([](const State& state) { return sum_of(state); });
        break;
      case Avg:
        if constexpr (kHas<SumOf<Number>>) {
          return column([](const State& state) -> Result<std::optional<double>> { return average_of(state); });
        }
        break;
      case Min:
        if constexpr (kHas<Extreme<false, Number>>) return column(best<false>);
        break;
      case Max:
        if constexpr (kHas<Extreme<true, Number>>) return column(best<true>);
        break;
      case CountDistinct:
      case Percentile:
      case CollectList:
      case CollectSet:
      case GroupConcat:
      case First:
        break;  // have other accumulators
    }
    std::unreachable();
  }

 private:
  static constexpr bool kMerges = std::same_as<Input, State>;

  static auto reader(const AccumulatorInput& input) {
    if constexpr (sizeof...(Parts) == 0 && !kMerges) {
      return std::identity();
    } else if constexpr (std::same_as<Input, bool>) {
      check_held_as<bool>(*input.columns[0]);
      const arrow::ArrayData& flags = *input.columns[0]->data();
      return [bits = flags.buffers[1]->data(), offset = flags.offset](size_t row) -> int64_t {
        return arrow::bit_util::GetBit(bits, offset + row);
      };
    } else {
      check_held_as<Input>(*input.columns[0]);
      return [values = values_of<Input>(*input.columns[0]).data()](size_t row) { return values[row]; };
    }
  }

  // Of 0.0 and -0.0 the first counts as an extreme.
  template <bool kMaximum>
  static bool has_both_zeros(std::span<const State> copies) {
    bool found[2] = {};
    if constexpr (std::same_as<Number, double> && kHas<Extreme<kMaximum, Number>>) {
      for (const State& copy : copies) {
        const double best = best_of<kMaximum, Number>(copy);
        if (best == 0) found[std::signbit(best)] = true;
      }
    }
    return found[0] && found[1];
  }

  // Changes nothing where the copies may not tell which zero came first. Inlined, its loop takes a seventh longer.
  [[gnu::noinline]] bool update_by_copies(const AccumulatorInput& input, auto value_at) {
    std::array<State, kCopies * kMostCopiedGroups> copies{};
    for_each_value(input, [=, states = copies.data()](size_t group, size_t row) {
      take_in(states[group * kCopies + row % kCopies], value_at(row));
    });
    if (has_both_zeros<false>(copies) || has_both_zeros<true>(copies)) return false;
    for (size_t i = 0; i < kCopies * this->states_.size(); ++i) this->states_[i / kCopies].merge(copies[i]);
    return true;
  }

  static void take_in(State& state, auto value) {
    if constexpr (kMerges) {
      state.merge(value);
    } else {
      state.add(value);
    }
  }

  static void update_only_group(State& state, const AccumulatorInput& input, auto value_at) {
    if constexpr (sizeof...(Parts) == 0 && !kMerges) {
      state.count += count_values(input);
      return;
    } else if constexpr (std::same_as<Input, int64_t> || std::same_as<Input, double>) {
      const arrow::Array& column = *input.columns[0];
      const std::span<const Input> values = values_of<Input>(column).subspan(input.first, input.count);
      if (column.null_count() == 0) return state.add_all(values);
      // First the values alone, brought together without a branch that NULLs would mislead.
      const uint8_t* const validity = column.null_bitmap_data();
      RawVector<Input> present(values.size());
      Input* out = present.data();
      for (size_t i = 0, bit = column.offset() + input.first; i < values.size(); ++i, ++bit) {
        *out = values[i];
        out += arrow::bit_util::GetBit(validity, bit);
      }
      return state.add_all(std::span<const Input>(present.data(), out));
    } else if constexpr (std::same_as<Input, bool>) {
      if (input.columns[0]->null_count() == 0) {
        const arrow::ArrayData& flags = *input.columns[0]->data();
        const Bitmap trues = Bitmap::copy_of(flags.buffers[1]->data(), flags.offset + input.first, input.count);
        return state.merge({static_cast<int64_t>(input.count), IntegerSum::of(trues.count())});
      }
    }
    State in_registers = state;
    for_each_value(input, [&](size_t, size_t row) { take_in(in_registers, value_at(row)); });
    state = in_registers;
  }

  // What a merging call needs of the states.
  Result<ArrayPtr> states_for(const AggregateCall& call, size_t begin, size_t end) const {
    const auto make = [&]<class Part>(std::type_identity<Part>) {
      Vector<Part> parts;
      for (size_t group = begin; group < end; ++group) parts.push_back(Part(this->states_[group]));
      return make_array(call.type, std::move(parts));
    };
    if constexpr (kHas<SumOf<Number>>) {
      if (call.kind != Count) return make(std::type_identity<Summary<SumOf<Number>>>());
    }
    return make(std::type_identity<Summary<>>());
  }

  template <bool kMaximum>
  static Result<std::optional<Number>> best(const State& state) {
    if (state.count == 0) return std::nullopt;
    return best_of<kMaximum, Number>(state);
  }

  const SharedCalls calls_;
};

template <class Number>
std::unique_ptr<Accumulator> make_numbers(SharedCalls calls, QueryMemoryBudget& budget) {
  const auto has = [&](auto... kinds) {
    return std::ranges::any_of(calls, [&](const AggregateCall* call) { return ((call->kind == kinds) || ...); });
  };
  const auto make = [&]<class... Parts>(std::type_identity<Parts>...) -> std::unique_ptr<Accumulator> {
    return std::make_unique<NumberAccumulator<Number, Number, Parts...>>(std::move(calls), budget);
  };
  constexpr std::type_identity<SumOf<Number>> sum;
  constexpr std::type_identity<Extreme<false, Number>> least;
  constexpr std::type_identity<Extreme<true, Number>> greatest;
  const bool has_least = has(Min), has_greatest = has(Max);
  if (has(Sum, Avg)) {
    return has_least || has_greatest ? make(sum, least, greatest) : make(sum);
  }
  if (has_least) return has_greatest ? make(least, greatest) : make(least);
  return has_greatest ? make(greatest) : make();
}

// The type of a column of states.
template <class State>
TypePtr state_type() {
  return arrow::fixed_size_binary(sizeof(State));
}

std::unique_ptr<Accumulator> make_merging(SharedCalls calls, QueryMemoryBudget& budget) {
  const auto make = [&]<class Number, class... Parts>(Number, std::type_identity<Parts>...) {
    return std::make_unique<NumberAccumulator<Summary<Parts...>, Number, Parts...>>(std::move(calls), budget);
  };
  if (calls[0]->kind == Count) return make(int64_t());
  if (calls[0]->merges_floats) return make(double(), std::type_identity<FloatSum>());
  return make(int64_t(), std::type_identity<IntegerSum>());
}

}  // namespace

Result<ArrayPtr> restored(const ArrayPtr& values, const TypePtr& type) {
  if (values->type_id() == type->id()) return values;
  if (type->id() == arrow::Type::BOOL) return to_result(arrow::compute::Cast(*values, type));
  if (type->id() == arrow::Type::DATE32)
    return to_result(TRY(arrow::compute::Cast(*values, arrow::int32()))->View(type));
  return to_result(values->View(type));
}

std::vector<SharedCalls> share_states(std::span<const AggregateCall* const> calls) {
  std::vector<SharedCalls> states;
  for (const AggregateCall* call : calls) {
    const auto shared =
        std::ranges::find_if(states, [&](const SharedCalls& known) { return can_share(*known[0], *call); });
    shared == states.end() ? states.push_back({call}) : shared->push_back(call);
  }
  return states;
}

bool has_small_state(const SharedCalls& calls) {
  const AggregateCall& call = *calls[0];
  return call.traits().sums_up && ((call.kind != Min && call.kind != Max) || arrow::is_primitive(call.type->id()));
}

Result<arrow::ArrayVector> accumulator_columns(const SharedCalls& calls, arrow::ArrayVector arguments) {
  const AggregateKind kind = calls[0]->kind;
  if (kind == First) return arguments;
  arrow::ArrayVector columns;
  for (const ArrayPtr& values : arguments) {
    const bool only_counts = calls.size() == 1 && kind == Count && !is_text(*values->type());
    columns.push_back(only_counts || adds_flags(calls) ? values : TRY(comparable(values)));
  }
  return columns;
}

std::optional<AggregateCall> partial_call(AggregateCall call) {
  switch (call.kind) {
    case Count:
      call.type = state_type<Summary<>>();
      return call;
    case Sum:
    case Avg:
      call.type = call.arguments[0].type()->id() == arrow::Type::DOUBLE ? state_type<Summary<FloatSum>>()
                                                                        : state_type<Summary<IntegerSum>>();
      return call;
    case Min:
    case Max:
      return call;
    case CountDistinct:
    case Percentile:
    case CollectList:
    case CollectSet:
    case GroupConcat:
    case First:
      return std::nullopt;
  }
  std::unreachable();
}

AggregateCall merging_call(const AggregateCall& call, Expression partial_results) {
  const bool has_floats = !call.arguments.empty() && call.arguments[0].type()->id() == arrow::Type::DOUBLE;
  return {.kind = call.kind, .arguments = {std::move(partial_results)}, .type = call.type, .merges_floats = has_floats};
}

std::unique_ptr<Accumulator> make_accumulator(SharedCalls calls, QueryMemoryBudget& budget) {
  const AggregateCall& first = *calls[0];
  const bool takes_states =
      !first.arguments.empty() && first.arguments[0].type()->id() == arrow::Type::FIXED_SIZE_BINARY;
  if (takes_states) return make_merging(std::move(calls), budget);
  switch (first.kind) {
    case Min:
    case Max:
      if (arrow::is_primitive(first.type->id())) break;
      return make_text_extreme(first.kind == Max, first.type, budget);
    case CountDistinct:
      return make_distinct_counter(budget);
    case Percentile:
      return make_percentiles(std::move(calls), budget);
    case CollectList:
    case CollectSet:
    case GroupConcat:
      return make_text_joiner(budget);
    case First:
      return nullptr;
    case Count:
    case Sum:
    case Avg:
      break;
  }
  if (adds_flags(calls) && !std::ranges::all_of(calls, [](auto call) { return call->kind == Count; })) {
    return std::make_unique<NumberAccumulator<bool, int64_t, IntegerSum>>(std::move(calls), budget);
  }
  const bool is_float = !first.arguments.empty() && first.arguments[0].type()->id() == arrow::Type::DOUBLE;
  return is_float ? make_numbers<double>(std::move(calls), budget) : make_numbers<int64_t>(std::move(calls), budget);
}

}  // namespace corvane
