#include "query/executor/joins/build_side.h"

#include "base/parallel.h"
#include "data/text_size.h"
#include "query/executor/joins/partner_rules.h"

namespace corvane {

Result<std::unique_ptr<BuildSide>> BuildSide::build(const SchemaPtr& schema, Batches batches, ListRequest request,
                                                    std::span<const int> columns, MemoryReservation reservation,
                                                    QueryContext& context) {
  std::unique_ptr<BuildSide> side(new BuildSide(std::move(reservation)));
  side->size_ = count_rows(batches);
  TRY(check_holdable(side->size_));
  side->columns_.resize(schema->num_fields());
  const size_t tasks = 1 + columns.size();
  TRY(parallel_ranges(tasks, side->size_ > kBatchRows ? 1 : tasks, [&](size_t begin, size_t end) -> Status {
    if (begin == 0) TRY(side->list_by_key(batches, std::move(request), context));
    for (size_t task = std::max<size_t>(begin, 1); task < end; ++task) {
      const int column = columns[task - 1];
      side->columns_[column] = MaterializedColumn(TRY(materialize_column(*schema, batches, column)));
    }
    return {};
  }));
  for (const int column : columns) {
    const arrow::Array& values = *side->columns_[column].values();
    const bool is_view = arrow::is_binary_view_like(values.type_id());
    const uint64_t bytes = is_view ? text_size(values) : byte_size(*values.data());
    side->row_bytes_ += is_text(*values.type()) ? sizeof(uint32_t) : bytes / std::max<size_t>(side->size_, 1);
  }
  return side;
}

Status BuildSide::list_by_key(const Batches& batches, ListRequest request, QueryContext& context) {
  const auto& [keys, rules, probe_keys] = request;
  QueryMemoryBudget& budget = context.budget;
  if (keys.empty()) {
    list_begins_ = {0, static_cast<uint32_t>(size_)};
    longest_list_ = size_;
    return rules.empty() ? Status() : list_for_search(rules, batches, {}, context);
  }
  keys_.emplace(types_of(keys), KeyEquality::Comparison);
  keys_->charge_to(budget);
  const std::vector<arrow::ArrayVector> values = TRY(evaluate_all(keys, batches));
  std::vector<KeyBatch> keyed;
  // The tests are made by one thread; the others number the rows meanwhile.
  TRY(parallel_ranges(2, size_ > kBatchRows ? 1 : 2, [&](size_t begin, size_t end) -> Status {
    if (begin == 0) tests_ = TRY(tests_by_key(probe_keys, values, reservation_));
    if (end == 2) keyed = TRY(keys_->insert_once(values));
    return {};
  }));
  TRY(keys_->prepare_to_find());
  longest_list_ = 1;
  if (keys_->count() == size_) return {};

  TRY(list_rows(keyed, budget));
  constexpr size_t kShortList = 16;
  if (rules.empty() || longest_list_ <= kShortList) return {};
  MemoryReservation reservation(budget);
  TRY(reservation.grow(size_ * sizeof(uint32_t)));
  RawVector<uint32_t> numbers;
  numbers.reserve(size_);
  for (const KeyBatch& batch : keyed) numbers.insert(numbers.end(), batch.numbers.begin(), batch.numbers.end());
  return list_for_search(rules, batches, numbers, context);
}

Status BuildSide::list_for_search(PartnerRules rules, const Batches& batches, RowSpan numbers, QueryContext& context) {
  search_.emplace(TRY(PartnerSearch::prepare(std::move(rules), batches, context)));
  const RowSpan rows = search_->rows();
  const size_t lists = list_begins_.size() - 1;
  const auto number_of = [&](uint32_t row) { return numbers.empty() ? 0 : numbers[row]; };
  std::ranges::fill(list_begins_, 0);
  for (const uint32_t row : rows) {
    if (number_of(row) != kNoKey) ++list_begins_[number_of(row) + 1];
  }
  std::partial_sum(list_begins_.begin(), list_begins_.end(), list_begins_.begin());
  if (numbers.empty()) TRY(reservation_.grow(rows.size() * sizeof(uint32_t)));
  listed_rows_.resize(list_begins_[lists]);
  Vector<uint32_t> next(list_begins_.begin(), list_begins_.end() - 1);
  for (const uint32_t row : rows) {
    if (number_of(row) != kNoKey) listed_rows_[next[number_of(row)]++] = row;
  }
  return search_->set_positions(listed_rows_, context);
}

Result<std::vector<Partners>> BuildSide::partners(const Selection& lists, const BatchPtr& probe) const {
  std::vector<Partners> partners(lists.size());
  for (size_t row = 0; row < lists.size(); ++row) std::tie(partners[row].begin, partners[row].end) = list(lists[row]);
  TRY(search_->narrow(partners, probe));
  return partners;
}

size_t BuildSide::copy_partners(const Partners& partners, uint32_t& position, size_t room, uint32_t* rows) const {
  size_t count = 0;
  if (search_ && search_->tests_marks()) {
    position = search_->visit_marked(partners, position, [&](uint32_t partner) {
      if (count == room) return false;
      rows[count++] = row_at(partner);
      return true;
    });
    return count;
  }
  count = std::min<size_t>(partners.end - position, room);
  for (size_t i = 0; i < count; ++i) rows[i] = row_at(position + i);
  position += count;
  return count;
}

// A counting sort, for which the batches are cut into stretches: each counts the rows of its keys, learns where in the
// lists they begin, and puts them there.
Status BuildSide::list_rows(const std::vector<KeyBatch>& batches, QueryMemoryBudget& budget) {
  // More counts than these cost more time than further threads save.
  constexpr size_t kCountsPerRow = 2;
  constexpr size_t kKeysOfRange = 1 << 15;
  const size_t keys = keys_->size();
  const size_t most = size_ > kBatchRows ? std::min(thread_count(), batches.size()) : 1;
  std::vector<Vector<uint32_t>> places(std::clamp<size_t>(kCountsPerRow * size_ / std::max<size_t>(keys, 1), 1, most));
  const auto stretch_begin = [&](size_t stretch) { return batches.size() * stretch / places.size(); };
  std::vector<uint32_t> first_rows(batches.size() + 1);
  for (size_t i = 0; i < batches.size(); ++i) first_rows[i + 1] = first_rows[i] + batches[i].numbers.size();
  MemoryReservation reservation(budget);
  TRY(reservation.grow(places.size() * keys * sizeof(uint32_t)));
  TRY(reservation_.grow((keys + size_) * sizeof(uint32_t)));

  TRY(parallel_for(places.size(), [&](size_t stretch) -> Status {
    Vector<uint32_t> counts(keys);
    for (size_t i = stretch_begin(stretch); i < stretch_begin(stretch + 1); ++i) {
      for (const uint32_t number : batches[i].numbers) {
        if (number != kNoKey) ++counts[number];
      }
    }
    places[stretch] = std::move(counts);
    return {};
  }));
  // Where the lists of each range of keys begin, and the longest of them.
  std::vector<uint32_t> range_begins(keys / kKeysOfRange + 2), longest(range_begins.size());
  TRY(parallel_ranges(keys, kKeysOfRange, [&](size_t begin, size_t end) {
    uint32_t& rows = range_begins[begin / kKeysOfRange + 1];
    for (const Vector<uint32_t>& of_stretch : places) {
      rows = std::accumulate(of_stretch.begin() + begin, of_stretch.begin() + end, rows);
    }
    return Status();
  }));
  std::partial_sum(range_begins.begin(), range_begins.end(), range_begins.begin());
  list_begins_.resize(keys + 1);
  TRY(parallel_ranges(keys, kKeysOfRange, [&](size_t begin, size_t end) {
    uint32_t place = range_begins[begin / kKeysOfRange], most = 0;
    for (size_t key = begin; key < end; ++key) {
      list_begins_[key] = place;
      for (Vector<uint32_t>& of_stretch : places) place += std::exchange(of_stretch[key], place);
      most = std::max(most, place - list_begins_[key]);
    }
    longest[begin / kKeysOfRange] = most;
    return Status();
  }));
  longest_list_ = std::max<size_t>(longest_list_, std::ranges::max(longest));
  list_begins_[keys] = range_begins.back();
  listed_rows_.resize(range_begins.back());
  return parallel_for(places.size(), [&](size_t stretch) -> Status {
    uint32_t* const next = places[stretch].data();
    for (size_t i = stretch_begin(stretch); i < stretch_begin(stretch + 1); ++i) {
      uint32_t row = first_rows[i];
      for (const uint32_t number : batches[i].numbers) {
        if (number != kNoKey) listed_rows_[next[number]++] = row;
        ++row;
      }
    }
    return {};
  });
}

Result<Selection> BuildSide::find(const arrow::ArrayVector& keys, size_t rows) const {
  if (keys_) return keys_->find(keys);
  return Selection(rows, size_ > 0 ? 0 : kNoKey);
}

}  // namespace corvane
