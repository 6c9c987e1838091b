#include "data/folds.h"
#include "query/executor/aggregation/accumulator.h"
#include "query/executor/expressions/choice.h"
#include "query/executor/expressions/kernel.h"

namespace corvane {
namespace {

// Some hundred counts of this size can still be added up.
constexpr int64_t kMostRepeats = int64_t{1} << 55;

Result<int64_t> product(int64_t count, std::span<const Cells<int64_t>> repeats, size_t row) {
  for (const Cells<int64_t>& times : repeats) {
    if (times.is_null(row)) continue;
    if (__builtin_mul_overflow(count, times[row], &count) || count > kMostRepeats) {
      return invalid_data("Arithmetic overflow: a join has too many rows to be counted");
    }
  }
  return count;
}

// The state of each row, which `state_of(row)` gives for the row alone.
template <class State>
Result<ArrayPtr> repeat(const Arguments& arguments, const TypePtr& type, bool has_value, auto state_of) {
  std::vector<Cells<int64_t>> repeats;
  for (const Operand& times : arguments.operands.subspan(has_value)) repeats.emplace_back(times);
  const std::optional<Bitmap> valid = has_value ? std::optional(arguments[0].present(arguments.rows)) : std::nullopt;
  Vector<State> states(arguments.rows);
  for (size_t row = 0; row < arguments.rows; ++row) {
    if (valid && !(*valid)[row]) continue;
    const State once = state_of(row);
    const int64_t count = TRY(product(once.count, repeats, row));
    states[row] = once.repeated(once.count ? count / once.count : 0);
  }
  return make_array(type, std::move(states), valid ? Bitmap(*valid).into_buffer() : nullptr);
}

template <class State>
Kernel repeating(const TypePtr& type, const std::optional<Expression>& value) {
  if (value && value->type()->id() == arrow::Type::FIXED_SIZE_BINARY) {
    return [type](const Arguments& arguments) {
      const Cells<State> states(arguments[0]);
      return repeat<State>(arguments, type, true, [&](size_t row) { return states[row]; });
    };
  }
  return [type, has_value = value.has_value()](const Arguments& arguments) -> Result<ArrayPtr> {
    if constexpr (requires { typename State::Value; }) {
      const Cells<typename State::Value> values(arguments[0]);
      return repeat<State>(arguments, type, true, [&](size_t row) {
        State state;
        state.add(values[row]);
        return state;
      });
    } else {
      return repeat<State>(arguments, type, has_value, [](size_t) { return State(1); });
    }
  };
}

}  // namespace

Expression repeated_results(const AggregateCall& call, const std::optional<Expression>& value,
                            const std::vector<Expression>& repeats) {
  const TypePtr type = partial_call(call)->type;
  Nodes operands;
  if (value) {
    const bool sums_flags = call.kind != AggregateKind::Count && value->type()->id() == arrow::Type::BOOL;
    operands.push_back(sums_flags ? std::make_shared<FlagNode>(value->root()) : value->root());
  }
  for (const Expression& times : repeats) operands.push_back(times.root());
  const bool has_floats = !call.arguments.empty() && call.arguments[0].type()->id() == arrow::Type::DOUBLE;
  Kernel kernel = call.kind == AggregateKind::Count ? repeating<Summary<>>(type, value)
                  : has_floats                      ? repeating<Summary<FloatSum>>(type, value)
                                                    : repeating<Summary<IntegerSum>>(type, value);
  return Expression(apply_kernel(std::move(kernel), type, std::move(operands), Effort::Light));
}

}  // namespace corvane
