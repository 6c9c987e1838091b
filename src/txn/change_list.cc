#include "txn/change_list.h"

#include <map>
#include <numeric>
#include <ranges>

#include "storage/on_demand/mmap_scan/scan.h"
#include "storage/rows/column_batch.h"

namespace corvane {
namespace {

bool only_inserts(const RowChanges& changes) {
  return !changes.new_rows.empty() && changes.deleted.empty() && changes.changed.empty() && changes.new_ids.empty();
}

constexpr size_t kMany = 256;

// Long batches need no joining, and a copy would take their memory once more.
bool are_long(const Batches& batches) { return std::cmp_greater_equal(count_rows(batches), kMany * batches.size()); }

// Makes one batch of those behind the first `settled`, unless their arrays are long.
void join_last(Batches& batches, size_t& settled) {
  constexpr uint64_t kShortArray = 4 << 10;  // in bytes; an array takes some 500 more
  const Batches last(batches.begin() + std::exchange(settled, batches.size()), batches.end());
  if (last.size() < 2) return;
  uint64_t bytes = 0;
  for (const BatchPtr& batch : last) bytes += byte_size(*batch);
  if (bytes > last.size() * last[0]->num_columns() * kShortArray) return;
  Result<BatchPtr> joined = concatenate(last[0]->schema(), last);
  if (!joined) return;
  batches.resize(batches.size() - last.size());
  batches.push_back(*std::move(joined));
  settled = batches.size();
}

}  // namespace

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

void ChangeList::note_own_ids(const Entry& entry) {
  const RowId end = entry.first_id + count_rows(entry.changes.new_rows);
  if (end == entry.first_id) return;
  if (!own_ids_.empty() && own_ids_.back().end == entry.first_id) {
    own_ids_.back().end = end;
  } else {
    own_ids_.push_back({entry.first_id, end});
  }
}

bool ChangeList::is_own(RowId id) const {
  const auto after = std::ranges::upper_bound(own_ids_, id, {}, &IdRange::first);
  return after != own_ids_.begin() && id < std::prev(after)->end;
}

bool ChangeList::continues_last(const Entry& entry) const {
  if (entries_.empty() || entries_.back().is_remembered) return false;
  const Entry& last = entries_.back();
  return only_inserts(last.changes) && only_inserts(entry.changes) && last.changes.schema == entry.changes.schema &&
         last.keeps_ids == entry.keeps_ids && own_ids_.back().end == entry.first_id;
}

Status ChangeList::add(RowChanges changes, std::optional<RowId> first_id) {
  Entry entry{std::move(changes), first_id.value_or(laid_.snapshot()->next_row_id()), first_id.has_value(), size() + 1};
  laid_ = TRY(laid_.with_changes(entry.changes, entry.first_id));
  const bool continues = continues_last(entry);
  const bool is_settled = are_long(entry.changes.new_rows);
  note_own_ids(entry);
  if (!continues) {
    if (is_settled) entry.settled = entry.changes.new_rows.size();
    entries_.push_back(std::move(entry));
    return {};
  }
  Entry& last = entries_.back();
  last.end = entry.end;
  Batches& batches = last.changes.new_rows;
  if (is_settled || batches.size() >= last.settled + kMany) join_last(batches, last.settled);
  std::ranges::move(entry.changes.new_rows, std::back_inserter(batches));
  if (is_settled) last.settled = batches.size();
  return {};
}

std::shared_ptr<const KeyedTable> ChangeList::remember() {
  if (entries_.empty()) return nullptr;
  entries_.back().is_remembered = true;
  std::shared_ptr<const KeyedTable> state = entries_.back().after.lock();
  if (!state) entries_.back().after = state = std::make_shared<const KeyedTable>(laid_);
  return state;
}

std::shared_ptr<const KeyedTable> ChangeList::last_remembered() const {
  for (const Entry& entry : entries_ | std::views::reverse) {
    if (std::shared_ptr<const KeyedTable> state = entry.after.lock()) return state;
  }
  return nullptr;
}

Status ChangeList::truncate(size_t size) {
  const size_t count = std::ranges::upper_bound(entries_, size, {}, &Entry::end) - entries_.begin();
  if (count == entries_.size()) return {};
  size_t known = count;
  while (known > 0 && entries_[known - 1].after.expired()) --known;
  KeyedTable laid = known > 0 ? *entries_[known - 1].after.lock() : base_;
  for (; known < count; ++known) laid = TRY(laid.with_changes(entries_[known].changes, entries_[known].first_id));
  laid_ = std::move(laid);
  entries_.erase(entries_.begin() + count, entries_.end());
  own_ids_.clear();
  for (const Entry& entry : entries_) note_own_ids(entry);
  return {};
}

Status ChangeList::add_net_new_rows(RowChanges& net) const {
  const TableSnapshot& table = *laid_.snapshot();
  const bool keep_ids = !entries_.empty() && entries_[0].keeps_ids;
  std::vector<int> fields(1 + table.schema()->columns.size());
  std::iota(fields.begin(), fields.end(), 0);
  for (const IdRange& range : own_ids_) {
    for (RowId first = range.first; first < range.end; first += kBatchRows) {
      RowIds ids(std::min<uint64_t>(kBatchRows, range.end - first));
      std::iota(ids.begin(), ids.end(), first);
      const Vector<RowPosition> live = TRY(locate(table, ids));
      if (live.empty()) continue;
      const BatchPtr rows = TRY(gather(table, live, fields));
      net.new_rows.push_back(TRY(rows->RemoveColumn(0)));
      const std::span<const RowId> left = values_of<RowId>(*rows->column(0));
      if (keep_ids) net.new_ids.insert(net.new_ids.end(), left.begin(), left.end());
    }
  }
  return {};
}

Result<std::vector<CellChanges>> ChangeList::net_changed_cells(const RowIds& deleted) const {
  Vector<std::pair<RowId, const ColumnPositions*>> writes;
  for (const Entry& entry : entries_) {
    for (const CellChanges& changed : entry.changes.changed) {
      for (const RowId id : changed.ids) {
        if (!is_own(id) && !std::ranges::binary_search(deleted, id)) writes.emplace_back(id, &changed.columns);
      }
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
    arrow::ArrayVector values = TRY(stored_cells(*laid_.snapshot(), ids, group_columns));
    result.push_back({std::move(ids), group_columns, std::move(values)});
  }
  return result;
}

Result<RowChanges> ChangeList::net() const {
  if (entries_.size() == 1) {
    RowChanges only = entries_[0].changes;
    if (entries_[0].keeps_ids) only.new_ids = ids_of_new_rows(only, entries_[0].first_id);
    return only;
  }
  RowChanges net{.schema = laid_.snapshot()->schema()};
  const auto is_stored = [&](RowId id) { return !is_own(id); };
  for (const Entry& entry : entries_)
    std::ranges::copy_if(entry.changes.deleted, std::back_inserter(net.deleted), is_stored);
  std::ranges::sort(net.deleted);
  TRY(add_net_new_rows(net));
  net.changed = TRY(net_changed_cells(net.deleted));
  return net;
}

Result<ChangeList> ChangeList::rebased(KeyedTable base, ColumnRename rename) const {
  ChangeList list(std::move(base));
  for (const Entry& entry : entries_) {
    TRY(list.add(TRY(conform(entry.changes, *base_.snapshot(), *list.laid_.snapshot(), rename)), entry.first_id));
    list.entries_.back().end = entry.end;
    list.entries_.back().is_remembered = entry.is_remembered;
  }
  return list;
}

}  // namespace corvane
