#include "storage/index/key_changes.h"

#include "data/stream/batch_source.h"
#include "data/text_size.h"
#include "storage/index/key_index.h"
#include "storage/on_demand/mmap_scan/gather.h"
#include "storage/on_demand/snapshot/file_state.h"

namespace corvane {
namespace {

// Few long texts of a dictionary may be named by many rows, and a key has its own copy. So many bytes are read at a time.
constexpr uint64_t kMostCodedText = 16 << 20;

// The keys of the live ones among some rows, one after the other. They are read a part at a time.
class KeyCursor {
 public:
  KeyCursor(const TableSnapshot& table, std::span<const RowsOfSegment> rows, const KeyColumns& columns)
      : table_(table), segments_(rows) {
    for (const size_t column : columns) fields_.push_back(column + 1);
    fields_.push_back(0);
  }

  bool at_end() const { return next_ == keys_.size(); }
  Key key() const { return keys_.key(next_); }
  RowId id() const { return keys_.id(next_); }

  // To be called before the first key too.
  Status advance() {
    if (!at_end()) ++next_;
    while (at_end() && (!rows_.empty() || !segments_.empty())) TRY(read_part());
    return {};
  }

 private:
  Status read_part() {
    if (rows_.empty()) {
      of_segment_.clear();
      for (const uint32_t row : segments_.front().live_in(table_)) {
        of_segment_.push_back({segments_.front().segment, row});
      }
      rows_ = of_segment_;
      segments_ = segments_.subspan(1);
      if (rows_.empty()) return {};
    }
    size_t count = std::min<size_t>(rows_.size(), kBatchRows);
    while (count > 1 && TRY(has_too_much_text(count))) count /= 2;
    arrow::ArrayVector key = TRY(gather_columns(table_, rows_.first(count), fields_));
    while (count > 1 && has_long_coded_texts(key)) {
      count /= 2;
      for (ArrayPtr& column : key) column = column->Slice(0, count);
    }
    rows_ = rows_.subspan(count);
    const ArrayPtr ids = std::move(key.back());
    key.pop_back();
    keys_ = {};
    next_ = 0;
    keys_.add(key, values_of<RowId>(*ids), KeyList::Nulls::KeepInParts);
    return {};
  }

  Result<bool> has_too_much_text(size_t count) const {
    const auto [segment, first] = rows_.front();
    for (const int field : fields_) {
      if (TRY(table_.segment(segment).is_too_long(field, first, rows_[count - 1].row - first + 1))) return true;
    }
    return false;
  }

  static bool has_long_coded_texts(const arrow::ArrayVector& key) {
    uint64_t size = 0;
    for (const ArrayPtr& column : key) size += column->data()->dictionary ? text_size(*column) : 0;
    return size > kMostCodedText;
  }

