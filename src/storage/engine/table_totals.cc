#include "storage/engine/table_totals.h"

#include <cmath>
#include <map>

#include "base/parallel.h"
#include "data/bitmap.h"
#include "storage/final_stamp.h"
#include "storage/on_demand/format/stats_file.h"
#include "storage/on_demand/snapshot/file_state.h"
#include "storage/table/load_snapshot.h"

namespace corvane {
namespace {

// A smaller table is read in the time that it takes to write a file.
constexpr uint64_t kRowsWorthAFile = crossover(1 << 16);

// Of `segments` segments with `rows` rows, whose totals these are.
SoundSegments sound_segments(size_t segments, const ColumnTotals& totals, uint64_t rows) {
  const bool has_null = totals.count() != rows, has_nan = std::isnan(average_of(totals.floats).value_or(0));
  return {has_null ? 0 : segments, has_nan ? 0 : segments};
}

// The totals that the statistics file gives for all row groups of a table file.
struct StoredTotals {
  std::vector<std::weak_ptr<const RowGroup>> groups;
  uint64_t rows;
  TableTotals totals;

  bool know(int column) const { return column > 0 && std::cmp_less_equal(column, totals.size()) && totals[column - 1]; }

  SoundSegments sound_segments_of(const TableSnapshot& table, int column) const {
    size_t same = 0;
    while (same < std::min(groups.size(), table.segment_count()) && table.segment(same).group() &&
           table.segment(same).group() == groups[same].lock()) {
      ++same;
    }
    return sound_segments(same, *totals[column - 1], rows);
  }

  // Whether the table begins with these row groups, and no row in them was deleted or got another value in `column`,
  // which may have been added since. A sum of floats was rounded for the file, so nothing can be added to it.
  bool hold_for(const TableSnapshot& table, int column) const {
    if (!know(column)) return false;
    if (table.segment_count() < groups.size()) return false;
    if (totals[column - 1]->floats.count > 0 && table.segment_count() > groups.size()) return false;
    for (size_t i = 0; i < groups.size(); ++i) {
      const Segment& segment = table.segment(i);
      if (!segment.group() || segment.group() != groups[i].lock()) return false;
      if (segment.deleted_rows() > 0 || segment.has_changes(column)) return false;
    }
    return true;
  }
};

// The totals of row groups, for as long as these exist. Safe for many threads.
class KnownTotals {
 public:
  using TotalsPtr = std::shared_ptr<const ColumnTotals>;

  // Null unless they are known with the very deletions and changed cells that the segment has.
  TotalsPtr find(const Segment& segment, int column) {
    const std::lock_guard lock(mutex_);
    const auto found = entries_.find({segment.group().get(), column});
    if (found == entries_.end()) return nullptr;
    const Entry& entry = found->second;
    if (entry.group.expired() || entry.deleted != segment.deleted()) return nullptr;
    Selection changed;
    segment.overlay().add_rows_changed_since(entry.changes, column, changed);
    return changed.empty() ? entry.totals : nullptr;
  }

  // Rows outside row groups are read each time: they are few, and soon folded in. So are row groups with many changes,
  // whose memory would be kept with the totals.
  void keep(const Segment& segment, int column, TotalsPtr totals) {
    constexpr uint32_t kFewChanges = crossover(1 << 14);
    if (!segment.group() || segment.overlay().longest_log() > kFewChanges) return;
    const std::lock_guard lock(mutex_);
    if (entries_.size() >= 2 * size_when_tidied_ + 64) {
      std::erase_if(entries_, [](const auto& entry) { return entry.second.group.expired(); });
      size_when_tidied_ = entries_.size();
    }
    entries_[{segment.group().get(), column}] = {segment.group(), segment.deleted(), segment.overlay().of(column),
                                                 std::move(totals)};
  }

  std::shared_ptr<const StoredTotals> stored() {
    const std::lock_guard lock(mutex_);
    return stored_;
  }

