// COUNT(DISTINCT) of numbers: a hash table of the different pairs of a group and a value.
//
// One table serves what a single thread takes in: a morsel, or a partition of many groups. Many rows at once are cut by
// hash and go into many tables on all cores, so neither a group with most of the rows nor a common value keeps them
// waiting.
#include "base/parallel.h"
#include "data/keys/key_table.h"
#include "data/keys/sorted_by_part.h"
#include "query/executor/aggregation/accumulator_parts.h"

namespace corvane {
namespace {

constexpr int kTableBits = 6;
constexpr size_t kTables = size_t{1} << kTableBits;
// Fewer pairs than these are inserted by one thread.
constexpr size_t kParallelPairs = crossover(1 << 16);
constexpr size_t kFirstSlots = 64;
constexpr size_t kMostGrowth = 8;
constexpr size_t kPrefetchDistance = 16;
// Each thread that counts has a number for every group.
constexpr size_t kMostCounters = 8;

struct [[gnu::packed]] Pair {
  uint64_t value;  // an integer, or the canonical bits of a float
  uint32_t group;  // `kNoKey` in a free slot

  bool operator==(const Pair& other) const { return value == other.value && group == other.group; }
};

using Pairs = RawVector<Pair>;
using CutPairs = SortedByPart<Pair, kTables>;

const uint64_t kSeed = hash_seed();

uint64_t hash(const Pair& pair) { return folded_product(pair.value ^ kSeed, kHashMultiplier ^ pair.group); }

// With open addressing and linear probing.
class PairTable {
 public:
  explicit PairTable(QueryMemoryBudget& budget) : reservation_(budget) {}

  void for_each(auto visit) const {
    for (const Pair& slot : slots_) {
      if (slot.group != kNoKey) visit(slot);
    }
  }

  // Frees the memory, which takes long enough to be worth a thread.
  Status clear() {
    slots_ = Pairs(busy_allocator<Pair>());
    size_ = 0;
    return reservation_.resize(0);
  }

  // Adds one for each pair to the count of its group. The last count is for free slots, so that no branch is taken.
  void count(std::span<uint32_t> counts) const {
    const size_t last = counts.size() - 1;
    for (const Pair& slot : slots_) ++counts[std::min<size_t>(slot.group, last)];
  }

  // So many `more` pairs will follow.
  Status insert(std::span<const Pair> pairs, size_t more) {
    if (slots_.empty()) TRY(resize(kFirstSlots));
    const size_t old_size = size_;
    for (size_t i = 0; i < pairs.size(); ++i) {
      __builtin_prefetch(&slots_[hash(pairs[std::min(i + kPrefetchDistance, pairs.size() - 1)]) & (slots_.size() - 1)]);
      Pair& slot = slot_of(pairs[i]);
      if (slot.group != kNoKey) continue;
      slot = pairs[i];
      if (++size_ <= slots_.size() / 8 * 5) continue;
      const size_t expected = size_ + (size_ - old_size) * (pairs.size() - i + more) / (i + 1);
      TRY(resize(std::clamp(std::bit_ceil(expected / 5 * 8), 2 * slots_.size(), kMostGrowth * slots_.size())));
    }
    return {};
  }

 private:
  // The slot that has the pair, or the free one where it belongs.
  Pair& slot_of(const Pair& pair) {
    size_t position = hash(pair) & (slots_.size() - 1);
    while (slots_[position].group != kNoKey && slots_[position] != pair)
      position = (position + 1) & (slots_.size() - 1);
    return slots_[position];
  }

  Status resize(size_t slots) {
    TRY(reservation_.grow(slots * sizeof(Pair)));
    Pairs old(slots, busy_allocator<Pair>());
    old.swap(slots_);
    std::memset(slots_.data(), 0xFF, slots * sizeof(Pair));
    for (const Pair& pair : old) {
      if (pair.group != kNoKey) slot_of(pair) = pair;
    }
    reservation_.shrink(old.size() * sizeof(Pair));
    return {};
  }

  Pairs slots_{busy_allocator<Pair>()};
  size_t size_ = 0;
  MemoryReservation reservation_;
};

// The different values of each group, one group after another.
struct GroupedValues {
  std::span<const uint64_t> of(size_t group) const {
    return std::span(values).subspan(begins[group], begins[group + 1] - begins[group]);
  }

  RawVector<size_t> begins;
  RawVector<uint64_t> values;
  MemoryReservation charge;
};

class DistinctCounter final : public Accumulator {
 public:
  explicit DistinctCounter(QueryMemoryBudget& budget) : budget_(budget), of_begins_(budget) {
    tables_.emplace_back(budget);
  }

  bool uses_all_cores() const override { return true; }

  Status resize(size_t groups) override {
    TRY(of_begins_.grow((groups - group_count_) * sizeof(size_t)));
    group_count_ = groups;
    return {};
  }

  Status update(const AccumulatorInput& input) override { return update_all({&input, 1}); }

  Status update_all(std::span<const AccumulatorInput> inputs) override {
    return insert(
        inputs.size(), [&](size_t i) { return inputs[i].count; },
        [&](size_t i, auto visit) { for_each_pair(inputs[i], visit); });
  }

  Status merge(Accumulator& other, RowSpan groups, const uint32_t* chosen) override {
    std::optional<GroupedValues>& later = static_cast<DistinctCounter&>(other).grouped_;
    if (!chosen) {
      waiting_pairs_ += later->values.size();
      waiting_.push_back({std::move(*later), Selection(groups.begin(), groups.end())});
      return waiting_pairs_ < kParallelPairs ? Status() : insert_waiting();
    }
    size_t pairs = 0;
    for (size_t i = 0; i < groups.size(); ++i) pairs += later->of(chosen[i]).size();
    return insert(
        1, [&](size_t) { return pairs; },
        [&](size_t, auto visit) {
          for (size_t i = 0; i < groups.size(); ++i) {
            for (const uint64_t value : later->of(chosen[i])) visit(Pair{value, groups[i]});
          }
        });
  }

