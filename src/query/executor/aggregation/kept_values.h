// All values of each group, for results that need them side by side: percentiles and joined texts.
#pragma once

#include <numeric>

#include "base/parallel.h"
#include "query/executor/aggregation/accumulator_parts.h"

namespace corvane {

// Values come as a log of (group, value), which `complete` sorts by group:
//
//   log   1:a 0:b 1:c   →   begins  0 1 3   values  b a c
//
// What other threads have sorted is moved in as it is, and joined by the next `complete`.
template <class Value>
class KeptValues {
 public:
  explicit KeptValues(QueryMemoryBudget& budget) : reservation_(budget) {}

  void resize(size_t groups) { group_count_ = groups; }

  Status add(const AccumulatorInput& input, auto value_at) {
    TRY(reservation_.grow(input.count * kChargedBytes));
    size_t next = log_values_.size();
    log_groups_.resize(next + input.count);
    log_values_.resize(next + input.count);
    for_each_value(input, [&](size_t group, size_t row) {
      log_groups_[next] = group;
      log_values_[next++] = value_at(row);
    });
    log_groups_.resize(next);
    log_values_.resize(next);
    return {};
  }

  // As `Accumulator::merge`.
  Status merge(KeptValues& later, RowSpan groups, const uint32_t* chosen) {
    if (later.pieces_.empty()) return {};
    if (!chosen) {
      TRY(sort_log());
      later.pieces_[0].groups.assign(groups.begin(), groups.end());
      pieces_.push_back(std::move(later.pieces_[0]));
      reservation_.take(later.reservation_);
      return {};
    }
    const size_t old_size = log_values_.size();
    for (size_t i = 0; i < groups.size(); ++i) {
      const std::span<const Value> values = later.values(chosen[i]);
      log_groups_.insert(log_groups_.end(), values.size(), groups[i]);
      log_values_.insert(log_values_.end(), values.begin(), values.end());
    }
    reservation_.take(later.reservation_, (log_values_.size() - old_size) * kChargedBytes);
    return {};
  }

  Status complete() {
    TRY(sort_log());
    if (pieces_.empty() || (pieces_.size() == 1 && pieces_[0].groups.empty())) return {};
    Piece whole{.begins = RawVector<size_t>(group_count_ + 1, 0)};
    for (const Piece& piece : pieces_) {
      for (size_t i = 0; i + 1 < piece.begins.size(); ++i) {
        whole.begins[piece.group(i) + 1] += piece.begins[i + 1] - piece.begins[i];
      }
    }
    std::partial_sum(whole.begins.begin(), whole.begins.end(), whole.begins.begin());
    TRY(reservation_.grow(whole.begins.back() * sizeof(Value)));
    whole.values.resize(whole.begins.back());

    std::vector<RawVector<size_t>> places(pieces_.size());
    RawVector<size_t> next = whole.begins;
    for (size_t i = 0; i < pieces_.size(); ++i) {
      const Piece& piece = pieces_[i];
      for (size_t j = 0; j + 1 < piece.begins.size(); ++j) {
        places[i].push_back(next[piece.group(j)]);
        next[piece.group(j)] += piece.begins[j + 1] - piece.begins[j];
      }
    }
    TRY(parallel_for(pieces_.size(), [&](size_t i) {
      Piece& piece = pieces_[i];
      for (size_t j = 0; j < places[i].size(); ++j) {
        std::copy_n(piece.values.data() + piece.begins[j], piece.begins[j + 1] - piece.begins[j],
                    whole.values.data() + places[i][j]);
      }
      piece = {};
      return Status();
    }));
    reservation_.shrink(whole.values.size() * sizeof(Value));
    pieces_.clear();
    pieces_.push_back(std::move(whole));
    return {};
  }

  // How many values there are, after `complete`.
  size_t size() const { return pieces_.empty() ? 0 : pieces_[0].values.size(); }

  // After `complete`: leaves each group that has values with the one that `join` makes of them.
  void join_groups(auto join) {
    if (pieces_.empty()) return;
    Piece& whole = pieces_[0];
    size_t count = 0;
    for (size_t group = 0; group + 1 < whole.begins.size(); ++group) {
      const std::span<const Value> values = this->values(group);
      whole.begins[group] = count;
      if (!values.empty()) whole.values[count++] = join(values);
    }
    const size_t dropped = whole.values.size() - count;
    whole.begins.back() = count;
    whole.values.resize(count);
    whole.values.shrink_to_fit();
    reservation_.shrink(dropped * kChargedBytes);
  }

  // After `complete`. In the order in which they came, until somebody changes it.
  std::span<Value> values(size_t group) {
    if (pieces_.empty()) return {};
    Piece& whole = pieces_[0];
    if (group + 1 >= whole.begins.size()) return {};
    return std::span(whole.values).subspan(whole.begins[group], whole.begins[group + 1] - whole.begins[group]);
  }

 private:
  static constexpr size_t kChargedBytes = sizeof(Value) + sizeof(uint32_t);

  // Values by group.
  struct Piece {
    size_t group(size_t index) const { return groups.empty() ? index : groups[index]; }

    Selection groups;  // none when the piece has them all in order
    RawVector<size_t> begins;
    RawVector<Value> values;
  };

  Status sort_log() {
    if (log_values_.empty()) return {};
    Piece piece{.begins = RawVector<size_t>(group_count_ + 1, 0)};
    for (const uint32_t group : log_groups_) ++piece.begins[group + 1];
    std::partial_sum(piece.begins.begin(), piece.begins.end(), piece.begins.begin());
    if (group_count_ == 1) {
      piece.values = std::move(log_values_);
    } else {
      TRY(reservation_.grow(log_values_.size() * sizeof(Value)));
      RawVector<size_t> next = piece.begins;
      piece.values.resize(log_values_.size());
      for (size_t i = 0; i < log_values_.size(); ++i) piece.values[next[log_groups_[i]]++] = log_values_[i];
      reservation_.shrink(log_values_.size() * sizeof(Value));
    }
    if (!pieces_.empty()) {
      piece.groups.resize(group_count_);
      std::iota(piece.groups.begin(), piece.groups.end(), 0);
    }
    log_groups_ = {};
    log_values_ = {};
    pieces_.push_back(std::move(piece));
    return {};
  }

  size_t group_count_ = 0;
  RawVector<uint32_t> log_groups_;
  RawVector<Value> log_values_;
  std::vector<Piece> pieces_;  // in the order of their rows; after `complete` one or none
  MemoryReservation reservation_;
};

}  // namespace corvane