  const TableSnapshot& table_;
  std::vector<int> fields_;
  std::span<const RowsOfSegment> segments_;  // of which no row was read
  Vector<RowPosition> of_segment_;
  std::span<const RowPosition> rows_;  // of one segment, that are still to be read
  KeyList keys_;                       // that were read last
  size_t next_ = 0;
};

bool has_same_column(const TableSnapshot& a, const TableSnapshot& b, size_t column) {
  if (a.schema() == b.schema()) return true;
  const std::vector<SchemaColumn>&in_a = a.schema()->columns, &in_b = b.schema()->columns;
  return column < in_a.size() && column < in_b.size() && in_a[column].name == in_b[column].name &&
         in_a[column].type == in_b[column].type;
}

// Whether somebody has copied another file over that of `before`, whose row groups are gone with that.
bool was_overwritten(const TableSnapshot& before, const TableSnapshot& after) {
  if (!before.has_file() || !after.has_file()) return false;
  const BaseFile &earlier = *before.files().base, &later = *after.files().base;
  return earlier.bodies != later.bodies && earlier.seen.held->is_same_file(*later.seen.held);
}

// The rows that were copied because the last block has outgrown its memory. As that doubles, they are seldom read again.
uint64_t rows_of_outgrown_block(const TableSnapshot& before, const TableSnapshot& after) {
  const size_t count = before.segment_count();
  if (count == 0 || count > after.segment_count()) return 0;
  const Segment &earlier = before.segment(count - 1), &later = after.segment(count - 1);
  const bool has_grown = !later.group() && earlier.min_id() == later.min_id() && earlier.rows() < later.rows();
  return has_grown ? earlier.rows() : 0;
}

}  // namespace

Result<KeyChanges> KeyChanges::of(const TableSnapshot& table, const RowChanges& changes, RowId first_id,
                                  const KeyColumns& columns, KeyList::Nulls nulls) {
  KeyChanges keys;
  keys.leaving = changes.deleted;
  if (const int64_t new_rows = count_rows(changes.new_rows)) keys.entering.reserve(new_rows);
  for (const CellChanges& changed : changes.changed) {
    if (!touches(changed, columns)) continue;
    const arrow::ArrayVector cells = TRY(finished_cells(table, changed, columns));
    keys.leaving.insert(keys.leaving.end(), changed.ids.begin(), changed.ids.end());
    keys.entering.add(cells, changed.ids, nulls);
  }
  for (size_t row = 0; const BatchPtr& rows : changes.new_rows) {
    const arrow::ArrayVector cells = columns_of(*rows, columns);
    if (changes.new_ids.empty()) {
      keys.entering.add(cells, first_id + row, nulls);
    } else {
      keys.entering.add(cells, std::span(changes.new_ids).subspan(row, rows->num_rows()), nulls);
    }
    row += rows->num_rows();
  }
  if (!std::ranges::is_sorted(keys.leaving)) std::ranges::sort(keys.leaving);
  TRY(keys.entering.sort());
  return keys;
}

Result<std::optional<KeyChanges>> KeyChanges::between(const TableSnapshot& before, const TableSnapshot& after,
                                                      const KeyColumns& columns) {
  const std::optional<SnapshotDifference> rows = changed_rows(before, after, columns);
  if (!rows) return std::nullopt;
  const uint64_t most_bytes = most_bytes_of_list();
  KeyChanges keys;
  KeyCursor old_keys(before, rows->before, columns), new_keys(after, rows->after, columns);
  TRY(new_keys.advance());
  if (new_keys.at_end()) {  // of rows that only go, the ids are enough
    for (const RowsOfSegment& some : rows->before) {
      const Selection live = some.live_in(before);
      if (live.empty()) continue;
      const ArrayPtr ids = TRY(before.column(some.segment, 0, RowSpan(live)));
      std::ranges::copy(values_of<RowId>(*ids), std::back_inserter(keys.leaving));
    }
  } else {
    TRY(old_keys.advance());
  }
  // Mostly both come by id. So a row that was only moved is met on both sides at once, and stays.
  while (!old_keys.at_end() || !new_keys.at_end()) {
    const bool has_both = !old_keys.at_end() && !new_keys.at_end();
    const bool is_old = new_keys.at_end() || (has_both && old_keys.id() <= new_keys.id());
    const bool is_new = old_keys.at_end() || (has_both && new_keys.id() <= old_keys.id());
    const bool stays = is_old && is_new && old_keys.key() == new_keys.key();
    if (is_old && !stays) keys.leaving.push_back(old_keys.id());
    if (is_new && !stays) keys.entering.add(new_keys.key(), new_keys.id());
    if (keys.entering.bytes_in_memory() > most_bytes) return std::nullopt;
    if (is_old) TRY(old_keys.advance());
    if (is_new) TRY(new_keys.advance());
  }
  if (!std::ranges::is_sorted(keys.leaving)) std::ranges::sort(keys.leaving);
  TRY(keys.entering.sort());
  return keys;
}

std::optional<SnapshotDifference> changed_rows(const TableSnapshot& before, const TableSnapshot& after,
                                               const KeyColumns& columns) {
  constexpr uint64_t kFewRows = crossover(1024);
  const auto is_same = [&](size_t column) { return has_same_column(before, after, column); };
  if (was_overwritten(before, after) || !std::ranges::all_of(columns, is_same)) return std::nullopt;
  std::vector<int> fields;
  for (const size_t column : columns) fields.push_back(column + 1);
  SnapshotDifference rows = difference(before, after, fields);
  const uint64_t most_rows = after.row_count() + rows_of_outgrown_block(before, after) + kFewRows;
  if (rows.row_count > most_rows) return std::nullopt;
  return rows;
}

}  // namespace corvane
