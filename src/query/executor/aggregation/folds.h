// The aggregates whose state is a few numbers, as groups and windows share them. A new one has seen no value.
#pragma once

#include <cmath>
#include <limits>
#include <span>

#include "base/result.h"

namespace corvane {

struct Counter {
  int64_t count = 0;

  void add(auto) { ++count; }
  void merge(const Counter& other) { count += other.count; }
  Result<std::optional<int64_t>> result() const { return count; }
};

// Exact in any order of additions: only a total that doesn't fit is an overflow.
struct IntegerSum {
  int64_t wrapped = 0;
  int64_t count = 0;
  int64_t wraps = 0;  // the total is `wrapped + wraps * 2^64`

  void add(int64_t value) { merge({value, 1, 0}); }
  // The values of one batch. Their halves cannot overflow, so the loop needs no check and is vectorised.
  void add_all(std::span<const int64_t> values) {
    int64_t low = 0, high = 0;
    for (const int64_t value : values) {
      low += value & UINT32_MAX;
      high += value >> 32;
    }
    const __int128 sum = (static_cast<__int128>(high) << 32) + low;
    const auto lower_word = static_cast<int64_t>(sum);
    merge({lower_word, std::ssize(values), static_cast<int64_t>((sum - lower_word) >> 64)});
  }
  void merge(const IntegerSum& other) {
    if (__builtin_add_overflow(wrapped, other.wrapped, &wrapped)) [[unlikely]]
      wraps += other.wrapped < 0 ? -1 : 1;
    wraps += other.wraps;
    count += other.count;
  }
  double total() const { return static_cast<double>(wrapped) + static_cast<double>(wraps) * 0x1p64; }
  Result<std::optional<int64_t>> result() const {
    if (wraps != 0) return invalid_data("Arithmetic overflow: SUM does not fit into Int64");
    return count ? std::optional(wrapped) : std::nullopt;
  }
};

struct FloatSum {
  double sum = 0;
  int64_t count = 0;

  void add(double value) { merge({value, 1}); }
  void merge(const FloatSum& other) {
    sum += other.sum;
    count += other.count;
  }
  double total() const { return sum; }
  Result<std::optional<double>> result() const { return count ? std::optional(sum) : std::nullopt; }
};

template <class Sum>
struct Average : Sum {
  Result<std::optional<double>> result() const {
    return this->count ? std::optional(this->total() / this->count) : std::nullopt;
  }
};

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
  bool seen = false;

  void add(T value) {
    best = improves<kMaximum>(value, best) ? value : best;
    seen = true;
  }
  void merge(const Extreme& other) {
    if (other.seen) add(other.best);
  }
  Result<std::optional<T>> result() const { return seen ? std::optional(best) : std::nullopt; }
};

}  // namespace corvane
