#include "query/executor/aggregation/grouping.h"

#include <numeric>

#include "base/parallel.h"
#include "data/bitmap.h"
#include "data/keys/key_runs.h"

namespace corvane {
namespace {

// A morsel hands on its rows as they are up to these numbers, and groups the rest by itself.
constexpr size_t kFewRows = crossover(2048);
constexpr size_t kMostHeldRows = crossover(1 << 20);

// Groups are many when a morsel has this many, with fewer rows than these in each. So are the values that they keep.
constexpr size_t kManyGroups = crossover(1024);
constexpr size_t kRowsWorthMerging = 16;

constexpr size_t kParallelRows = crossover(1 << 15);
// Each lane has accumulators of all groups, so further ones would cost more memory and merging than they save time.
constexpr size_t kLanes = 8;
// The states of more groups, and the table of their keys, would leave the caches. Each lane has all states, for which a
// fifth of the budget must do. Texts, as keys or in states, leave the caches far earlier.
constexpr size_t kMostSharedStates = crossover(1 << 19), kBytesOfSharedState = 1024;
constexpr size_t kMostSharedLargeGroups = crossover(1 << 16);
// Partitions from 2^14 groups on, while one row in 16 still opens a group.
constexpr size_t kFewestPartitionedGroups = crossover(1 << 14), kRowsOfNewGroup = 16;

GroupingInput slice(GroupingInput input, size_t first, size_t count) {
  input.rows = count;
  for (ArrayPtr& column : input.heads) column = column->Slice(first, count);
  for (arrow::ArrayVector& columns : input.arguments) {
    for (ArrayPtr& column : columns) column = column->Slice(first, count);
  }
  return input;
}

// Rows of a column as a list of its texts, none of which is copied.
Result<ArrayPtr> listed(const ArrayPtr& column, RowSpan rows) {
  if (column->type_id() != arrow::Type::STRING || column->null_count() > 0) return take(column, rows);
  const ArrayPtr entries = make_array(arrow::uint32(), Selection(rows.begin(), rows.end()));
  return std::make_shared<arrow::DictionaryArray>(dictionary_text_type(), entries, column);
}

// The first `listed_heads` may keep the whole column in memory.
Result<GroupingInput> chosen_rows(GroupingInput input, RowSpan rows, size_t listed_heads = 0) {
  if (rows.size() == input.rows) return input;
  input.rows = rows.size();
  for (size_t i = 0; i < input.heads.size(); ++i) {
    input.heads[i] = TRY(i < listed_heads ? listed(input.heads[i], rows) : take(input.heads[i], rows));
  }
  for (arrow::ArrayVector& columns : input.arguments) {
    for (ArrayPtr& column : columns) column = TRY(take(column, rows));
  }
  return input;
}

// A loop that stays in the calling thread when it has few rows in all.
Status for_each_index(size_t count, size_t rows, FunctionRef<Status(size_t)> body) {
  if (rows >= kParallelRows) return parallel_for(count, body);
  for (size_t i = 0; i < count; ++i) TRY(body(i));
  return {};
}

Status prepare_to_merge(const Accumulators& accumulators) {
  for (const std::unique_ptr<Accumulator>& accumulator : accumulators) TRY(accumulator->prepare_to_merge());
  return {};
}

// How many groups there may be in all, if some rows have `one` and later ones `other` of them, of which `repeated` are
// the same. Equal neighbours do not mislead it.
size_t estimate_groups(size_t one, size_t other, size_t repeated) {
  return one * other / std::max<size_t>(repeated, 1);
}

size_t total_rows(const auto& contributions) {
  size_t rows = 0;
  for (const auto& contribution : contributions) rows += contribution.input.rows;
  return rows;
}

}  // namespace

Grouping::Grouping(std::vector<TypePtr> key_types, std::vector<SharedCalls> calls, QueryMemoryBudget& budget)
    : key_types_(std::move(key_types)),
      calls_(std::move(calls)),
      budget_(budget),
      of_heads_(budget),
      ignores_repeats_(std::ranges::all_of(
          calls_, [](const SharedCalls& calls) { return calls[0]->kind == AggregateKind::CountDistinct; })),
      has_small_groups_(std::ranges::all_of(calls_, has_small_state) &&
                        std::ranges::none_of(key_types_, [](const TypePtr& type) { return is_text(*type); })),
      many_groups_(!key_types_.empty() && calls_.empty()) {
  if (!key_types_.empty()) keys_.emplace(key_types_).charge_to(budget);
  for (const SharedCalls& calls : calls_) accumulators_.push_back(make_accumulator(calls, budget));
}

size_t Grouping::size() const { return partitioned_ ? partitioned_->size() : keys_ ? keys_->size() : 1; }

size_t Grouping::null_groups() const {
  if (partitioned_) return partitioned_->has_null();
  size_t count = 0;
  for (const GroupRun& run : runs_) count += run.heads[0]->null_count();
  return count;
}

Status Grouping::finish() {
  if (partitioned_) return partitioned_->finish();
  TRY(merge_lanes());
  for (const auto& accumulator : accumulators_) {
    TRY(accumulator->resize(size()));  // without rows, none has a state yet
    TRY(accumulator->complete());
  }
  return {};
}

Result<arrow::ArrayVector> Grouping::heads(const GroupRange& groups) const {
  if (partitioned_) return partitioned_->heads(groups);
  arrow::ArrayVector heads;
  for (size_t column = 0; !runs_.empty() && column < runs_[0].heads.size(); ++column) {
    arrow::ArrayVector pieces;
    for (auto run = std::ranges::upper_bound(runs_, groups.begin, {}, &GroupRun::end); run != runs_.end(); ++run) {
      if (run->begin >= groups.end) break;
      const size_t first = std::max(run->begin, groups.begin), last = std::min(run->end, groups.end);
      pieces.push_back(run->heads[column]->Slice(first - run->begin, last - first));
    }
    const ArrayPtr all = pieces.size() == 1 ? pieces[0] : TRY(concatenate(logical_type(pieces[0]->type()), pieces));
    const ArrayPtr head = TRY(groups.take_chosen(all));
    heads.push_back(column < key_types_.size() ? with_canonical_floats(head) : head);
  }
  return heads;
}

Result<ArrayPtr> Grouping::results(size_t state, size_t call, const GroupRange& groups) const {
  if (partitioned_) return partitioned_->results(state, call, groups);
  return groups.take_chosen(TRY(accumulators_[state]->finish(call, groups.begin, groups.end)));
}

Result<KeyBatch> Grouping::look_up(const GroupingInput& input) const {
  if (!keys_) return KeyBatch();
  return keys_->look_up({input.heads.begin(), input.heads.begin() + key_types_.size()});
}

// Equal neighbours as one row, and `partial` with their states. Where states hold much, or rows differ, all stays.
Result<GroupingInput> Grouping::gather_runs(GroupingInput input, Accumulators& partial) const {
  if (key_types_.empty() || !(ignores_repeats_ || std::ranges::all_of(calls_, has_small_state))) return input;
  std::vector<ComparableColumn> columns;
  for (size_t i = 0; i < key_types_.size(); ++i) columns.emplace_back(TRY(comparable(input.heads[i])));
  if (ignores_repeats_) {
    for (const arrow::ArrayVector& arguments : input.arguments) columns.emplace_back(arguments[0]);
  }
  const bool keeps_heads = partitioned_ && partitioned_->are_sorted();
  const std::optional<KeyRuns> runs = keeps_heads ? all_runs(columns) : find_runs(columns);
  if (!runs) return input;
  const size_t listed_heads = partitioned_ && !keeps_heads ? key_types_.size() : 0;
  if (ignores_repeats_) return chosen_rows(std::move(input), runs->first_rows, listed_heads);
  const Selection run_of_row = runs->run_of_row(input.rows);
  for (size_t call = 0; call < calls_.size(); ++call) {
    partial.push_back(make_accumulator(calls_[call], budget_));
    TRY(partial[call]->resize(runs->first_rows.size()));
    TRY(partial[call]->update({input.arguments[call], 0, input.rows, run_of_row.data()}));
  }
  input.arguments.clear();
  return chosen_rows(std::move(input), runs->first_rows, listed_heads);
}

Status Grouping::note_numbers() {
  const auto number =
      std::ranges::find_if(key_types_, [](const TypePtr& type) { return arrow::is_primitive(type->id()); });
  if (key_types_.size() == 1 || number == key_types_.end()) return {};
  number_column_ = number - key_types_.begin();
  known_numbers_.emplace(std::vector{*number});
  const arrow::ArrayVector groups = TRY(heads({0, size()}));
  TRY(known_numbers_->insert({groups[number_column_]}));
  return {};
}

// The rows of known groups. One number rules out nearly all others, for far less than the lookup of a whole key.
Result<GroupingInput> Grouping::keep_known(GroupingInput input) const {
  const auto keep = [&](const RowKeys& keys, size_t first, size_t count) -> Status {
    const Selection numbers = TRY(keys.find({input.heads.begin() + first, input.heads.begin() + first + count}));
    const Bitmap known = Bitmap::from(numbers.size(), [&](size_t row) { return numbers[row] != kNoKey; });
    input = TRY(chosen_rows(std::move(input), known.rows()));
    return {};
  };
  if (known_numbers_) TRY(keep(*known_numbers_, number_column_, 1));
  if (input.rows > 0) TRY(keep(*keys_, 0, key_types_.size()));
  return input;
}

// Whether there is room for these rows until the end of the wave. Half of the budget is for the groups.
bool Grouping::can_hold(Morsel& morsel, const GroupingInput& input) const {
  uint64_t bytes = 0;
  const auto add = [&](const arrow::ArrayVector& columns) {
    for (const ArrayPtr& column : columns) bytes += byte_size(*column->data());
  };
  add(input.heads);
  std::ranges::for_each(input.arguments, add);
  if (!morsel.of_rows_) morsel.of_rows_.emplace(budget_);
  const uint64_t limit = budget_.limit() - 1;  // a limit of 0 is none
  return budget_.charged() + bytes <= limit / 2 && morsel.of_rows_->grow(bytes);
}

Status Grouping::add(Morsel& morsel, GroupingInput input) const {
  if (is_full()) {
    input = TRY(keep_known(std::move(input)));
    if (input.rows == 0) return {};
  }
  const bool holds_rows = !morsel.partial_ && morsel.rows_ + input.rows <= (many_groups_ ? kMostHeldRows : kFewRows) &&
                          (partitioned_ || can_hold(morsel, input));
  Accumulators partial;
  if (ignores_repeats_ || (partitioned_ && holds_rows)) input = TRY(gather_runs(std::move(input), partial));
  if (holds_rows) {
    if (partitioned_) {
      morsel.rows_ += input.rows;
      morsel.cut_.push_back(TRY(partitioned_->cut(std::move(input), std::move(partial))));
      return {};
    }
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
  Grouping& partial = *morsel.partial_;
  GroupingInput groups{.rows = partial.size()};
  groups.heads = TRY(partial.heads({0, partial.size()}));
  partial.keys_.reset();
  partial.runs_.clear();
  TRY(partial.of_heads_.resize(0));
  TRY(prepare_to_merge(partial.accumulators_));
  if (partitioned_) {
    morsel.cut_.push_back(TRY(partitioned_->cut(std::move(groups), std::move(partial.accumulators_))));
    return {};
  }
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
  if (partitioned_) {
    std::vector<CutRows> batches;
    for (Morsel& morsel : morsels) std::ranges::move(morsel.cut_, std::back_inserter(batches));
    return partitioned_->absorb(batches);
  }
  std::vector<Contribution> all;
  for (Morsel& morsel : morsels) std::ranges::move(morsel.contributions_, std::back_inserter(all));
  const size_t old_size = size();
  const bool was_begun = !runs_.empty();  // the first rows always bring groups
  TRY(admit(all));
  size_t rows = 0;
  for (const Contribution& next : all) rows += next.partial ? next.partial->rows_ : next.input.rows;
  rows_ += rows;
  for (auto begin = all.begin(), end = begin; begin != all.end(); begin = end) {
    end = std::find_if(begin, all.end(), [&](const Contribution& next) { return !next.partial != !begin->partial; });
    const std::span<Contribution> alike(begin, end);
    if (begin->partial) {
      TRY(merge(alike));
    } else {
      TRY(pays_for_lanes(total_rows(alike)) ? update_in_lanes(alike) : update(alike));
    }
  }
  if (is_full() && !known_numbers_) TRY(note_numbers());
  const bool grows = size() > kFewestPartitionedGroups && was_begun && size() - old_size > rows / kRowsOfNewGroup &&
                     expects_many(all, old_size);
  const bool has_many = !is_full() && (size() > most_shared_groups() || grows || (!was_begun && promise_many(all)));
  wants_partitions_ = has_many && PartitionedGroups::supports(key_types_);
  return {};
}

size_t Grouping::most_shared_groups() const {
  // A limit of 0 is none.
  const uint64_t states = std::min<uint64_t>(kMostSharedStates, (budget_.limit() - 1) / kBytesOfSharedState);
  return std::min(states / std::max<size_t>(calls_.size(), 2), has_small_groups_ ? SIZE_MAX : kMostSharedLargeGroups);
}

// Whether the first rows of all let expect more groups than one table of keys serves well. Of single numbers more must
// be seen, to tell whether they are dense.
bool Grouping::promise_many(std::span<const Contribution> first) const {
  if (first.empty() || !keys_ || (key_types_.size() == 1 && !is_text(*key_types_[0]))) return false;
  const size_t one = first[0].keys.first_rows.size(), other = total_rows(first.subspan(1));
  return estimate_groups(one, other, one + other - size()) > most_shared_groups();
}

// Whether later rows may bring more groups than one table of keys serves well, if `old_size` were known before these.
bool Grouping::expects_many(std::span<const Contribution> last, size_t old_size) const {
  if (!has_small_groups_) return true;
  size_t known = 0, all = 0;
  for (const Contribution& contribution : last) {
    const Selection& numbers = contribution.keys.numbers;
    known += std::ranges::count_if(numbers, [&](uint32_t number) { return number < old_size; });
    all += numbers.size();
  }
  return estimate_groups(old_size, all, known) > most_shared_groups();
}

Status Grouping::begin_wave() { return std::exchange(wants_partitions_, false) ? partition() : Status(); }

Status Grouping::partition() {
  TRY(merge_lanes());
  TRY(prepare_to_merge(accumulators_));
  GroupingInput groups{.rows = size()};
  groups.heads = TRY(heads({0, size()}));
  const bool has_dense_keys = key_types_.size() == 1 && PartitionedGroups::are_dense(*groups.heads[0]);
  auto partitioned = std::make_unique<PartitionedGroups>(key_types_, calls_, budget_, has_dense_keys);
  if (only_counts_) partitioned->only_count();
  partitioned->want_only(top_);
  partitioned->follow(groups.heads);
  std::vector<Morsel> morsels((groups.rows + kBatchRows - 1) / kBatchRows);
  TRY(parallel_for(morsels.size(), [&](size_t morsel) -> Status {
    const size_t begin = morsel * kBatchRows, count = std::min<size_t>(kBatchRows, groups.rows - begin);
    Selection places(count), own(count);
    std::iota(places.begin(), places.end(), 0);
    std::iota(own.begin(), own.end(), begin);
    Accumulators partial;
    for (size_t call = 0; call < calls_.size(); ++call) {
      partial.push_back(make_accumulator(calls_[call], budget_));
      TRY(partial[call]->resize(count));
      TRY(partial[call]->merge(*accumulators_[call], places, own.data()));
    }
    TRY(prepare_to_merge(partial));
    morsels[morsel].cut_.push_back(TRY(partitioned->cut(slice(groups, begin, count), std::move(partial))));
    return {};
  }));
  accumulators_.clear();
  keys_.reset();
  runs_.clear();
  TRY(of_heads_.resize(0));
  partitioned_ = std::move(partitioned);
  many_groups_ = true;
  return absorb(morsels);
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
  std::vector<bool> is_done(calls_.size());
  if (keys_ && rows.size() == 1) {
    is_done = update_float_sums(accumulators_, rows[0].input.arguments, rows[0].keys.numbers);
  }
  for (size_t call = 0; call < calls_.size(); ++call) {
    if (!is_done[call]) TRY(update(*accumulators_[call], call, rows));
  }
  return {};
}

Status Grouping::update(Accumulator& accumulator, size_t call, std::span<Contribution> rows) const {
  std::vector<AccumulatorInput> inputs;
  for (const auto& [input, keys, partial] : rows) {
    inputs.push_back({input.arguments[call], 0, input.rows, keys_ ? keys.numbers.data() : nullptr});
  }
  return accumulator.update_all(inputs);
}

// Lanes have a state each for every group, which the rows must be worth.
bool Grouping::pays_for_lanes(size_t rows) const {
  return (size() >= kManyGroups || many_groups_) && rows >= kParallelRows && (!lanes_.empty() || rows >= size());
}

// Each lane takes in some consecutive batches, and adds to what it had from earlier waves.
Status Grouping::update_in_lanes(std::span<Contribution> rows) {
  if (calls_.empty()) return {};
  if (lanes_.empty()) {
    lanes_.resize(kLanes);
    for (Accumulators& lane : lanes_) {
      for (size_t call = 0; call < calls_.size(); ++call) {
        lane.push_back(accumulators_[call]->uses_all_cores() ? nullptr : make_accumulator(calls_[call], budget_));
      }
    }
  }
  lane_groups_ = size();
  TRY(parallel_for(kLanes, [&](size_t lane) -> Status {
    const size_t begin = rows.size() * lane / kLanes, end = rows.size() * (lane + 1) / kLanes;
    for (size_t call = 0; call < calls_.size(); ++call) {
      if (!lanes_[lane][call]) continue;
      TRY(lanes_[lane][call]->resize(lane_groups_));
      TRY(update(*lanes_[lane][call], call, rows.subspan(begin, end - begin)));
    }
    return {};
  }));
  for (size_t call = 0; call < calls_.size(); ++call) {
    if (!lanes_[0][call]) TRY(update(*accumulators_[call], call, rows));
  }
  const bool keeps_order = std::ranges::any_of(accumulators_, [](const auto& call) { return call->keeps_order(); });
  return keeps_order ? merge_lanes() : Status();
}

Status Grouping::merge_lanes() {
  if (lanes_.empty()) return {};
  RawVector<uint32_t> groups(lane_groups_);
  std::iota(groups.begin(), groups.end(), 0);
  // By lane too: those that keep values sort them here, which is most of the work.
  TRY(parallel_for(kLanes * calls_.size(), [&](size_t task) -> Status {
    const std::unique_ptr<Accumulator>& partial = lanes_[task % kLanes][task / kLanes];
    return partial ? partial->prepare_to_merge() : Status();
  }));
  // Small states are merged by many threads, each for some groups.
  constexpr size_t kGroupsAtOnce = crossover(1 << 13);
  const size_t parts = lane_groups_ / kGroupsAtOnce + 1;
  TRY(parallel_for(calls_.size() * parts, [&](size_t task) -> Status {
    const size_t call = task / parts, first = task % parts * kGroupsAtOnce;
    const bool is_divided = has_small_state(calls_[call]);
    if (!is_divided && first > 0) return {};
    const size_t count = is_divided ? std::min(kGroupsAtOnce, lane_groups_ - first) : lane_groups_;
    const RowSpan some = RowSpan(groups).subspan(first, count);
    for (const Accumulators& lane : lanes_) {
      if (lane[call]) TRY(accumulators_[call]->merge(*lane[call], some, is_divided ? some.data() : nullptr));
    }
    return {};
  }));
  lanes_.clear();
  return {};
}

Status Grouping::merge(std::span<Contribution> partials) {
  for (const auto& [groups, keys, partial] : partials) {
    size_t states = groups.rows;
    for (const auto& accumulator : partial->accumulators_) states = std::max(states, accumulator->values_to_merge());
    many_groups_ |= states >= kManyGroups && states * kRowsWorthMerging > partial->rows_;
  }
  constexpr uint32_t kOnlyGroup[] = {0};
  return for_each_index(calls_.size(), total_rows(partials), [&](size_t call) -> Status {
    for (const auto& [groups, keys, partial] : partials) {
      const std::unique_ptr<Accumulator> later = std::move(partial->accumulators_[call]);
      TRY(accumulators_[call]->merge(*later, keys_ ? RowSpan(keys.numbers) : RowSpan(kOnlyGroup), nullptr));
    }
    return {};
  });
}

}  // namespace corvane
