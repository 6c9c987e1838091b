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
  if (keys.empty()) {
    longest_list_ = size_;
    return rules.empty() ? Status() : list_for_search(rules, batches, context);
  }
  const std::vector<arrow::ArrayVector> values = TRY(evaluate_all(keys, batches));
  // The tests are made by one thread; the others list the rows meanwhile.
  TRY(parallel_ranges(2, size_ > kBatchRows ? 1 : 2, [&](size_t begin, size_t end) -> Status {
    if (begin == 0) tests_ = TRY(tests_by_key(probe_keys, values, reservation_));
    if (end == 2) lists_.emplace(TRY(RowLists::of(types_of(keys), values, context.budget)));
    return {};
  }));
  longest_list_ = lists_->longest();
  constexpr size_t kShortList = 16;
  return rules.empty() || longest_list_ <= kShortList ? Status() : list_for_search(rules, batches, context);
}

Status BuildSide::list_for_search(PartnerRules rules, const Batches& batches, QueryContext& context) {
  search_.emplace(TRY(PartnerSearch::prepare(std::move(rules), batches, context)));
  const RowSpan rows = search_->rows();
  const size_t lists = lists_ ? size_ : 1;
  MemoryReservation reservation(context.budget);
  TRY(reservation.grow(2 * lists * sizeof(uint32_t)));
  TRY(reservation_.grow((lists + rows.size()) * sizeof(uint32_t)));
  RawVector<uint32_t> first_rows;
  if (lists_) first_rows = lists_->first_rows(size_);
  const auto list_of = [&](uint32_t row) { return lists_ ? first_rows[row] : 0; };
  list_begins_.assign(lists + 1, 0);
  for (const uint32_t row : rows) ++list_begins_[list_of(row) + 1];
  std::partial_sum(list_begins_.begin(), list_begins_.end(), list_begins_.begin());
  searched_.resize(rows.size());
  Vector<uint32_t> next(list_begins_.begin(), list_begins_.end() - 1);
  for (const uint32_t row : rows) searched_[next[list_of(row)]++] = row;
  TRY(search_->set_positions(searched_, context));
  // In short lists the rows themselves are sorted as quickly, without a look into `lists_` that misses the cache.
  constexpr size_t kLongList = crossover(128);
  if (!lists_ || longest_list_ <= kLongList) return {};
  TRY(reservation.grow(lists * sizeof(uint32_t)));
  const RawVector<uint32_t> positions = lists_->positions_of_rows(size_);
  for (uint32_t& row : searched_) row = positions[row];
  return {};
}

Result<std::vector<Partners>> BuildSide::partners(const Selection& lists, const BatchPtr& probe) const {
  std::vector<Partners> partners(lists.size());
  for (size_t row = 0; row < lists.size(); ++row) {
    if (lists[row] == kNoKey) continue;
    const uint32_t list = lists_ ? lists_->first_row(lists[row]) : 0;
    partners[row].begin = list_begins_[list];
    partners[row].end = list_begins_[list + 1];
  }
  TRY(search_->narrow(partners, probe));
  return partners;
}

size_t BuildSide::copy_partners(const Partners& partners, uint32_t& position, size_t room, uint32_t* rows) const {
  return copy(partners, position, room, rows, [this](uint32_t partner) { return row_at(partner); });
}

void BuildSide::copy_in_order(const Partners& partners, DistinctSorter& sorter, Selection& rows) const {
  uint32_t position = partners.begin;
  rows.resize(partners.count);
  copy(partners, position, rows.size(), rows.data(), [this](uint32_t partner) { return searched_[partner]; });
  sorter.sort(rows);
  if (!lists_) return;
  for (uint32_t& row : rows) row = lists_->row_at(row);
}

size_t BuildSide::copy(const Partners& partners, uint32_t& position, size_t room, uint32_t* numbers,
                       auto number_at) const {
  size_t count = 0;
  if (search_ && search_->tests_marks()) {
    position = search_->visit_marked(partners, position, [&](uint32_t partner) {
      if (count == room) return false;
      numbers[count++] = number_at(partner);
      return true;
    });
    return count;
  }
  count = std::min<size_t>(partners.end - position, room);
  for (size_t i = 0; i < count; ++i) numbers[i] = number_at(position + i);
  position += count;
  return count;
}

Result<Selection> BuildSide::find(const arrow::ArrayVector& keys, size_t rows) const {
  if (lists_) return lists_->find(keys);
  return Selection(rows, size_ > 0 ? 0 : kNoKey);
}

}  // namespace corvane
