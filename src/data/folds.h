// Counts, sums and extremes of numbers, as groups, windows and the totals of tables share them. A new one has seen no
// value.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>
#include <limits>
#include <numeric>
#include <optional>
#include <span>

#include "base/result.h"

namespace corvane {

// Exact in any order of additions: only a total that doesn't fit is an overflow.
struct IntegerSum {
  using Value = int64_t;

  int64_t wrapped = 0;
  int64_t wraps = 0;  // the total is `wrapped + wraps * 2^64`

  void add(int64_t value) {
    if (__builtin_add_overflow(wrapped, value, &wrapped)) [[unlikely]]
      wraps += value < 0 ? -1 : 1;
  }
  // Halves of the values of one batch cannot overflow, so the loop needs no check and is vectorised.
  template <std::signed_integral T>
  void add_all(std::span<const T> values) {
    int64_t low = 0, high = 0;
    for (const int64_t value : values) {
      low += value & UINT32_MAX;
      high += value >> 32;
    }
    merge(of((static_cast<__int128>(high) << 32) + low));
  }
  void merge(const IntegerSum& other) {
    add(other.wrapped);
    wraps += other.wraps;
  }

  static IntegerSum of(__int128 total) {
    const auto wrapped = static_cast<int64_t>(total);
    return {wrapped, static_cast<int64_t>((total - wrapped) >> 64)};
  }
  // As if each value had come so many times.
  IntegerSum repeated(int64_t times) const { return of(((static_cast<__int128>(wraps) << 64) + wrapped) * times); }
  Result<int64_t> total() const {
    if (wraps != 0) return invalid_data("Arithmetic overflow: SUM does not fit into Int64");
    return wrapped;
  }
  double rounded() const { return static_cast<double>(wrapped) + static_cast<double>(wraps) * 0x1p64; }
};

// A sum with what its additions have rounded off, twice the digits of a float together. So it is rounded only once, at
// the end, and does not show in which order the values came, nor how they were cut into morsels.
struct FloatSum {
  using Value = double;

  double sum = 0;
  double rest = 0;

  void add(double value) { add(value, sum, rest); }
  // The same for vectors of floats.
  template <class Floats>
  static void add(Floats value, Floats& sum, Floats& rest) {
    const Floats before = sum;
    sum += value;
    const Floats added = sum - before;
    rest += (before - (sum - added)) + (value - added);
  }
  // An addition waits for the one before it, so several sums grow side by side, which the compiler vectorises.
  void add_all(std::span<const double> values) {
    constexpr size_t kLanes = 8;
    std::array<double, kLanes> sums{}, rests{};
    size_t i = 0;
    for (; i + kLanes <= values.size(); i += kLanes) {
      for (size_t lane = 0; lane < kLanes; ++lane) {
        FloatSum next{sums[lane], rests[lane]};
        next.add(values[i + lane]);
        sums[lane] = next.sum;
        rests[lane] = next.rest;
      }
    }
    for (; i < values.size(); ++i) add(values[i]);
    for (size_t lane = 0; lane < kLanes; ++lane) merge({sums[lane], rests[lane]});
  }
  void merge(const FloatSum& other) {
    add(other.sum);
    rest += other.rest;
  }

  FloatSum repeated(int64_t times) const {
    const auto factor = static_cast<double>(times);
    const double product = sum * factor;
    return {product, rest * factor + std::fma(sum, factor, -product)};
  }
  Result<double> total() const { return rounded(); }
  // After an infinity or a NaN the rest is none.
  double rounded() const { return std::isfinite(sum) ? sum + rest : sum; }
};

template <class Number>
using SumOf = std::conditional_t<std::is_same_v<Number, double>, FloatSum, IntegerSum>;

// Whether `value` takes the place of `best` as the minimum or maximum. NaN counts only while there is no number.
template <bool kMaximum, class T>
bool improves(const T& value, const T& best) {
  if constexpr (std::is_floating_point_v<T>) {
    if (std::isnan(best)) return true;
  }
  return kMaximum ? best < value : value < best;
}

template <bool kMaximum, class T>
struct Extreme {
  using Limits = std::numeric_limits<T>;
  T best = Limits::has_quiet_NaN ? Limits::quiet_NaN() : kMaximum ? Limits::lowest() : Limits::max();

  void add(T value) { best = improves<kMaximum>(value, best) ? value : best; }
  void add_all(auto values) {
    if constexpr (std::is_floating_point_v<T>) {
      const T found = best_number(values);
      // Only a finite one is sure to stand among the values. Of 0.0 and -0.0 the first counts.
      if (std::isfinite(found)) return add(found == 0 ? *std::ranges::find(values, found) : found);
    }
    for (const T value : values) add(value);
  }
  void merge(const Extreme& other) { add(other.best); }

 private:
  // An infinity where there is no number. Several are sought side by side, so that the loop is vectorised.
  static T best_number(std::span<const T> values) {
    constexpr size_t kLanes = 16;
    constexpr T kWorst = kMaximum ? -Limits::infinity() : Limits::infinity();
    std::array<T, kLanes> found;
    found.fill(kWorst);
    const auto better = [](T value, T best) { return (kMaximum ? value > best : value < best) ? value : best; };
    size_t i = 0;
    for (; i + kLanes <= values.size(); i += kLanes) {
      for (size_t lane = 0; lane < kLanes; ++lane) found[lane] = better(values[i + lane], found[lane]);
    }
    for (; i < values.size(); ++i) found[0] = better(values[i], found[0]);
    return std::accumulate(found.begin(), found.end(), kWorst, [&](T best, T value) { return better(value, best); });
  }
};

// The minimum or maximum that a summary has found.
template <bool kMaximum, class T>
T best_of(const Extreme<kMaximum, T>& extreme) {
  return extreme.best;
}

// How many values there were, and what `Parts` make of them.
template <class... Parts>
struct Summary : Parts... {
  Summary() = default;
  Summary(int64_t count, const Parts&... parts) : Parts(parts)..., count(count) {}
  // What a summary with more parts has of these.
  template <class... More>
  explicit Summary(const Summary<More...>& other) : Parts(other)..., count(other.count) {}

  int64_t count = 0;

  void add([[maybe_unused]] auto value) {
    ++count;
    (Parts::add(value), ...);
  }
  void add_all(auto values) {
    count += std::ssize(values);
    (Parts::add_all(values), ...);
  }
  void merge(const Summary& other) {
    count += other.count;
    (Parts::merge(other), ...);
  }
  Summary repeated(int64_t times) const {
    return Summary(count * times, static_cast<const Parts&>(*this).repeated(times)...);
  }
};

// Nothing without a value.
template <class Summary>
Result<std::optional<typename Summary::Value>> sum_of(const Summary& values) {
  if (values.count == 0) return std::nullopt;
  return TRY(values.total());
}
std::optional<double> average_of(const auto& values) {
  return values.count ? std::optional(values.rounded() / values.count) : std::nullopt;
}

}  // namespace corvane
