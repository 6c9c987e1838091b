#include "storage/on_demand/snapshot/overlay.h"

#include <numeric>

namespace corvane {
namespace {

constexpr size_t kRowColumn = 0, kValueColumn = 1;
constexpr uint32_t kNoEntry = UINT32_MAX;
// A log is not tidied below this length: looking through it costs less than the calls into Arrow.
constexpr uint32_t kShortLog = 1024;

// Goes back in stretches, since a loop without an exit is vectorised.
uint32_t last_entry_of(uint32_t row, RowSpan log) {
  constexpr size_t kStretch = 256;
  for (size_t end = log.size(); end > 0; end -= std::min(end, kStretch)) {
    uint32_t hits = 0;
    for (size_t entry = end - std::min(end, kStretch); entry < end; ++entry) hits += log[entry] == row;
    if (hits == 0) continue;
    while (log[--end] != row) {
    }
    return end;
  }
  return kNoEntry;
}

// For each of `count` rows from `first` on, its last entry.
Selection last_entries(RowSpan log, uint32_t first, uint32_t count) {
  Selection entries(count, kNoEntry);
  for (uint32_t entry = 0; entry < log.size(); ++entry) {
    if (const uint32_t index = log[entry] - first; index < count) entries[index] = entry;
  }
  return entries;
}

Selection last_entries(RowSpan log, RowChoice rows) {
  constexpr uint32_t kFewRows = 8;
  if (rows.is_range()) return last_entries(log, rows.first(), rows.size());
  Selection entries(rows.size());
  if (rows.size() <= kFewRows) {
    rows.for_each([&](size_t index, size_t row) { entries[index] = last_entry_of(row, log); });
    return entries;
  }
  const auto [least, greatest] = std::ranges::minmax(rows.list());
  const uint32_t first = rows.first() + least;
  const Selection by_row = last_entries(log, first, greatest - least + 1);
  rows.for_each([&](size_t index, size_t row) { entries[index] = by_row[row - first]; });
  return entries;
}

// The last entry of each row that the log names, by row.
Selection present_entries(RowSpan log) {
  constexpr size_t kRowsPerEntryWorthSorting = 32;
  const auto [least, greatest] = std::ranges::minmax(log);
  if (greatest - least < log.size() * kRowsPerEntryWorthSorting) {
    Selection entries = last_entries(log, least, greatest - least + 1);
    std::erase(entries, kNoEntry);
    return entries;
  }
  Selection entries(log.size());
  std::iota(entries.begin(), entries.end(), 0);
  std::ranges::sort(entries, {}, [&](uint32_t entry) { return uint64_t{log[entry]} << 32 | ~entry; });
  const auto replaced = std::ranges::unique(entries, {}, [&](uint32_t entry) { return log[entry]; });
  entries.erase(replaced.begin(), replaced.end());
  return entries;
}

// Numbers without NULLs are the usual case, and need one pass instead of three.
ArrayPtr patch_words(const arrow::Array& stored, const arrow::Array& values, RowSpan entries) {
  const std::span<const int64_t> old_words = values_of<int64_t>(stored), new_words = values_of<int64_t>(values);
  Vector<int64_t> words(old_words.begin(), old_words.end());
  for (size_t index = 0; index < words.size(); ++index) {
    if (entries[index] != kNoEntry) words[index] = new_words[entries[index]];
  }
  return make_array(stored.type(), std::move(words));
}

}  // namespace

const Overlay::Log* Overlay::find(int column) const {
  const auto found = std::ranges::find(logs_, column, &Log::column);
  return found == logs_.end() ? nullptr : &*found;
}

std::vector<int> Overlay::columns() const {
  std::vector<int> columns;
  for (const Log& log : logs_) columns.push_back(log.column);
  return columns;
}

uint32_t Overlay::longest_log() const {
  uint32_t longest = 0;
  for (const Log& log : logs_) longest = std::max(longest, log.entries.rows());
  return longest;
}

Status Overlay::record(int column, RowSpan rows, const ArrayPtr& values) {
  const auto with_entries = [](const RowBlock& entries, RowSpan more, const ArrayPtr& cells) {
    const auto numbers = arrow::Buffer::Wrap(more.data(), more.size());
    const ArrayPtr columns[] = {std::make_shared<arrow::UInt32Array>(more.size(), numbers), cells};
    return entries.appended(columns, more.size());
  };

  const auto found = std::ranges::find(logs_, column, &Log::column);
  Log& log = found != logs_.end() ? *found : logs_.emplace_back(Log{column, {}, static_cast<uint32_t>(rows.size())});
  log.entries = TRY(with_entries(log.entries, rows, values));
  if (log.entries.rows() > 2 * log.tidy_length + kShortLog) {
    const Cells present = TRY(cells(column));
    log.entries = TRY(with_entries({}, present.rows, present.values));
    log.tidy_length = log.entries.rows();
  }
  return {};
}

Result<ArrayPtr> Overlay::lay_over(int column, const ArrayPtr& stored, RowChoice rows) const {
  const Log* log = find(column);
  if (!log) return stored;
  Selection entries = last_entries(log->entries.values<uint32_t>(kRowColumn), rows);
  const size_t untouched = std::ranges::count(entries, kNoEntry);
  if (untouched == entries.size() || is_valueless(*stored->type())) return stored;

  ArrayPtr values = log->entries.column(kValueColumn);
  if (!values) values = TRY(arrow::MakeArrayOfNull(logical_type(stored->type()), log->entries.rows()));
  if (untouched == 0) return take(values, entries);
  const bool holds_words = arrow::is_primitive(stored->type_id()) && stored->type()->byte_width() == 8;
  if (holds_words && stored->null_count() == 0 && values->null_count() == 0)
    return patch_words(*stored, *values, entries);

  Selection used;
  used.reserve(entries.size() - untouched);
  for (uint32_t index = 0; index < entries.size(); ++index) {
    if (entries[index] != kNoEntry) used.push_back(entries[index]);
    entries[index] = entries[index] == kNoEntry ? index : entries.size() + used.size() - 1;
  }
  const ArrayPtr changed = TRY(take(values, used));
  return take(TRY(concatenate(values->type(), {stored, changed})), entries);
}

std::optional<Cell> Overlay::cell(int column, uint32_t row) const {
  const Log* log = find(column);
  const uint32_t entry = log ? last_entry_of(row, log->entries.values<uint32_t>(kRowColumn)) : kNoEntry;
  return entry == kNoEntry ? std::nullopt : std::optional(log->entries.cell(kValueColumn, entry));
}

Result<Overlay::Cells> Overlay::cells(int column) const {
  const RowBlock& log = find(column)->entries;
  const RowSpan rows = log.values<uint32_t>(kRowColumn);
  const Selection entries = present_entries(rows);

  Cells cells;
  for (const uint32_t entry : entries) cells.rows.push_back(rows[entry]);
  const ArrayPtr values = log.column(kValueColumn);
  cells.values = values ? TRY(take(values, entries)) : std::make_shared<arrow::NullArray>(entries.size());
  return cells;
}

}  // namespace corvane