  Status prepare_to_merge() override {
    TRY(insert_waiting());
    GroupedValues grouped{.begins = TRY(count_values()), .charge = MemoryReservation(budget_)};
    TRY(grouped.charge.grow(grouped.begins.back() * sizeof(uint64_t)));
    grouped.values.resize(grouped.begins.back());
    RawVector<size_t> next = grouped.begins;
    for (const PairTable& table : tables_) {
      table.for_each([&](const Pair& pair) { grouped.values[next[pair.group]++] = pair.value; });
    }
    grouped_.emplace(std::move(grouped));
    tables_.clear();
    return {};
  }

  size_t values_to_merge() const override { return grouped_->values.size(); }

  Status complete() override {
    TRY(insert_waiting());
    begins_ = TRY(count_values());
    return parallel_for(tables_.size(), [&](size_t table) { return tables_[table].clear(); });
  }

  Result<ArrayPtr> finish(size_t, size_t begin, size_t end) override {
    return number_column(begin, end, [&](size_t group) -> Result<std::optional<int64_t>> {
      return begins_[group + 1] - begins_[group];
    });
  }

 private:
  // What another counter has found, and our numbers for its groups.
  struct Waiting {
    GroupedValues values;
    Selection groups;
  };

  // The pairs of some rows, but for those that repeat the one before.
  static void for_each_pair(const AccumulatorInput& input, auto visit) {
    const auto for_each = [&](auto value_at) {
      Pair last{0, kNoKey};
      for_each_value(input, [&](size_t group, size_t row) {
        const Pair pair{value_at(row), static_cast<uint32_t>(group)};
        if (pair != last) visit(pair);
        last = pair;
      });
    };
    const arrow::Array& column = *input.columns[0];
    if (column.type_id() == arrow::Type::DOUBLE) {
      for_each([values = values_of<double>(column).data()](size_t row) { return canonical_bits(values[row]); });
    } else {
      for_each([values = values_of<uint64_t>(column).data()](size_t row) { return values[row]; });
    }
  }

  // Takes in the pairs that `for_each_pair(source, visit)` gives, at most `most_of(source)` from each source.
  Status insert(size_t sources, auto most_of, auto for_each_pair) {
    size_t most = 0;
    for (size_t source = 0; source < sources; ++source) most += most_of(source);
    if (tables_.size() == 1 && most < kParallelPairs) {
      Pairs pairs(busy_allocator<Pair>());
      pairs.reserve(most);
      for (size_t source = 0; source < sources; ++source) {
        for_each_pair(source, [&](const Pair& pair) { pairs.push_back(pair); });
      }
      return tables_[0].insert(pairs, 0);
    }
    const auto cut = [](auto for_each) {
      return CutPairs(for_each, [](const Pair& pair) { return hash(pair) >> (64 - kTableBits); });
    };
    std::vector<CutPairs> cuts(sources);
    TRY(parallel_for(sources, [&](size_t source) {
      cuts[source] = cut([&](auto visit) { for_each_pair(source, visit); });
      return Status();
    }));
    if (tables_.size() == 1) {
      cuts.push_back(cut([&](auto visit) { tables_[0].for_each(visit); }));
      tables_.clear();
      for (size_t table = 0; table < kTables; ++table) tables_.emplace_back(budget_);
    }
    return parallel_for(kTables, [&](size_t table) -> Status {
      size_t more = 0;
      for (const CutPairs& pairs : cuts) more += pairs.count(table);
      for (CutPairs& pairs : cuts) {
        more -= pairs.count(table);
        TRY(tables_[table].insert(pairs.of(table), more));
      }
      return {};
    });
  }

  Status insert_waiting() {
    if (waiting_.empty()) return {};
    waiting_pairs_ = 0;
    const std::vector<Waiting> waiting = std::move(waiting_);
    return insert(
        waiting.size(), [&](size_t i) { return waiting[i].values.values.size(); },
        [&](size_t i, auto visit) {
          const auto& [values, groups] = waiting[i];
          for (size_t group = 0; group < groups.size(); ++group) {
            for (const uint64_t value : values.of(group)) visit(Pair{value, groups[group]});
          }
        });
  }

  // How many values the groups before each one have in all.
  Result<RawVector<size_t>> count_values() const {
    std::vector<RawVector<uint32_t>> counts(std::min(tables_.size(), kMostCounters));
    TRY(parallel_for(counts.size(), [&](size_t counter) {
      counts[counter].assign(group_count_ + 1, 0);
      for (size_t table = counter; table < tables_.size(); table += counts.size()) {
        tables_[table].count(counts[counter]);
      }
      return Status();
    }));
    RawVector<size_t> begins(group_count_ + 1);
    size_t next = begins[0] = 0;
    for (size_t group = 0; group < group_count_; ++group) {
      for (const RawVector<uint32_t>& of_counter : counts) next += of_counter[group];
      begins[group + 1] = next;
    }
    return begins;
  }

  QueryMemoryBudget& budget_;
  size_t group_count_ = 0;
  std::vector<PairTable> tables_;
  std::vector<Waiting> waiting_;
  size_t waiting_pairs_ = 0;
  std::optional<GroupedValues> grouped_;  // for others to merge
  RawVector<size_t> begins_;              // as the result
  MemoryReservation of_begins_;
};

}  // namespace

std::unique_ptr<Accumulator> make_distinct_counter(QueryMemoryBudget& budget) {
  return std::make_unique<DistinctCounter>(budget);
}

}  // namespace corvane
