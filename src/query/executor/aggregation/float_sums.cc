#include "data/folds.h"
#include "query/executor/aggregation/accumulator_parts.h"

namespace corvane {
namespace {

constexpr size_t kWidth = 4;
using Floats = double __attribute__((vector_size(kWidth * sizeof(double))));
using FloatStates = StateAccumulator<Summary<FloatSum>>;

// Sums of as many columns for one group.
struct WideSum {
  Floats sum{}, rest{};
  int64_t count = 0;
};

// An addition waits for the one before it to the same sum. While there are few groups, that is often that of the row
// before, so neighbours add to different copies.
constexpr size_t kCopyBits = 2, kMostCopiedGroups = 32;
// The sums of more groups would leave the first caches.
constexpr size_t kMostGroups = 1024, kFewestRowsOfGroup = crossover(16);

void update(std::span<FloatStates* const> accumulators, std::span<const double* const> columns, RowSpan groups) {
  const size_t group_count = accumulators[0]->states().size();
  const size_t copy_bits = group_count <= kMostCopiedGroups ? kCopyBits : 0;
  const size_t copy_mask = (size_t{1} << copy_bits) - 1;
  Vector<WideSum> sums(group_count << copy_bits);
  std::array<const double*, kWidth> from;
  for (size_t i = 0; i < kWidth; ++i) from[i] = columns[std::min(i, columns.size() - 1)];
  for (size_t row = 0; row < groups.size(); ++row) {
    WideSum& of_group = sums[groups[row] << copy_bits | (row & copy_mask)];
    FloatSum::add(Floats{from[0][row], from[1][row], from[2][row], from[3][row]}, of_group.sum, of_group.rest);
    ++of_group.count;
  }
  for (size_t i = 0; i < accumulators.size(); ++i) {
    const std::span<Summary<FloatSum>> states = accumulators[i]->states();
    for (size_t copy = 0; copy < sums.size(); ++copy) {
      const WideSum& wide = sums[copy];
      states[copy >> copy_bits].merge({wide.count, {wide.sum[i], wide.rest[i]}});
    }
  }
}

}  // namespace

std::vector<bool> update_float_sums(std::span<const std::unique_ptr<Accumulator>> accumulators,
                                    std::span<const arrow::ArrayVector> arguments, RowSpan groups) {
  std::vector<bool> is_done(accumulators.size());
  std::vector<FloatStates*> sums;
  std::vector<const double*> columns;
  for (size_t call = 0; call < accumulators.size(); ++call) {
    auto* const states = dynamic_cast<FloatStates*>(accumulators[call].get());
    if (!states || states->states().size() > std::min(kMostGroups, groups.size() / kFewestRowsOfGroup)) continue;
    const arrow::Array& column = *arguments[call][0];
    if (column.type_id() != arrow::Type::DOUBLE || column.null_count() > 0) continue;
    sums.push_back(states);
    columns.push_back(values_of<double>(column).data());
    is_done[call] = true;
  }
  for (size_t first = 0; first < sums.size(); first += kWidth) {
    const size_t count = std::min(kWidth, sums.size() - first);
    update(std::span(sums).subspan(first, count), std::span(columns).subspan(first, count), groups);
  }
  return is_done;
}

}  // namespace corvane
