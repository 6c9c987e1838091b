// PERCENTILE_APPROX, which is exact: the value at the nearest place of the sorted ones.
#include "query/executor/aggregation/kept_values.h"

namespace corvane {
namespace {

// Up to so many values are partitioned in place, which mispredicts a branch for every other value.
constexpr size_t kFewValues = crossover(4096);
constexpr int kBucketBits = 11;

double from_ordered_word(uint64_t word) { return std::bit_cast<double>(word >> 63 ? word ^ uint64_t{1} << 63 : ~word); }

// The word that would stand at `place` if `words` were sorted. May change their order.
uint64_t word_at(std::span<uint64_t> words, size_t place) {
  // Counts the words in evenly spaced buckets, and goes on with those of the wanted one.
  RawVector<uint64_t> kept;
  while (words.size() > kFewValues) {
    const auto [least, greatest] = std::ranges::minmax(words);
    if (least == greatest) return least;
    const int shift = std::max<int>(0, std::bit_width(greatest - least) - kBucketBits);
    std::array<size_t, 1 << kBucketBits> counts{};
    for (const uint64_t word : words) ++counts[(word - least) >> shift];
    size_t bucket = 0;
    while (place >= counts[bucket]) place -= counts[bucket++];
    RawVector<uint64_t> chosen(counts[bucket] + 1);
    size_t count = 0;
    for (const uint64_t word : words) {
      chosen[count] = word;
      count += (word - least) >> shift == bucket;
    }
    chosen.resize(count);
    kept = std::move(chosen);
    words = kept;
  }
  std::ranges::nth_element(words, words.begin() + place);
  return words[place];
}

class Percentiles final : public Accumulator {
 public:
  Percentiles(SharedCalls calls, QueryMemoryBudget& budget) : calls_(std::move(calls)), words_(budget) {}

  Status resize(size_t groups) override {
    words_.resize(groups);
    return {};
  }

  Status update(const AccumulatorInput& input) override {
    const ComparableColumn column(input.columns[0]);
    if (column.kind() == ComparableColumn::Kind::Float) {
      return words_.add(input, [values = column.floats()](size_t row) { return ordered_word(values[row]); });
    }
    return words_.add(
        input, [values = column.integers()](size_t row) { return ordered_word(static_cast<double>(values[row])); });
  }

  Status complete() override { return words_.complete(); }
  Status merge(Accumulator& later, RowSpan groups, const uint32_t* chosen) override {
    return words_.merge(static_cast<Percentiles&>(later).words_, groups, chosen);
  }

  Result<ArrayPtr> finish(size_t call, size_t begin, size_t end) override {
    Vector<double> results(end - begin);
    TRY(parallel_ranges(results.size(), results.size() / 64 + 1, [&](size_t first, size_t last) {
      for (size_t i = first; i < last; ++i) {
        const std::span<uint64_t> words = words_.values(begin + i);
        if (words.empty()) continue;
        const size_t place = std::llround(calls_[call]->fraction * static_cast<double>(words.size() - 1));
        results[i] = from_ordered_word(word_at(words, place));
      }
      return Status();
    }));
    return number_column(begin, end, [&](size_t group) -> Result<std::optional<double>> {
      return words_.values(group).empty() ? std::nullopt : std::optional(results[group - begin]);
    });
  }

 private:
  const SharedCalls calls_;
  KeptValues<uint64_t> words_;
};

}  // namespace

std::unique_ptr<Accumulator> make_percentiles(SharedCalls calls, QueryMemoryBudget& budget) {
  return std::make_unique<Percentiles>(std::move(calls), budget);
}

}  // namespace corvane