  void keep_stored(std::shared_ptr<const StoredTotals> stored) {
    const std::lock_guard lock(mutex_);
    stored_ = std::move(stored);
  }

 private:
  struct Entry {
    std::weak_ptr<const RowGroup> group;
    DeletionBitsPtr deleted;
    Overlay changes;
    TotalsPtr totals;
  };

  ForkSafeMutex mutex_;
  std::map<std::pair<const RowGroup*, int>, Entry> entries_;
  size_t size_when_tidied_ = 0;
  std::shared_ptr<const StoredTotals> stored_;
};

using TotalsPtr = KnownTotals::TotalsPtr;

Result<TotalsPtr> read_segment(const TableSnapshot& table, size_t index, int column) {
  const Segment& segment = table.segment(index);
  const auto totals = std::make_shared<ColumnTotals>();
  for (uint32_t first = 0; first < segment.rows(); first += kBatchRows) {
    const uint32_t count = std::min<uint32_t>(kBatchRows, segment.rows() - first);
    ArrayPtr values = TRY(table.column(index, column, {first, count}));
    if (segment.deletion_bits()) {
      Bitmap live = Bitmap::copy_of(segment.deletion_bits(), first, count);
      live.invert();
      if (const Selection rows = live.rows(); rows.size() < count) values = TRY(take(values, rows));
    }
    totals->add(*values);
  }
  return totals;
}

// Whether the table file says all: nothing is deleted, changed or outside row groups.
bool is_pure(const TableSnapshot& table) {
  return table.has_file() && !table.has_delta_changes() && table.row_count() == table.stored_rows() &&
         table.stored_rows() == table.files().base->stored_rows;
}

// Nothing unless the file belongs to this very snapshot. The table is looked at last, so that a file that was written
// for a later state of it is noticed.
Result<std::optional<TableTotals>> load_statistics(const TableSnapshot& table) {
  const std::optional<File> file = TRY(File::open_if_present(table.files().paths->statistics, OpenMode::Read));
  if (!file) return std::nullopt;
  const int64_t modified = TRY(file->stamp()).modified_ns;
  const BufferPtr bytes = TRY(file->read_from(0));
  const File& table_file = table.files().base->seen.held->file();
  if (TRY(table_file.stamp()).modified_ns != modified || !TRY(table_file_unchanged(table, modified))) {
    return std::nullopt;
  }
  return decode_statistics(*table.schema(), bytes->span_as<uint8_t>());
}

// A failure only means that the next process reads the rows again.
Status leave_statistics(const TablePtr& table, const SnapshotPtr& snapshot, std::span<const int> columns,
                        const std::vector<ColumnTotals>& totals) {
  std::optional<WriteScope> scope = TRY(WriteScope::try_begin(table, DurabilityLevel::Fast));
  if (!scope || scope->snapshot() != snapshot) return {};
  const File& file = snapshot->files().base->seen.held->file();
  // A change within the same tick of the clock would leave the same modification time.
  if (!is_stamp_final(TRY(file.stamp()), std::chrono::system_clock::now())) return {};
  TableTotals all = TRY(load_statistics(*snapshot)).value_or(TableTotals(snapshot->schema()->columns.size()));
  for (size_t i = 0; i < columns.size(); ++i) {
    if (columns[i] > 0) all[columns[i] - 1] = totals[i];
  }
  // Else the next writer would not know that it has a file to remove.
  scope->announce_change();
  scope->note_statistics(true);
  return write_statistics_file(snapshot->files().paths->statistics, *snapshot->schema(), all, file);
}

// What the total of a column is made of.
struct Part {
  size_t place;      // of the column among those asked for
  size_t segment;    // the first of those that it covers
  TotalsPtr totals;  // null until the segment has been read
};

std::vector<Part> find_parts(const TableSnapshot& table, std::span<const int> columns, KnownTotals& known) {
  const std::shared_ptr<const StoredTotals> stored = known.stored();
  std::vector<Part> parts;
  for (size_t place = 0; place < columns.size(); ++place) {
    const int column = columns[place];
    size_t segment = 0;
    if (stored && stored->hold_for(table, column)) {
      parts.push_back({place, 0, TotalsPtr(stored, &*stored->totals[column - 1])});
      segment = stored->groups.size();
    }
    for (; segment < table.segment_count(); ++segment) {
      parts.push_back({place, segment, known.find(table.segment(segment), column)});
    }
  }
  return parts;
}

bool is_missing(const Part& part) { return !part.totals; }

// Says whether there are any.
bool load_stored(const TableSnapshot& table, KnownTotals& known) {
  std::optional<TableTotals> totals = load_statistics(table).value_or(std::nullopt);
  if (!totals) return false;
  const auto stored = std::make_shared<StoredTotals>();
  for (size_t i = 0; i < table.segment_count(); ++i) stored->groups.push_back(table.segment(i).group());
  stored->rows = table.row_count();
  stored->totals = std::move(*totals);
  known.keep_stored(stored);
  return true;
}

}  // namespace

Result<std::vector<ColumnTotals>> read_totals(const TablePtr& table, const SnapshotPtr& snapshot,
                                              std::span<const int> columns, FunctionRef<Status()> check_cancelled) {
  const std::shared_ptr<KnownTotals> known = table->slot<KnownTotals>();
  std::vector<Part> parts = find_parts(*snapshot, columns, *known);
  const bool may_be_stored = std::ranges::any_of(parts, is_missing) && is_pure(*snapshot);
  if (may_be_stored && load_stored(*snapshot, *known)) parts = find_parts(*snapshot, columns, *known);

  std::vector<Part*> missing;
  uint64_t missing_rows = 0;
  for (Part& part : parts) {
    if (!is_missing(part)) continue;
    missing.push_back(&part);
    missing_rows += snapshot->segment(part.segment).rows();
  }
  // To wake other threads for a few new rows takes longer than to read them.
  const size_t parts_per_task = missing_rows < kBatchRows ? missing.size() + 1 : 1;
  TRY(parallel_ranges(missing.size(), parts_per_task, [&](size_t begin, size_t end) -> Status {
    for (Part* const part : std::span(missing).subspan(begin, end - begin)) {
      TRY(check_cancelled());
      const Segment& segment = snapshot->segment(part->segment);
      const int column = columns[part->place];
      part->totals = TRY(read_segment(*snapshot, part->segment, column));
      known->keep(segment, column, part->totals);
    }
    return {};
  }));
  std::vector<ColumnTotals> totals(columns.size());
  for (const Part& part : parts) totals[part.place].merge(*part.totals);
  if (!missing.empty() && snapshot->row_count() >= kRowsWorthAFile && is_pure(*snapshot)) {
    (void)leave_statistics(table, snapshot, columns, totals);
  }
  return totals;
}

Result<SoundSegments> find_sound_segments(const TablePtr& table, const SnapshotPtr& snapshot, int column,
                                          FunctionRef<Status()> check_cancelled) {
  const std::shared_ptr<KnownTotals> known = table->slot<KnownTotals>();
  std::shared_ptr<const StoredTotals> stored = known->stored();
  if (!stored || stored->groups.empty() || stored->groups[0].expired()) {
    if (!is_pure(*snapshot)) return SoundSegments();
    stored = load_stored(*snapshot, *known) ? known->stored() : nullptr;
  }
  if (stored && stored->know(column)) return stored->sound_segments_of(*snapshot, column);
  const bool is_float = snapshot->arrow_schema()->field(column)->type()->id() == arrow::Type::DOUBLE;
  if (!is_float || !is_pure(*snapshot) || snapshot->row_count() < kRowsWorthAFile) return SoundSegments();
  const std::vector<ColumnTotals> totals = TRY(read_totals(table, snapshot, {&column, 1}, check_cancelled));
  return sound_segments(snapshot->segment_count(), totals[0], snapshot->row_count());
}

}  // namespace corvane
