#include "query/executor/aggregation/grouping.h"

#include <array>
#include <numeric>

#include "base/parallel.h"

namespace corvane {
namespace {

// A morsel hands on its rows as they are up to these numbers, and groups the rest by itself.
constexpr size_t kFewRows = 2048;
constexpr size_t kMostHeldRows = 1 << 20;

// Groups are many when a morsel has this many, with fewer rows than these in each.
constexpr size_t kManyGroups = 1024;
constexpr size_t kRowsWorthMerging = 16;

constexpr size_t kParallelRows = 1 << 15;
// No power of two: neither the groups of a part nor the places of all parts would spread over the sets of a cache.
constexpr size_t kParts = 31;

// Neighbouring groups share cache lines, and so a part.
uint32_t part_of(uint32_t group) { return (group >> 6) % kParts; }

struct PartedRows {
  std::array<uint32_t, kParts + 1> begins{};
  RawVector<uint32_t> groups;
};

// Row `i` of `column` at `places[i]`.
Result<ArrayPtr> scatter(const ArrayPtr& column, RowSpan places) {
  if (column->null_count() > 0 || !arrow::is_primitive(column->type_id()) || column->type()->byte_width() != 8) {
    RawVector<uint32_t> rows(places.size());
    for (uint32_t row = 0; row < places.size(); ++row) rows[places[row]] = row;
    return take(column, rows);
  }
  // Numbers have not been read yet, and memory gives them much faster in their order.
  const BufferPtr buffer = TRY(allocate<uint64_t>(places.size()));
  const uint64_t* from = values_of<uint64_t>(*column).data();
  uint64_t* to = buffer->mutable_data_as<uint64_t>();
  for (size_t row = 0; row < places.size(); ++row) to[places[row]] = from[row];
  return arrow::MakeArray(arrow::ArrayData::Make(column->type(), column->length(), {nullptr, buffer}, 0));
}

// Brings the arguments of `input` into the order of their parts.
Result<PartedRows> cut_into_parts(GroupingInput& input, RowSpan groups) {
  PartedRows parted{.groups = RawVector<uint32_t>(groups.size())};
  RawVector<uint32_t> places(groups.size());
  std::ranges::transform(groups, places.begin(), part_of);
  std::array<uint32_t, kParts> next{};
  for (const uint32_t part : places) ++next[part];
  std::partial_sum(next.begin(), next.end(), parted.begins.begin() + 1);
  std::copy_n(parted.begins.begin(), kParts, next.begin());
  for (size_t row = 0; row < groups.size(); ++row) {
    places[row] = next[places[row]]++;
    parted.groups[places[row]] = groups[row];
  }
  std::map<ArrayPtr, ArrayPtr> scattered;  // calls often share a column
  for (arrow::ArrayVector& columns : input.arguments) {
    for (ArrayPtr& column : columns) {
      ArrayPtr& reordered = scattered[column];
      if (!reordered) reordered = TRY(scatter(column, places));
      column = reordered;
    }
  }
  return parted;
}

GroupingInput slice(GroupingInput input, size_t first, size_t count) {
  input.rows = count;
  for (ArrayPtr& column : input.heads) column = column->Slice(first, count);
  for (arrow::ArrayVector& columns : input.arguments) {
    for (ArrayPtr& column : columns) column = column->Slice(first, count);
  }
  return input;
}

// A loop that stays in the calling thread when it has few rows in all.
Status for_each_index(size_t count, size_t rows, FunctionRef<Status(size_t)> body) {
  if (rows >= kParallelRows) return parallel_for(count, body);
  for (size_t i = 0; i < count; ++i) TRY(body(i));
  return {};
}

size_t total_rows(const auto& contributions) {
  size_t rows = 0;
  for (const auto& contribution : contributions) rows += contribution.input.rows;
  return rows;
}

}  // namespace

Grouping::Grouping(std::vector<TypePtr> key_types, std::vector<const AggregateCall*> calls, QueryMemoryBudget& budget)
    : key_types_(std::move(key_types)),
      calls_(std::move(calls)),
      budget_(budget),
      of_heads_(budget),
      many_groups_(!key_types_.empty() && calls_.empty()) {
  if (!key_types_.empty()) keys_.emplace(key_types_).charge_to(budget);
  for (const AggregateCall* call : calls_) accumulators_.push_back(make_accumulator(*call, budget));
}

Result<ArrayPtr> Grouping::finish(size_t call, size_t begin, size_t end) {
  if (runs_.empty()) TRY(accumulators_[call]->resize(size()));  // the one group of no rows
  return accumulators_[call]->finish(begin, end);
}

Result<KeyBatch> Grouping::look_up(const GroupingInput& input) const {
  if (!keys_) return KeyBatch();
  return keys_->look_up({input.heads.begin(), input.heads.begin() + key_types_.size()});
}

Status Grouping::add(Morsel& morsel, GroupingInput input) const {
  if (!morsel.partial_ && morsel.rows_ + input.rows <= (many_groups_ ? kMostHeldRows : kFewRows)) {
    KeyBatch keys = TRY(look_up(input));
    if (keys_ && !keys.unknown && calls_.empty()) return {};
    morsel.rows_ += input.rows;
    morsel.contributions_.push_back({std::move(input), std::move(keys)});
    return {};
  }
  if (morsel.partial_) return morsel.partial_->add(input);
  morsel.partial_ = std::make_unique<Grouping>(key_types_, calls_, budget_);
  if (!keys_ || input.rows <= kFewRows) return morsel.partial_->add(input);
  // Few groups all show in the first rows, and to find a known key costs far less than to admit it.
  TRY(morsel.partial_->add(slice(input, 0, kFewRows / 2)));
  return morsel.partial_->add(slice(input, kFewRows / 2, input.rows - kFewRows / 2));
}

Status Grouping::seal(Morsel& morsel) const {
  if (!morsel.partial_) return {};
  const std::vector<GroupRun> runs = std::move(morsel.partial_->runs_);
  GroupingInput groups{.rows = morsel.partial_->size()};
  for (size_t column = 0; column < runs[0].heads.size(); ++column) {
    arrow::ArrayVector morsels;
    for (const GroupRun& run : runs) morsels.push_back(run.heads[column]);
    groups.heads.push_back(TRY(concatenate(morsels[0]->type(), morsels)));
  }
  morsel.partial_->keys_.reset();
  TRY(morsel.partial_->of_heads_.resize(0));
  KeyBatch keys = TRY(look_up(groups));
  morsel.contributions_.push_back({std::move(groups), std::move(keys), std::move(morsel.partial_)});
  return {};
}

Status Grouping::add(const GroupingInput& input) {
  KeyBatch keys = TRY(look_up(input));
  Contribution rows{input, std::move(keys)};
  TRY(admit({&rows, 1}));
  rows_ += input.rows;
  return update({&rows, 1});
}

Status Grouping::absorb(std::span<Morsel> morsels) {
  std::vector<Contribution> all;
  for (Morsel& morsel : morsels) std::ranges::move(morsel.contributions_, std::back_inserter(all));
  TRY(admit(all));
  for (auto begin = all.begin(), end = begin; begin != all.end(); begin = end) {
    end = std::find_if(begin, all.end(), [&](const Contribution& next) { return !next.partial != !begin->partial; });
    const std::span<Contribution> alike(begin, end);
    if (begin->partial) {
      TRY(merge(alike));
    } else {
      TRY(size() >= kManyGroups && total_rows(alike) >= kParallelRows ? update_in_parts(alike) : update(alike));
    }
  }
  return {};
}

// Numbers the groups, and keeps the heads of the new ones.
Status Grouping::admit(std::span<Contribution> contributions) {
  if (contributions.empty()) return {};
  const size_t old_size = size();
  if (keys_) {
    std::vector<KeyBatch> batches;
    for (Contribution& contribution : contributions) batches.push_back(std::move(contribution.keys));
    TRY(keys_->admit(batches));
    for (size_t i = 0; i < batches.size(); ++i) contributions[i].keys = std::move(batches[i]);
  } else if (runs_.empty()) {
    contributions[0].keys.first_rows = {0};
  }

  const size_t old_runs = runs_.size();
  std::vector<const Contribution*> sources;
  for (const Contribution& contribution : contributions) {
    if (contribution.keys.first_rows.empty()) continue;
    const size_t begin = runs_.empty() ? 0 : runs_.back().end;
    runs_.push_back({begin, begin + contribution.keys.first_rows.size()});
    sources.push_back(&contribution);
  }
  return for_each_index(accumulators_.size() + sources.size(), size() - old_size, [&](size_t task) -> Status {
    if (task < accumulators_.size()) return accumulators_[task]->resize(size());
    const size_t run = task - accumulators_.size();
    for (const ArrayPtr& column : sources[run]->input.heads) {
      const ArrayPtr heads = TRY(take(column, sources[run]->keys.first_rows));
      TRY(of_heads_.grow(byte_size(*heads->data())));
      runs_[old_runs + run].heads.push_back(heads);
    }
    return {};
  });
}

Status Grouping::update(std::span<Contribution> rows) {
  for (const auto& [input, keys, partial] : rows) {
    for (size_t call = 0; call < calls_.size(); ++call) {
      TRY(accumulators_[call]->update({input.arguments[call], 0, input.rows, keys_ ? keys.numbers.data() : nullptr}));
    }
  }
  return {};
}

Status Grouping::update_in_parts(std::span<Contribution> rows) {
  if (calls_.empty()) return {};
  std::vector<PartedRows> parted(rows.size());
  TRY(parallel_for(rows.size(), [&](size_t i) -> Status {
    const KeyBatch keys = std::move(rows[i].keys);
    rows[i].input.heads.clear();
    parted[i] = TRY(cut_into_parts(rows[i].input, keys.numbers));
    return {};
  }));
  return parallel_for(kParts, [&](size_t part) -> Status {
    for (size_t call = 0; call < calls_.size(); ++call) {
      for (size_t i = 0; i < rows.size(); ++i) {
        const size_t first = parted[i].begins[part], count = parted[i].begins[part + 1] - first;
        if (count == 0) continue;
        TRY(accumulators_[call]->update({rows[i].input.arguments[call], first, count, &parted[i].groups[first]}));
      }
    }
    return {};
  });
}

Status Grouping::merge(std::span<Contribution> partials) {
  for (const auto& [groups, keys, partial] : partials) {
    many_groups_ |= groups.rows >= kManyGroups && groups.rows * kRowsWorthMerging > partial->rows_;
  }
  constexpr uint32_t kOnlyGroup[] = {0};
  return for_each_index(calls_.size(), total_rows(partials), [&](size_t call) -> Status {
    for (const auto& [groups, keys, partial] : partials) {
      TRY(accumulators_[call]->merge(*partial->accumulators_[call],
                                     keys_ ? RowSpan(keys.numbers) : RowSpan(kOnlyGroup)));
    }
    return {};
  });
}

}  // namespace corvane
