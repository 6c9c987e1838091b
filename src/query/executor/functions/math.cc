// The mathematical functions.
#include <cmath>

#include "data/common_type.h"
#include "query/executor/expressions/cast.h"
#include "query/executor/functions/registry.h"

namespace corvane {
namespace {

using OptionalInteger = std::optional<int64_t>;
using OptionalFloat = std::optional<double>;

// For a function whose result has the type of its argument.
template <auto kOfInteger, auto kOfFloat>
Result<NodePtr> by_number(Call& call) {
  return is_integer(*call.arguments[0]) ? per_row<kOfInteger>(call) : per_row<kOfFloat>(call);
}

// For one that leaves an integer as it is.
template <auto kOfFloat>
Result<NodePtr> to_integral(Call& call) {
  return is_integer(*call.arguments[0]) ? call.arguments[0] : per_row<kOfFloat>(call);
}

template <double (*kFunction)(double)>
double of_float(double x) {
  return kFunction(x);
}

template <double (*kLogarithm)(double)>
double of_positive(double x) {
  return x > 0 ? kLogarithm(x) : NAN;
}

// As `std::round`, which is a call into the library.
double half_away_from_zero(double x) { return std::trunc(x + std::copysign(0.49999999999999994, x)); }

double power_of_ten(int64_t exponent) {
  constexpr double kFirst[] = {1, 1e1, 1e2, 1e3, 1e4, 1e5, 1e6, 1e7, 1e8};
  return exponent < std::ssize(kFirst) ? kFirst[exponent] : __builtin_powi(10.0, static_cast<int>(exponent));
}

template <double (*kRound)(double)>
double at_digits(double x, OptionalInteger digits) {
  if (digits.value_or(0) == 0) return kRound(x);
  // Powers of ten are exact up to 1e22 and their inverses are not, so negative digits divide.
  const double factor = power_of_ten(std::abs(std::clamp<int64_t>(*digits, -400, 400)));
  if (*digits < 0) return std::isfinite(factor) ? kRound(x / factor) * factor : std::isfinite(x) ? 0 : x;
  return std::abs(x * factor) < 0x1p53 ? kRound(x * factor) / factor : x;
}

// Digits behind the point change no integer; -2 gives hundreds.
template <bool kHalfAwayFromZero>
Result<int64_t> integer_at_digits(int64_t x, OptionalInteger digits) {
  if (digits.value_or(0) >= 0) return x;
  if (*digits < -19) return 0;
  __int128 unit = 1;
  for (int64_t digit = *digits; digit < 0; ++digit) unit *= 10;
  const __int128 rest = x % unit;
  __int128 rounded = x - rest;
  if (kHalfAwayFromZero && 2 * (rest < 0 ? -rest : rest) >= unit) rounded += x < 0 ? -unit : unit;
  if (rounded < INT64_MIN || rounded > INT64_MAX)
    return invalid_data("Arithmetic overflow: ROUND(", x, ", ", *digits, ')');
  return static_cast<int64_t>(rounded);
}

template <bool kHalfAwayFromZero>
Result<NodePtr> round_at_digits(Call& call) {
  if (!is_integer(*call.arguments[0])) {
    return kHalfAwayFromZero ? per_row<at_digits<half_away_from_zero>>(call) : per_row<at_digits<std::trunc>>(call);
  }
  const Value* digits = constant_of(call.arguments[1]);
  if (digits && (digits->is_null() || digits->as_int64() >= 0)) return call.arguments[0];
  return per_row<integer_at_digits<kHalfAwayFromZero>>(call);
}

Result<int64_t> integer_abs(int64_t x) {
  if (x == INT64_MIN) return invalid_data("Arithmetic overflow: ABS(", x, ')');
  return std::abs(x);
}

int64_t sign(double x) { return (x > 0) - (x < 0); }
double power(double base, double exponent) { return std::pow(base, exponent); }

OptionalInteger modulo(int64_t dividend, int64_t divisor) {
  if (divisor == 0) return {};
  return divisor == -1 ? 0 : dividend % divisor;
}

OptionalFloat logarithm_to_base(double base, double x) {
  if (base <= 0 || base == 1 || x <= 0) return {};
  return std::log(x) / std::log(base);
}

Result<NodePtr> logarithm(Call& call) {
  if (call.arguments.size() == 1) return per_row<of_positive<std::log>>(call);
  return per_row<logarithm_to_base>(call);
}

// NULLs are passed over, and so is NaN while there is a number.
template <class T, class Beats>
std::optional<T> best_in(const std::vector<Cells<T>>& columns, size_t row) {
  std::optional<T> best;
  for (const Cells<T>& column : columns) {
    if (column.is_null(row)) continue;
    const T value = column[row];
    if (!best || Beats()(value, *best) || *best != *best) best = value;
  }
  return best;
}

template <class T, class Beats>
Result<ArrayPtr> extreme_kernel(const TypePtr& type, const Arguments& arguments) {
  const std::vector<Cells<T>> columns(arguments.operands.begin(), arguments.operands.end());
  Vector<T> values(arguments.rows);
  NullMarks nulls(arguments.rows);
  for (size_t row = 0; row < arguments.rows; ++row) {
    const std::optional<T> best = best_in<T, Beats>(columns, row);
    if (!best) nulls.mark(row);
    values[row] = best.value_or(T());
  }
  return fixed_width_array(type, arguments.rows, to_buffer(std::move(values)), std::move(nulls).into_validity());
}

template <class Beats>
Result<ArrayPtr> extreme_text_kernel(const Arguments& arguments) {
  const std::vector<TextCells> columns(arguments.operands.begin(), arguments.operands.end());
  TextWriter writer(arguments);
  for (size_t row = 0; row < arguments.rows; ++row) {
    if (const auto best = best_in<std::string_view, Beats>(columns, row)) {
      TRY(writer.append(*best));
      TRY(writer.end_row());
    } else {
      writer.end_null_row();
    }
  }
  return std::move(writer).finish();
}

template <class Beats>
Result<NodePtr> extreme(Call& call) {
  TypePtr type = arrow::null();
  for (const NodePtr& argument : call.arguments) type = TRY(common_type(call.name, type, *argument));
  for (NodePtr& argument : call.arguments) argument = widened(std::move(argument), type);
  const auto apply = [&](auto kernel) { return apply_kernel(std::move(kernel), type, std::move(call.arguments)); };
  switch (type->id()) {
    case arrow::Type::NA:
      return call.arguments[0];
    case arrow::Type::DATE32:
      return apply(std::bind_front(extreme_kernel<int32_t, Beats>, type));
    case arrow::Type::INT64:
    case arrow::Type::TIMESTAMP:
      return apply(std::bind_front(extreme_kernel<int64_t, Beats>, type));
    case arrow::Type::DOUBLE:
      return apply(std::bind_front(extreme_kernel<double, Beats>, type));
    case arrow::Type::STRING:
      return apply(extreme_text_kernel<Beats>);
    default:
      return invalid_data(call.name, " cannot take a value of type ", type_name(*type));
  }
}

constexpr std::string_view kNumeric = "{} requires numeric argument", kNumbers = "{} requires numeric arguments";

// clang-format off
constexpr FunctionEntry kMathFunctions[] = {
    {"ABS", 1, 1, "ABS requires exactly 1 argument", "N", kNumeric, by_number<integer_abs, of_float<std::fabs>>},
    {"SQRT", 1, 1, "", "F", kNumeric, per_row<of_float<std::sqrt>>},
    {"SIGN", 1, 1, "", "F", kNumeric, per_row<sign>},
    {"POW POWER", 2, 2, "POWER requires 2 arguments", "F", kNumbers, per_row<power>},
    {"EXP", 1, 1, "", "F", kNumeric, per_row<of_float<std::exp>>},
    {"LN", 1, 1, "", "F", kNumeric, per_row<of_positive<std::log>>},
    {"LOG", 1, 2, "LOG requires 1 or 2 arguments", "F", kNumbers, logarithm},
    {"LOG2", 1, 1, "", "F", kNumeric, per_row<of_positive<std::log2>>},
    {"LOG10", 1, 1, "", "F", kNumeric, per_row<of_positive<std::log10>>},
    {"SIN", 1, 1, "", "F", kNumeric, per_row<of_float<std::sin>>},
    {"COS", 1, 1, "", "F", kNumeric, per_row<of_float<std::cos>>},
    {"TAN", 1, 1, "", "F", kNumeric, per_row<of_float<std::tan>>},
    {"ASIN", 1, 1, "", "F", kNumeric, per_row<of_float<std::asin>>},
    {"ACOS", 1, 1, "", "F", kNumeric, per_row<of_float<std::acos>>},
    {"ATAN", 1, 1, "", "F", kNumeric, per_row<of_float<std::atan>>},
    {"CEIL CEILING", 1, 1, "", "N", kNumeric, to_integral<of_float<std::ceil>>},
    {"FLOOR", 1, 1, "", "N", kNumeric, to_integral<of_float<std::floor>>},
    {"ROUND", 1, 2, "ROUND requires 1-2 arguments", "Ni", kNumeric, round_at_digits<true>},
    {"TRUNC TRUNCATE", 1, 2, "TRUNCATE requires 1-2 arguments", "Ni", "TRUNCATE requires numeric",
     round_at_digits<false>},
    {"MOD", 2, 2, "MOD requires 2 arguments", "I", "MOD requires integer arguments", per_row<modulo>},
    {"GREATEST", 1, kMany, "{} requires at least 1 argument", "=", "", extreme<std::greater<>>},
    {"LEAST", 1, kMany, "{} requires at least 1 argument", "=", "", extreme<std::less<>>},
};
// clang-format on

}  // namespace

Family math_functions() { return kMathFunctions; }

}  // namespace corvane
