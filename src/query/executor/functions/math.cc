// The mathematical functions.
#include <cmath>

#include "query/executor/expressions/arithmetic.h"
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
Result<NodePtr> rounding(Call& call) {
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

int64_t integer_abs(int64_t x) { return x < 0 ? wrapping_minus(x) : x; }
int64_t integer_sqrt(int64_t x) { return x < 0 ? 0 : static_cast<int64_t>(std::sqrt(static_cast<double>(x))); }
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

// NaN stays only where there is no number.
template <class Beats>
Result<ArrayPtr> extreme_kernel(const Arguments& arguments) {
  Vector<double> values(arguments.rows, NAN);
  Bitmap validity(arguments.rows, false);
  for (const Operand& operand : arguments.operands) {
    const Cells<double> cells(operand);
    for (size_t row = 0; row < arguments.rows; ++row) {
      const double value = cells.is_null(row) ? NAN : cells[row], best = std::isnan(values[row]) ? value : values[row];
      values[row] = Beats()(value, best) ? value : best;
    }
    validity.add(operand.present(arguments.rows));
  }
  return make_array(arrow::float64(), std::move(values), std::move(validity).into_buffer());
}

template <class Beats>
Result<NodePtr> extreme(Call& call) {
  return apply_kernel(extreme_kernel<Beats>, arrow::float64(), std::move(call.arguments));
}

constexpr std::string_view kOne = "{} requires 1 argument", kAtLeastOne = "{} requires at least 1 argument",
                           kNumeric = "{} requires numeric argument";

// clang-format off
constexpr FunctionEntry kFunctions[] = {
    {"ABS", 1, 1, "ABS requires exactly 1 argument", "N", kNumeric, by_number<integer_abs, of_float<std::fabs>>},
    {"SQRT", 1, 1, kOne, "N", kNumeric, by_number<integer_sqrt, of_float<std::sqrt>>},
    {"SIGN", 1, 1, kOne, "f", "", per_row<sign>},
    {"POW POWER", 2, 2, "POWER requires 2 arguments", "f", "", per_row<power>},
    {"EXP", 1, kMany, kAtLeastOne, "f-", "", per_row<of_float<std::exp>>},
    {"LN", 1, kMany, kAtLeastOne, "f-", "", per_row<of_positive<std::log>>},
    {"LOG", 1, 2, "LOG requires 1 or 2 arguments", "f", "", logarithm},
    {"LOG2", 1, kMany, kAtLeastOne, "f-", "", per_row<of_positive<std::log2>>},
    {"LOG10", 1, kMany, kAtLeastOne, "f-", "", per_row<of_positive<std::log10>>},
    {"SIN", 1, kMany, kAtLeastOne, "f-", "", per_row<of_float<std::sin>>},
    {"COS", 1, kMany, kAtLeastOne, "f-", "", per_row<of_float<std::cos>>},
    {"TAN", 1, kMany, kAtLeastOne, "f-", "", per_row<of_float<std::tan>>},
    {"ASIN", 1, kMany, kAtLeastOne, "f-", "", per_row<of_float<std::asin>>},
    {"ACOS", 1, kMany, kAtLeastOne, "f-", "", per_row<of_float<std::acos>>},
    {"ATAN", 1, kMany, kAtLeastOne, "f-", "", per_row<of_float<std::atan>>},
    {"CEIL CEILING", 1, 1, kOne, "N", kNumeric, rounding<of_float<std::ceil>>},
    {"FLOOR", 1, 1, kOne, "N", kNumeric, rounding<of_float<std::floor>>},
    {"ROUND", 1, 2, "ROUND requires 1-2 arguments", "Ni", kNumeric, rounding<at_digits<half_away_from_zero>>},
    {"TRUNC TRUNCATE", 1, 2, "TRUNCATE requires 1-2 arguments", "Ni", "TRUNCATE requires numeric",
     rounding<at_digits<std::trunc>>},
    {"MOD", 2, 2, "MOD requires 2 arguments", "I", "MOD requires integer arguments", per_row<modulo>},
    {"GREATEST", 1, kMany, kAtLeastOne, "f", "", extreme<std::greater<>>},
    {"LEAST", 1, kMany, kAtLeastOne, "f", "", extreme<std::less<>>},
};
// clang-format on

}  // namespace

Family math_functions() { return kFunctions; }

}  // namespace corvane
