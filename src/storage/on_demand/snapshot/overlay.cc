#include "storage/on_demand/snapshot/overlay.h"

#include <numeric>

#include "data/bitmap.h"
#include "data/keys/row_keys.h"

namespace corvane {
namespace {

constexpr size_t kRowColumn = 0, kValueColumn = 1;
constexpr uint32_t kNoEntry = UINT32_MAX;
// A log is not tidied below this length: looking through it costs less than the calls into Arrow.
constexpr uint32_t kShortLog = crossover(1024);
constexpr uint64_t kSmallLog = crossover(1 << 20);
// A dictionary is copied for changed texts up to so many entries for each row that is read.
constexpr int64_t kEntriesPerRow = 4;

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

// An UPDATE of all rows leaves the present cells of `count` rows from `first` on side by side in the log. Returns the
// first of these entries, or `kNoEntry` where the cells lie otherwise.
uint32_t entry_of_run(RowSpan log, uint32_t first, uint32_t count) {
  if (log.size() < count) return kNoEntry;
  const uint32_t begin = last_entry_of(first, log);
  if (begin == kNoEntry || log.size() - begin < count) return kNoEntry;
  uint32_t others = 0;
  for (uint32_t i = 0; i < count; ++i) others += log[begin + i] != first + i;
  for (const uint32_t row : log.subspan(begin + count)) others += row - first < count;
  return others == 0 ? begin : kNoEntry;
}

// The last entry of each row that the log names, by row.
Selection present_entries(RowSpan log) {
  Selection entries(log.size());
  std::iota(entries.begin(), entries.end(), 0);
  std::ranges::sort(entries, {}, [&](uint32_t entry) { return uint64_t{log[entry]} << 32 | ~entry; });
  const auto replaced = std::ranges::unique(entries, {}, [&](uint32_t entry) { return log[entry]; });
  entries.erase(replaced.begin(), replaced.end());
  return entries;
}

// Changed cells among the rows that are read: where they stand there, ascending, and the last entry of each.
struct Patches {
  Selection places, entries;
};

Patches patches_among(RowSpan log, RowChoice rows) {
  constexpr size_t kFewEntries = 64;
  Patches patches;
  const auto add = [&](uint32_t place, uint32_t entry) {
    patches.places.push_back(place);
    patches.entries.push_back(entry);
  };
  if (!rows.is_range() || log.size() > rows.size() / kFewEntries) {
    const Selection entries = last_entries(log, rows);
    for (uint32_t place = 0; place < entries.size(); ++place) {
      if (entries[place] != kNoEntry) add(place, entries[place]);
    }
    return patches;
  }
  std::vector<std::pair<uint32_t, uint32_t>> found;
  for (uint32_t entry = 0; entry < log.size(); ++entry) {
    if (const uint32_t place = log[entry] - rows.first(); place < rows.size()) found.emplace_back(place, entry);
  }
  std::ranges::sort(found);
  for (size_t i = 0; i < found.size(); ++i) {
    if (i + 1 == found.size() || found[i + 1].first != found[i].first) add(found[i].first, found[i].second);
  }
  return patches;
}

BufferPtr patched_validity(const arrow::Array& stored, const arrow::Array& values, const Patches& patches) {
  if (stored.null_count() == 0 && values.null_count() == 0) return nullptr;
  Bitmap valid = Bitmap::validity_of(stored);
  for (size_t i = 0; i < patches.places.size(); ++i) {
    values.IsValid(patches.entries[i]) ? valid.set(patches.places[i]) : valid.clear(patches.places[i]);
  }
  return std::move(valid).into_buffer();
}

// The changed texts go behind those of the dictionary, so that the column stays dictionary-encoded.
Result<ArrayPtr> with_texts(const ArrayPtr& stored, const ArrayPtr& values, const Patches& patches) {
  const std::shared_ptr<arrow::ArrayData>& dictionary = stored->data()->dictionary;
  const ArrayPtr changed = TRY(take(values, patches.entries));
  RowKeys keys({arrow::utf8()}, KeyEquality::Comparison);
  const KeyBatch numbered = TRY(keys.insert({changed}));
  const ArrayPtr added = TRY(plain(TRY(take(changed, numbered.first_rows))));
  const ArrayPtr texts = TRY(concatenate(arrow::utf8(), {arrow::MakeArray(dictionary), added}));

  const std::span<const uint32_t> old = values_of<uint32_t>(*stored);
  Vector<uint32_t> codes(old.begin(), old.end());
  for (size_t i = 0; i < patches.places.size(); ++i) {
    const uint32_t number = numbered.numbers[i];
    codes[patches.places[i]] = number == kNoKey ? 0 : dictionary->length + number;  // none is that of a NULL
  }
  const auto patched = arrow::ArrayData::Make(
      stored->type(), stored->length(), {patched_validity(*stored, *values, patches), to_buffer(std::move(codes))});
  patched->dictionary = texts->data();
  return arrow::MakeArray(patched);
}

// How many changes, from the first on, two logs have in common. Two of one origin have all of the shorter; so mostly has
// one that was read again, since another process has replaced the delta store.
uint32_t count_shared(const RowBlock& one, const RowBlock& other) {
  const uint32_t fewer = std::min(one.rows(), other.rows());
  if (one.origin() == other.origin()) return fewer;
  const RowSpan rows = one.values<uint32_t>(kRowColumn), others = other.values<uint32_t>(kRowColumn);
  const ArrayPtr values = one.column(kValueColumn), other_values = other.column(kValueColumn);
  const auto bitwise = arrow::EqualOptions::Defaults().nans_equal(true).signed_zeros_equal(false);
  const bool are_same = values && other_values && std::ranges::equal(rows.first(fewer), others.first(fewer)) &&
                        values->RangeEquals(*other_values, 0, fewer, 0, bitwise);
  return are_same ? fewer : 0;
}

// Numbers are copied as they are stored, and the changes written over them in their order.
ArrayPtr overwritten(const ArrayPtr& stored, const arrow::Array& values, RowSpan log, uint32_t first) {
  const size_t width = stored->type()->byte_width(), rows = stored->length();
  const auto is_among_rows = [&](uint32_t row) { return row - first < rows; };
  const auto begin = std::ranges::find_if(log, is_among_rows);
  if (begin == log.end()) return stored;

  const auto bytes_of = [&](const arrow::Array& numbers) {
    return numbers.data()->buffers[1]->data() + numbers.offset() * width;
  };
  const uint8_t *const old = bytes_of(*stored), *const changed = bytes_of(values);
  Vector<uint8_t> cells(old, old + rows * width);
  std::optional<Bitmap> valid;
  if (stored->null_count() > 0 || values.null_count() > 0) valid = Bitmap::validity_of(*stored);
  for (size_t entry = begin - log.begin(); entry < log.size(); ++entry) {
    if (!is_among_rows(log[entry])) continue;
    const uint32_t place = log[entry] - first;
    std::memcpy(&cells[place * width], changed + entry * width, width);
    if (valid) values.IsValid(entry) ? valid->set(place) : valid->clear(place);
  }
  return arrow::MakeArray(arrow::ArrayData::Make(
      stored->type(), rows, {valid ? std::move(*valid).into_buffer() : nullptr, to_buffer(std::move(cells))}));
}

// Between a few changed cells the others are copied as they lie.
Result<ArrayPtr> spliced(const ArrayPtr& stored, const ArrayPtr& values, const Patches& patches) {
  arrow::ArrayVector pieces;
  int64_t next = 0;
  const auto copy_until = [&](int64_t place) {
    if (place > next) pieces.push_back(stored->Slice(next, place - next));
    next = place + 1;
  };
  for (size_t i = 0; i < patches.places.size(); ++i) {
    copy_until(patches.places[i]);
    pieces.push_back(values->Slice(patches.entries[i], 1));
  }
  copy_until(stored->length());
  return concatenate(values->type(), pieces);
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

Overlay Overlay::of(int column) const {
  Overlay one;
  if (const Log* log = find(column)) one.logs_.push_back(*log);
  return one;
}

uint32_t Overlay::longest_log() const {
  uint32_t longest = 0;
  for (const Log& log : logs_) longest = std::max(longest, log.entries.rows());
  return longest;
}

uint64_t Overlay::byte_size() const {
  uint64_t bytes = 0;
  for (const Log& log : logs_) bytes += log.entries.byte_size();
  return bytes;
}

Status Overlay::record(int column, RowSpan rows, const ArrayPtr& values) {
  const auto with_entries = [](const RowBlock& entries, RowSpan more, const ArrayPtr& cells) {
    const ArrayPtr columns[] = {make_array(arrow::uint32(), Selection(more.begin(), more.end())), cells};
    return entries.appended(columns, more.size());
  };

  const auto found = std::ranges::find(logs_, column, &Log::column);
  Log& log =
      found != logs_.end()
          ? *found
          : logs_.emplace_back(Log{column, static_cast<uint32_t>(rows.size()), {}, RowBlock::byte_size({&values, 1})});
  log.entries = TRY(with_entries(log.entries, rows, values));
  if (log.entries.rows() > 2 * log.tidy_length + kShortLog ||
      log.entries.byte_size() > 2 * log.tidy_bytes + kSmallLog) {
    const Cells present = TRY(cells(column));
    log.entries = TRY(with_entries({}, present.rows, present.values));
    log.tidy_length = log.entries.rows();
    log.tidy_bytes = log.entries.byte_size();
  }
  return {};
}

Result<ArrayPtr> Overlay::lay_over(int column, const ArrayPtr& stored, RowChoice rows) const {
  const Log* log = find(column);
  if (!log) return stored;
  if (is_valueless(*stored->type())) return stored;
  ArrayPtr values = log->entries.column(kValueColumn);
  if (!values) values = TRY(arrow::MakeArrayOfNull(logical_type(stored->type()), log->entries.rows()));
  const RowSpan changed = log->entries.values<uint32_t>(kRowColumn);
  if (rows.is_range()) {
    const uint32_t entry = entry_of_run(changed, rows.first(), rows.size());
    if (entry != kNoEntry) return values->Slice(entry, rows.size());
  }
  const bool are_numbers = arrow::is_primitive(stored->type_id()) && stored->type_id() != arrow::Type::BOOL;
  if (are_numbers && rows.is_range() && stored->type()->Equals(values->type())) {
    return overwritten(stored, *values, changed, rows.first());
  }
  const Patches patches = patches_among(changed, rows);
  if (patches.places.empty()) return stored;
  if (patches.places.size() == rows.size()) return take(values, patches.entries);
  const auto& dictionary = stored->data()->dictionary;
  if (dictionary && dictionary->length / kEntriesPerRow <= stored->length()) {
    return with_texts(stored, values, patches);
  }
  constexpr size_t kRowsPerSplice = 64;
  if (patches.places.size() <= rows.size() / kRowsPerSplice) return spliced(stored, values, patches);
  RawVector<uint32_t> sources(rows.size());
  std::iota(sources.begin(), sources.end(), 0);
  for (size_t i = 0; i < patches.places.size(); ++i) sources[patches.places[i]] = rows.size() + i;
  const ArrayPtr patched = TRY(take(values, patches.entries));
  return take(TRY(concatenate(values->type(), {stored, patched})), sources);
}

uint64_t Overlay::text_size(int column, uint32_t first, uint32_t count) const {
  const Log* log = find(column);
  const ArrayPtr values = log ? log->entries.column(kValueColumn) : nullptr;
  if (!values || !arrow::is_binary_like(values->type_id())) return 0;
  const RowSpan changed = log->entries.values<uint32_t>(kRowColumn);
  uint64_t size = 0;
  for (size_t entry = 0; entry < changed.size(); ++entry) {
    if (changed[entry] - first < count) size += static_cast<const arrow::BinaryArray&>(*values).value_length(entry);
  }
  return size;
}

std::optional<Cell> Overlay::cell(int column, uint32_t row) const {
  const Log* log = find(column);
  const uint32_t entry = log ? last_entry_of(row, log->entries.values<uint32_t>(kRowColumn)) : kNoEntry;
  return entry == kNoEntry ? std::nullopt : std::optional(log->entries.cell(kValueColumn, entry));
}

void Overlay::add_rows_changed_since(const Overlay& earlier, int column, Selection& rows) const {
  const Log *now = find(column), *before = earlier.find(column);
  const uint32_t shared = now && before ? count_shared(now->entries, before->entries) : 0;
  for (const Log* log : {now, before}) {
    if (!log) continue;
    const RowSpan changed = log->entries.values<uint32_t>(kRowColumn).subspan(shared);
    rows.insert(rows.end(), changed.begin(), changed.end());
  }
}

Result<ArrayPtr> Overlay::values_at(int column, const Selection& entries) const {
  const RowBlock& log = find(column)->entries;
  const ArrayPtr values = log.column(kValueColumn);
  if (!values) return std::make_shared<arrow::NullArray>(entries.size());
  return take(values, entries);
}

Result<Overlay::Cells> Overlay::changes_in(int column, uint32_t first, uint32_t count) const {
  const RowSpan rows = find(column)->entries.values<uint32_t>(kRowColumn);
  Cells changes;
  Selection entries;
  for (uint32_t entry = 0; entry < rows.size(); ++entry) {
    if (rows[entry] - first >= count) continue;
    changes.rows.push_back(rows[entry] - first);
    entries.push_back(entry);
  }
  changes.values = TRY(values_at(column, entries));
  return changes;
}

Result<std::optional<Overlay::Replacement>> Overlay::replacement(int column, uint32_t first, uint32_t count) const {
  const RowBlock& log = find(column)->entries;
  const RowSpan rows = log.values<uint32_t>(kRowColumn);
  const ArrayPtr values = log.column(kValueColumn);
  if (!values) return std::nullopt;
  const uint32_t entry = entry_of_run(rows, first, count);
  if (entry != kNoEntry) return Replacement{Bitmap(count, true), values->Slice(entry, count)};

  // With fewer changes, decoding the other rows one by one costs more than testing all that is stored.
  const uint32_t most = count - count / 4;
  uint32_t changes = 0;
  for (const uint32_t row : rows) changes += row - first < count;
  if (changes < most) return std::nullopt;
  Selection entries = last_entries(rows, first, count);
  Bitmap changed = Bitmap::from(count, [entries = entries.data()](size_t row) { return entries[row] != kNoEntry; });
  if (changed.count() < most) return std::nullopt;
  std::erase(entries, kNoEntry);
  const ArrayPtr present = TRY(take(values, entries));
  return Replacement{std::move(changed), present};
}

Result<Overlay::Cells> Overlay::cells(int column) const {
  const RowSpan rows = find(column)->entries.values<uint32_t>(kRowColumn);
  const Selection entries = present_entries(rows);
  Cells cells;
  for (const uint32_t entry : entries) cells.rows.push_back(rows[entry]);
  cells.values = TRY(values_at(column, entries));
  return cells;
}

Result<ArrayPtr> Overlay::present_values(int column) const {
  const RowSpan rows = find(column)->entries.values<uint32_t>(kRowColumn);
  Bitmap seen(size_t{1} + std::ranges::max(rows), false);
  Selection entries;
  for (uint32_t entry = rows.size(); entry-- > 0;) {
    if (seen[rows[entry]]) continue;
    seen.set(rows[entry]);
    entries.push_back(entry);
  }
  return values_at(column, entries);
}

}  // namespace corvane
