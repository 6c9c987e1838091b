#include "storage/on_demand/snapshot/segment.h"

#include <numeric>

#include "base/check.h"
#include "data/text_size.h"
#include "storage/on_demand/format/stored_column.h"

namespace corvane {
namespace {

std::shared_ptr<DeletionBits> copy_of(const DeletionBitsPtr& bits, uint32_t rows) {
  auto copy = bits ? std::make_shared<DeletionBits>(*bits) : std::make_shared<DeletionBits>(rows);
  copy->bytes.resize(DeletionBits::byte_size(rows));
  return copy;
}

uint64_t word_at(const DeletionBitsPtr& bits, size_t at) {
  return bits && at < bits->bytes.size() ? load<uint64_t>(&bits->bytes[at]) : 0;
}

Result<ArrayPtr> choose(const ArrayPtr& array, RowChoice rows) {
  if (rows.is_range()) return rows.size() == array->length() ? array : array->Slice(rows.first(), rows.size());
  return take(rows.first() == 0 ? array : array->Slice(rows.first()), rows.list());
}

}  // namespace

void DeletionBits::recount() {
  count = 0;
  for (size_t at = 0; at < bytes.size(); at += 8) count += std::popcount(load<uint64_t>(&bytes[at]));
}

Segment::Segment(RowGroupPtr group)
    : group_(std::move(group)),
      min_id_(group_->entry().min_id),
      max_id_(group_->entry().max_id),
      rows_(group_->entry().rows),
      source_(Source::RowGroup) {}

Segment::Segment(RowBlock block, RowId first_id, Source source)
    : block_(std::move(block)),
      min_id_(first_id),
      max_id_(first_id + block_.rows() - 1),
      rows_(block_.rows()),
      source_(source) {}

Result<std::optional<uint32_t>> Segment::find(RowId id) const {
  if (id < min_id_ || id > max_id_) return std::nullopt;
  if (group_) {
    const RowGroupViewPtr view = TRY(group_->view());
    std::optional<uint32_t> row = view->find_id(id);
    // In a file from elsewhere, a replaced row may stand twice.
    while (row && is_deleted(*row)) {
      const std::optional<uint32_t> earlier = view->find_id(id, *row);
      if (!earlier) break;
      row = earlier;
    }
    return row;
  }
  if (ids_.rows() == 0) return id - min_id_;
  const std::span<const RowId> ids = ids_.values<RowId>(0);
  if (!has_unordered_ids()) {
    const auto found = std::ranges::lower_bound(ids, id);
    return found != ids.end() && *found == id ? std::optional<uint32_t>(found - ids.begin()) : std::nullopt;
  }
  for (const auto& rows : rows_by_id_) {
    const auto found = std::ranges::lower_bound(*rows, id, {}, [&](uint32_t row) { return ids[row]; });
    if (found != rows->end() && ids[*found] == id) return *found;
  }
  return std::nullopt;
}

Result<bool> Segment::has_consecutive_ids() const {
  return group_ ? TRY(group_->view())->has_consecutive_ids() : ids_.rows() == 0;
}

Selection Segment::rows_changed_since(const Segment& earlier, std::span<const int> columns) const {
  DCHECK(origin() == earlier.origin());
  Selection rows;
  for (const int column : columns) overlay_.add_rows_changed_since(earlier.overlay_, column, rows);
  const size_t deletion_bytes =
      deleted_ == earlier.deleted_ ? 0 : DeletionBits::byte_size(std::max(rows_, earlier.rows_));
  for (size_t at = 0; at < deletion_bytes; at += sizeof(uint64_t)) {
    const uint64_t differing = word_at(deleted_, at) ^ word_at(earlier.deleted_, at);
    for (uint64_t left = differing; left != 0; left &= left - 1) rows.push_back(at * 8 + std::countr_zero(left));
  }
  const auto [fewer, more] = std::minmax(rows_, earlier.rows_);
  for (uint32_t row = fewer; row < more; ++row) rows.push_back(row);
  if (!std::ranges::is_sorted(rows)) std::ranges::sort(rows);
  rows.erase(std::unique(rows.begin(), rows.end()), rows.end());
  return rows;
}

Result<ArrayPtr> Segment::column(int column, const TypePtr& type, RowChoice rows) const {
  ArrayPtr stored = TRY(stored_column(column, type, rows));
  if (overlay_.empty()) return stored;
  return overlay_.lay_over(column, stored, rows);
}

Result<bool> Segment::is_too_long(int column, uint32_t first, uint32_t count) const {
  constexpr uint64_t kMostTextBytes = 32 << 20;  // each thread may hold a copy
  if (column == 0 || count <= 1) return false;
  uint64_t size = overlay_.text_size(column, first, count);
  if (group_) {
    const RowGroupViewPtr view = TRY(group_->view());
    const StoredColumn* stored = size + view->body_size() > kMostTextBytes ? TRY(view->column(column - 1)) : nullptr;
    if (stored) size += stored->text_size(first, count);
  } else if (const ArrayPtr whole = block_.column(column - 1); whole && !whole->data()->dictionary) {
    size += corvane::text_size(*whole->Slice(first, count));
  }
  return size > kMostTextBytes;
}

Result<Cell> Segment::cell(const RowGroupView* view, int column, uint32_t row) const {
  if (column == 0) {
    if (view) return Cell::of_integer(view->id_at(row));
    return Cell::of_integer(ids_.rows() == 0 ? min_id_ + row : ids_.values<RowId>(0)[row]);
  }
  if (const std::optional<Cell> changed = overlay_.cell(column, row)) return *changed;
  return view ? view->cell(column - 1, row) : block_.cell(column - 1, row);
}

Result<ArrayPtr> Segment::stored_column(int column, const TypePtr& type, RowChoice rows) const {
  if (group_) {
    const RowGroupViewPtr view = TRY(group_->view());
    return column == 0 ? view->ids(rows) : view->decode(column - 1, type, rows);
  }
  if (column == 0) return block_ids(rows);
  if (const ArrayPtr whole = block_.column(column - 1)) return choose(whole, rows);
  return to_result(arrow::MakeArrayOfNull(type, rows.size()));
}

ArrayPtr Segment::block_ids(RowChoice rows) const {
  Vector<RowId> ids(rows.size());
  if (const RowId* listed = ids_.values<RowId>(0).data()) {
    rows.for_each([&](size_t index, size_t row) { ids[index] = listed[row]; });
  } else {
    rows.for_each([&, first = min_id_](size_t index, size_t row) { ids[index] = first + row; });
  }
  return make_array(arrow::int64(), std::move(ids));
}

void Segment::set_marked(DeletionBitsPtr bits) {
  if (unmarked_rows() == 0) {
    deleted_ = bits;
  } else {
    const std::shared_ptr<DeletionBits> all = copy_of(bits, rows_);
    for (size_t at = 0; at < all->bytes.size(); ++at) {
      all->bytes[at] |= deleted_->bytes[at] & ~(marked_ ? marked_->bytes[at] : 0);
    }
    all->recount();
    deleted_ = all;
  }
  marked_ = std::move(bits);
}

void Segment::mark(uint32_t row) {
  const std::shared_ptr<DeletionBits> bits = copy_of(marked_, rows_);
  bits->set(row);
  if (unmarked_rows() == 0) {
    deleted_ = bits;
  } else {
    delete_rows({&row, 1});
  }
  marked_ = bits;
}

void Segment::delete_rows(RowSpan rows) {
  const std::shared_ptr<DeletionBits> bits = copy_of(deleted_, rows_);
  for (const uint32_t row : rows) bits->set(row);
  deleted_ = bits;
}

Status Segment::revive(std::span<const RowId> revived) {
  if (unmarked_rows() == 0) return {};
  const ArrayPtr ids = TRY(stored_column(0, arrow::int64(), {0, rows_}));
  const std::shared_ptr<DeletionBits> bits = copy_of(marked_, rows_);
  for (uint32_t row = 0; const RowId id : values_of<RowId>(*ids)) {
    if (deleted_->test(row) && !std::ranges::binary_search(revived, id)) bits->set(row);
    ++row;
  }
  deleted_ = bits->count > 0 ? bits : nullptr;
  return {};
}

Status Segment::change_cells(int column, RowSpan rows, const ArrayPtr& values) {
  return overlay_.record(column, rows, values);
}

void Segment::forget_pending() {
  deleted_ = marked_;
  overlay_ = {};
}

Status Segment::append(std::span<const ArrayPtr> columns, uint32_t rows, RowGroupIds ids) {
  block_ = TRY(block_.appended(columns, rows));
  TRY(add_ids(ids, rows));
  rows_ += rows;
  if (deleted_ && deleted_->bytes.size() < DeletionBits::byte_size(rows_)) deleted_ = copy_of(deleted_, rows_);
  return {};
}

Status Segment::add_ids(RowGroupIds ids, uint32_t count) {
  const auto* listed = std::get_if<std::span<const RowId>>(&ids);
  const RowId first = listed ? listed->front() : std::get<RowId>(ids);
  const auto skips = [](RowId id, RowId next) { return next != id + 1; };
  const bool consecutive = !listed || std::ranges::adjacent_find(*listed, skips) == listed->end();
  if (rows_ == 0) min_id_ = max_id_ = first;
  if (consecutive && ids_.rows() == 0 && first == min_id_ + rows_) {
    max_id_ = first + count - 1;
    return {};
  }

  // Ids that were not listed so far come first.
  Vector<RowId> more(rows_ - ids_.rows() + count);
  const std::span<RowId> added = std::span(more).last(count);
  std::iota(more.begin(), more.end() - count, min_id_);
  if (listed) {
    std::ranges::copy(*listed, added.begin());
  } else {
    std::iota(added.begin(), added.end(), first);
  }
  const bool ascend = !has_unordered_ids() && (rows_ == 0 || first > max_id_) && std::ranges::is_sorted(added);
  const auto [least, greatest] = std::ranges::minmax(added);
  min_id_ = std::min(min_id_, least);
  max_id_ = std::max(max_id_, greatest);
  const ArrayPtr column = make_array(arrow::int64(), std::move(more));
  ids_ = TRY(ids_.appended({&column, 1}, column->length()));
  if (!ascend) sort_added_rows();
  return {};
}

void Segment::sort_added_rows() {
  const std::span<const RowId> ids = ids_.values<RowId>(0);
  size_t first = has_unordered_ids() ? rows_ : 0;
  for (; !rows_by_id_.empty() && rows_by_id_.back()->size() <= ids.size() - first; rows_by_id_.pop_back()) {
    first -= rows_by_id_.back()->size();
  }
  Selection rows(ids.size() - first);
  std::iota(rows.begin(), rows.end(), first);
  std::ranges::stable_sort(rows, {}, [&](uint32_t row) { return ids[row]; });
  rows_by_id_.push_back(std::make_shared<const Selection>(std::move(rows)));
}

}  // namespace corvane
