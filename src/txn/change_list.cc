#include "txn/change_list.h"

#include <numeric>
#include <ranges>

#include "storage/on_demand/mmap_scan/gather.h"
#include "storage/on_demand/mmap_scan/scan.h"
#include "storage/on_demand/snapshot/blob_store.h"
#include "storage/rows/column_batch.h"

namespace corvane {

Result<RowChanges> conform(RowChanges changes, const TableSnapshot& from, const TableSnapshot& to,
                           ColumnRename rename) {
  if (from.arrow_schema() == to.arrow_schema() && from.schema() == to.schema()) return changes;
  const FileSchema& schema = *changes.schema;
  const auto add_input = [&](ColumnBatch& batch, size_t column, const ArrayPtr& cells, bool are_new) -> Status {
    const std::string& old_name = schema.columns[column].name;
    const std::string_view name = rename(old_name);
    if (is_companion(schema, old_name) || rename.drops(old_name)) return {};
    if (!to.schema()->column_index(name) && from.schema()->column_index(old_name)) {
      if (are_new && cells->null_count() == cells->length()) return {};
      return not_found("Column '", name, "' not found in table '", to.path().stem(), "'");
    }
    batch.columns.push_back({std::string(name), cells});
    return {};
  };

  RowChanges result{.deleted = std::move(changes.deleted), .new_ids = std::move(changes.new_ids)};
  Coercion coercion(to, {.add_columns = true});
  for (const BatchPtr& rows : changes.new_rows) {
    ColumnBatch batch{.row_count = rows->num_rows()};
    for (int column = 0; column < rows->num_columns(); ++column)
      TRY(add_input(batch, column, rows->column(column), true));
    result.new_rows.push_back(TRY(coercion.convert(batch)));
  }
  result.schema = coercion.schema();
  for (CellChanges& changed : changes.changed) {
    ColumnBatch batch{.row_count = std::ssize(changed.ids)};
    for (size_t i = 0; i < changed.columns.size(); ++i)
      TRY(add_input(batch, changed.columns[i], changed.values[i], false));
    if (!batch.columns.empty()) result.changed.push_back(TRY(coerce_changes(to, std::move(changed.ids), batch)));
  }
  return result;
}

bool ChangeList::Written::is_new(RowId id) const {
  const auto after = std::ranges::upper_bound(new_rows_, id, {}, &IdRange::first);
  return after != new_rows_.begin() && id < std::prev(after)->end;
}

void ChangeList::Written::add_new(IdRange rows) {
  if (!new_rows_.empty()) rows.first = std::max(rows.first, new_rows_.back().end);
  if (rows.first >= rows.end) return;
  if (!new_rows_.empty() && new_rows_.back().end == rows.first) {
    new_rows_.back().end = rows.end;
  } else {
    new_rows_.push_back(rows);
  }
}

// Either all of them or, when memory runs out, none.
void ChangeList::Written::add_stored(std::span<const RowId> ids, RowIds& known) const {
  const size_t before = known.size();
  known.insert(known.end(), ids.begin(), ids.end());
  const auto last = std::remove_if(known.begin() + before, known.end(), [&](RowId id) { return is_new(id); });
  known.erase(last, known.end());
}

void ChangeList::Written::add_changed(const ColumnPositions& columns, std::span<const RowId> ids) {
  RowIds& known = changed_[columns];
  // One row may be changed a million times, and all rows again and again.
  if (std::ranges::equal(ids, known)) return;
  if (known.size() + ids.size() > known.capacity()) {
    const auto added = std::ranges::is_sorted_until(known);
    if (!std::is_sorted(added, known.end())) std::sort(added, known.end());
    std::inplace_merge(known.begin(), added, known.end());
    known.erase(std::unique(known.begin(), known.end()), known.end());
    if (known.size() > known.capacity() / 2) known.reserve(2 * known.capacity());
  }
  add_stored(ids, known);
}

void ChangeList::Written::add(const RowChanges& changes, RowId first_id) {
  for (const CellChanges& changed : changes.changed) add_changed(changed.columns, changed.ids);
  if (changes.new_ids.empty()) add_new({first_id, first_id + count_rows(changes.new_rows)});
  for (const RowId id : changes.new_ids) add_new({id, id + 1});
  add_stored(changes.deleted, deleted_);
}

void ChangeList::Written::add(const Written& later) {
  for (const auto& [columns, ids] : later.changed_) add_changed(columns, ids);
  for (const IdRange rows : later.new_rows_) add_new(rows);
  add_stored(later.deleted_, deleted_);
}

Status ChangeList::Written::add_new_rows(RowChanges& net, const TableSnapshot& state, bool keep_ids) const {
  std::vector<int> fields(state.schema()->columns.size());
  std::iota(fields.begin(), fields.end(), 1);
  const SchemaPtr schema = projected_schema(state, fields);
  Vector<RowPosition> live;  // of one segment, yet to be gathered
  const auto gather_live_rows = [&]() -> Status {
    if (!live.empty()) net.new_rows.push_back(TRY(gather(state, live, fields)));
    live.clear();
    return {};
  };
  for (const IdRange& range : new_rows_) {
    for (RowId id = range.first; id < range.end;) {
      const std::optional<RowPosition> found = TRY(state.locate(id, live.empty() ? 0 : live.back().segment));
      if (!found) {
        ++id;
        continue;
      }
      const Segment& segment = state.segment(found->segment);
      uint64_t count = 1;
      if (segment.deleted_rows() == 0 && TRY(segment.has_consecutive_ids())) {
        TRY(gather_live_rows());
        count = std::min({range.end - id, uint64_t{segment.rows()} - found->row, uint64_t{kBatchRows}});
        arrow::ArrayVector columns;
        for (const int field : fields) {
          columns.push_back(TRY(state.column(found->segment, field, RowChoice(found->row, count))));
          if (is_blob_column(state, field)) columns.back() = TRY(resolve_blobs(state.path(), columns.back()));
        }
        net.new_rows.push_back(make_batch(schema, count, std::move(columns)));
      } else {
        const bool is_full = std::cmp_equal(live.size(), kBatchRows);
        if (is_full || (!live.empty() && live.back().segment != found->segment)) TRY(gather_live_rows());
        live.push_back(*found);
      }
      for (const RowId end = id + count; id < end; ++id) {
        if (keep_ids) net.new_ids.push_back(id);
      }
    }
  }
  return gather_live_rows();
}

Result<std::vector<CellChanges>> ChangeList::Written::changed_cells(const TableSnapshot& state,
                                                                    const RowIds& deleted) const {
  Vector<std::pair<RowId, const ColumnPositions*>> writes;
  for (const auto& [columns, ids] : changed_) {
    for (const RowId id : ids) {
      if (!std::ranges::binary_search(deleted, id)) writes.emplace_back(id, &columns);
    }
  }
  if (!std::ranges::is_sorted(writes)) std::ranges::sort(writes);

  // Rows that had the same columns written stay together.
  std::map<ColumnPositions, RowIds> groups;
  ColumnPositions columns;
  for (size_t next = 0; next < writes.size();) {
    const RowId id = writes[next].first;
    for (columns.clear(); next < writes.size() && writes[next].first == id; ++next) {
      columns.insert(columns.end(), writes[next].second->begin(), writes[next].second->end());
    }
    std::ranges::sort(columns);
    columns.erase(std::unique(columns.begin(), columns.end()), columns.end());
    groups[columns].push_back(id);
  }
  std::vector<CellChanges> result;
  for (auto& [group_columns, ids] : groups) {
    arrow::ArrayVector values = TRY(stored_cells(state, ids, group_columns));
    result.push_back({std::move(ids), group_columns, std::move(values)});
  }
  return result;
}

Result<RowChanges> ChangeList::Written::changes_in(const TableSnapshot& state, bool keep_ids) const {
  RowChanges net{.schema = state.schema(), .deleted = deleted_};
  std::ranges::sort(net.deleted);
  TRY(add_new_rows(net, state, keep_ids));
  net.changed = TRY(changed_cells(state, net.deleted));
  return net;
}

Status ChangeList::add(RowChanges changes, std::optional<RowId> first_id) {
  const RowId first = first_id.value_or(laid_.snapshot()->next_row_id());
  KeyedTable laid = TRY(laid_.with_changes(changes, first));
  const size_t end = size() + 1;
  // Memory may run out anywhere up to the last line, and then this has not happened.
  if (stages_.empty()) {
    stages_.push_back({{}, end});
    only_ = {std::move(changes), first};
  } else {
    if (only_) stages_[0].written.add(only_->changes, only_->first_id);
    only_.reset();
    if (stages_.back().after.expired()) {
      stages_.back().written.add(changes, first);
      stages_.back().end = end;
    } else {
      join_last_stages();
      Stage next{{}, end};
      next.written.add(changes, first);
      stages_.push_back(std::move(next));
    }
  }
  keeps_ids_ = first_id.has_value();
  laid_ = std::move(laid);
  return {};
}

// Nobody comes back to the end of a stage once its savepoint is gone.
void ChangeList::join_last_stages() {
  size_t first = stages_.size() - 1;
  while (first > 0 && stages_[first - 1].after.expired()) --first;
  for (Stage& later : stages_ | std::views::drop(first + 1)) {
    stages_[first].written.add(later.written);
    later.written = {};
  }
  stages_[first].end = stages_.back().end;
  stages_[first].after = stages_.back().after;
  stages_.erase(stages_.begin() + first + 1, stages_.end());
}

std::shared_ptr<const KeyedTable> ChangeList::remember() {
  if (stages_.empty()) return nullptr;
  std::shared_ptr<KeyedTable> state = stages_.back().after.lock();
  if (!state) stages_.back().after = state = std::make_shared<KeyedTable>(laid_);
  return state;
}

std::shared_ptr<const KeyedTable> ChangeList::last_remembered() const {
  for (const Stage& stage : stages_ | std::views::reverse) {
    if (std::shared_ptr<const KeyedTable> state = stage.after.lock()) return state;
  }
  return nullptr;
}

void ChangeList::truncate(size_t size) {
  if (size == this->size()) return;
  while (!stages_.empty() && stages_.back().end > size) stages_.pop_back();
  DCHECK(size == this->size());
  if (size == 0) only_.reset();
  laid_ = size == 0 ? base_ : *stages_.back().after.lock();
}

Result<RowChanges> ChangeList::net() const {
  if (only_) {
    RowChanges only = only_->changes;
    if (keeps_ids_) only.new_ids = ids_of_new_rows(only, only_->first_id);
    return only;
  }
  if (stages_.size() == 1) return stages_[0].written.changes_in(*laid_.snapshot(), keeps_ids_);
  Written all;
  for (const Stage& stage : stages_) all.add(stage.written);
  return all.changes_in(*laid_.snapshot(), keeps_ids_);
}

Result<ChangeList> ChangeList::rebased(KeyedTable base, ColumnRename rename) const {
  ChangeList list(std::move(base));
  Written written;
  for (const Stage& stage : stages_) {
    written.add(stage.written);
    const std::shared_ptr<KeyedTable> after = stage.after.lock();
    if (!after && &stage != &stages_.back()) continue;
    const KeyedTable& state = after ? *after : laid_;
    RowChanges changes = only_ ? only_->changes : TRY(written.changes_in(*state.snapshot(), keeps_ids_));
    written = {};
    changes = TRY(conform(std::move(changes), *base_.snapshot(), *list.laid_.snapshot(), rename));
    TRY(list.add(std::move(changes), only_ ? only_->first_id : RowId{0}));
    list.stages_.back().end = stage.end;
    if (!after) continue;
    *after = list.laid_;
    list.stages_.back().after = after;
  }
  return list;
}

}  // namespace corvane
