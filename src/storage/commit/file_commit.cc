#include "storage/commit/file_commit.h"

#include <sys/vfs.h>

#include "base/caught.h"
#include "base/open_directory.h"
#include "storage/commit/apply_changes.h"
#include "storage/delta/delta_store.h"
#include "storage/on_demand/format/side_file.h"
#include "storage/table/life_file.h"
#include "storage/table/load_snapshot.h"
#include "storage/table/table_backend.h"

namespace corvane {
namespace {

using Source = Segment::Source;
using enum DurabilityLevel;

constexpr uint64_t kLongestSideFile = crossover(10 << 20);
// In memory a NULL takes room, and in the side file none.
constexpr uint64_t kMostSideMemory = 64 << 20;
// The syncs and removals of a fold, or of a footer with new deletion bits, take as long as writing this much.
constexpr uint64_t kCostOfFolding = 4 << 20;
constexpr uint64_t kCostOfMarking = 3 << 20;
// And replacing a small store, this much.
constexpr uint64_t kCostOfReplacing = 256 << 10;
// So many bytes of changed cells may go behind the end of any store; more of them only if it is larger.
constexpr uint64_t kSmallAppend = crossover(1 << 20);
// Less than this is not worth a rewrite, however small the file.
constexpr uint64_t kFewBytes = crossover(64 << 10);
// Row groups are merged when so many of one size are there. A row that came alone is then written again once for each
// power of this in the size of the last group that it comes to.
constexpr size_t kGroupsWorthMerging = 8;
constexpr uint64_t kSmallestGroup = kFewBytes / kGroupsWorthMerging;  // smaller ones count as much

size_t row_group_count(const TableSnapshot& table) { return table.files().base->footer.row_groups.size(); }

// From which segment on all is written anew with the rows outside row groups.
size_t start_of_tail(const TableSnapshot& table, uint32_t rows_per_group) {
  const auto size_of = [](uint64_t bytes) { return std::max(bytes, kSmallestGroup); };
  size_t start = row_group_count(table);
  uint64_t rows = table.rows_outside_row_groups(), bytes = size_of(table.bytes_outside_row_groups()), largest = bytes;
  for (size_t index = rows > 0 ? start : 0; index > 0; --index) {
    const Segment& before = table.segment(index - 1);
    rows += before.live_rows();
    bytes += size_of(before.byte_size());
    largest = std::max(largest, size_of(before.byte_size()));
    if (rows > rows_per_group || bytes > kMostGroupBytes) break;
    if (bytes >= kGroupsWorthMerging * largest) start = index - 1;
  }
  return start;
}

// How text is coded is fixed for a whole file, and should be chosen on the bulk of its rows.
bool is_mostly_new(const TableSnapshot& state) {
  return state.rows_outside_row_groups() > state.files().base->stored_rows;
}

bool is_mostly_waste(const TableSnapshot& table) {
  const BaseFile& base = *table.files().base;
  const uint64_t used = base.row_group_bytes, written = base.header.footer_offset - kFileHeaderSize;
  return (written > 2 * used + kFewBytes) || (table.stored_rows() > 2 * table.row_count() && used > kFewBytes);
}

// Where there is no room for what maintenance writes, every write would fill the disk in vain.
bool has_room(const TableSnapshot& table, uint64_t bytes) {
  struct statfs system;
  const int descriptor = table.files().base->seen.held->file().descriptor();
  if (fstatfs(descriptor, &system) != 0 || system.f_blocks == 0) return true;  // one in memory may have no limit
  return uint64_t(system.f_bavail) * system.f_bsize > bytes;
}

uint64_t bytes_from(const TableSnapshot& table, size_t start) {
  uint64_t bytes = table.bytes_outside_row_groups();
  for (; start < row_group_count(table); ++start) bytes += table.segment(start).byte_size();
  return bytes;
}

enum class Maintenance : uint8_t { None, Compaction, Fold, FoldOfRows, Marks, Counts };

// What waiting may cost more than. Asked after every write, so it reads no file.
Maintenance due_maintenance(const TableSnapshot& table, DurabilityLevel durability) {
  if (!table.has_file() || table.buffered_rows() > 0) return Maintenance::None;
  const auto& [side, store] = std::tie(table.files().side, table.files().store);
  if (is_mostly_waste(table) && has_room(table, bytes_from(table, 0))) return Maintenance::Compaction;
  if (store.seen.size > kLongestDeltaStore || store.cost > std::max(store.cost_of_fold, kCostOfFolding)) {
    return Maintenance::Fold;
  }
  if (side.end > kLongestSideFile || (side.seen && table.bytes_outside_row_groups() > kMostSideMemory)) {
    const size_t tail = start_of_tail(table, FileWriter::rows_per_group(table.files().base->header));
    if (has_room(table, bytes_from(table, tail))) return Maintenance::FoldOfRows;
  }
  const bool wants_marks = store.cost_of_deletions > (durability == Fast ? kCostOfMarking : 0);
  if (wants_marks || (durability != Fast && table.files().counts_behind)) return Maintenance::Marks;
  return table.files().found_counts_behind ? Maintenance::Counts : Maintenance::None;
}

Sync sync_for_store(DurabilityLevel durability) {
  return durability == Max ? Sync::All : durability == Safe ? Sync::Content : Sync::None;
}

// Whether the deletions of `state` in a row group can be bits of it. Bits of a row group that has some already count at
// once, one after the other. So they may be set only for deletions that `stored`, what the files say, has in the store.
Result<bool> can_mark(const TableSnapshot& stored, const TableSnapshot& state, size_t index) {
  const Segment& segment = state.segment(index);
  const bool are_saved = segment.deleted_rows() == stored.segment(index).deleted_rows();
  if (segment.unmarked_rows() == 0 || (segment.marked() && !are_saved)) return false;
  return TRY(segment.group()->view())->deletion_bits_offset().has_value();
}

Result<bool> needs_writing_anew(const TableSnapshot& stored, const TableSnapshot& state, size_t index) {
  const Segment& segment = state.segment(index);
  if (segment.live_rows() == 0) return false;
  return !segment.overlay().empty() || (segment.unmarked_rows() > 0 && !TRY(can_mark(stored, state, index)));
}

Result<uint64_t> bytes_to_write_anew(const TableSnapshot& stored, const TableSnapshot& state) {
  uint64_t bytes = 0;
  for (size_t index = 0; index < row_group_count(state); ++index) {
    if (TRY(needs_writing_anew(stored, state, index))) bytes += plan_as_it_is(state, index).bytes;
  }
  return bytes;
}

Result<bool> has_deletions_to_mark(const TableSnapshot& table) {
  for (size_t index = 0; table.files().store.seen && index < row_group_count(table); ++index) {
    if (TRY(can_mark(table, table, index))) return true;
  }
  return false;
}

// The bitmap is written whole, so that a bit left by a killed process does not come to count. Where the bits count
// already, those are kept.
Status write_marks(const File& table, const Segment& segment) {
  const RowGroupViewPtr view = TRY(segment.group()->view());
  const Bytes stored = view->deletion_bits();
  std::vector<uint8_t> bits(segment.deletion_bits(), segment.deletion_bits() + stored.size());
  if (segment.marked()) std::ranges::transform(bits, stored, bits.begin(), std::bit_or());
  return table.write_at(*view->deletion_bits_offset(), bits);
}

// A power cut may leave any pages of what isn't synced, and a record has no checksum. So one that spans several pages
// begins, before the rest can be there, with more rows than a file holds, which a single byte takes back at the end.
Status write_synced_records(const File& side, uint64_t place, ByteWriter& records) {
  constexpr uint64_t kHighByte = 3;  // of the number of rows, which is small
  const auto write = [&](uint64_t from, Bytes bytes) -> Status {
    TRY(side.write_at(place + from, bytes));
    return side.sync();
  };
  if (is_on_one_page(place, records.size())) return write(0, records.view());
  records.patch<uint8_t>(kHighByte, UINT8_MAX);
  TRY(write(0, records.view().first(sizeof(uint64_t))));
  TRY(write(sizeof(uint64_t), records.view().subspan(sizeof(uint64_t))));
  return write(kHighByte, std::array<uint8_t, 1>{0});
}

// The companion of the side file only tells damage from a record that isn't whole, so no failure counts. Without a record
// it is empty.
void note_last_id(const FilePaths& paths, HeldFilePtr& meta, std::optional<RowId> last_id) {
  (void)caught([&]() -> Status {
    if (!meta) meta = TRY(HeldFile::create(paths.side_meta, paths.table));
    if (!last_id) return meta->file().resize(0);
    return meta->file().write_at(0, std::bit_cast<std::array<uint8_t, sizeof(RowId)>>(*last_id));
  });
}

}  // namespace

bool has_changes_beside_file(const TableSnapshot& table) { return table.files().side.seen || table.files().store.seen; }

std::vector<RowGroupEntry> present_entries(const TableSnapshot& table) {
  std::vector<RowGroupEntry> entries = table.files().base->footer.row_groups;
  for (size_t index = 0; index < entries.size(); ++index) {
    entries[index].deleted = table.segment(index).deleted_rows() - table.segment(index).unmarked_rows();
  }
  return entries;
}

FileHeader header_for_new_file(const TableSnapshot& state) {
  FileHeader header = state.files().base->header;
  if (!is_mostly_new(state)) return header;
  const uint64_t rows = state.rows_outside_row_groups();
  const uint64_t width = rows == 0 ? 0 : state.bytes_outside_row_groups() / rows - sizeof(RowId);
  header.rows_per_row_group = state.row_count() < 65'536 ? 65'536
                              : width < 20               ? 131'072
                              : width <= 100             ? 65'536
                                                         : 32'768;
  header.rows_per_row_group = FileWriter::rows_per_group(header);
  return header;
}

Result<uint64_t> cost_of_fold(const TableSnapshot& stored, const TableSnapshot& state) {
  return kCostOfFolding + TRY(bytes_to_write_anew(stored, state)) + state.bytes_outside_row_groups();
}

bool needs_maintenance(const TableSnapshot& table, DurabilityLevel durability) {
  return due_maintenance(table, durability) != Maintenance::None;
}

FileCommit::FileCommit(WriteScope& scope)
    : scope_(scope),
      durability_(scope.durability()),
      table_(scope.snapshot()),
      start_(scope.snapshot()),
      began_hidden_(scope.has_hidden_files()) {}

Status FileCommit::run(WriteScope& scope, FunctionRef<Status(FileCommit&)> write) {
  TRY(scope.announce_change());
  FileCommit commit(scope);
  Status outcome = caught([&] { return commit.prepare(); });
  if (commit.table_) commit.start_ = *commit.table_;
  if (outcome) outcome = caught([&] { return write(commit); });
  if (outcome && commit.table_) {
    scope.publish(*commit.table_);
    return {};
  }
  if (!outcome) scope.note_failed_write();
  // Some steps may have been made, so the files are asked, as if another process had made them.
  commit.table_ = scope.snapshot();
  if (commit.reread()) {
    if (*commit.table_ != scope.snapshot()) scope.publish(*commit.table_);
    if (!outcome && commit.shows_part_of_write(**commit.table_)) scope.note_partial_write();
  } else {
    scope.drop_view();
    if (!outcome) scope.note_partial_write();
  }
  return outcome;
}

bool FileCommit::shows_part_of_write(const TableSnapshot& present) const {
  if (!start_->has_file()) return present.stored_rows() > 0;
  const TableFiles &before = start_->files(), &now = present.files();
  return before.base->seen.held != now.base->seen.held || before.base->header_bytes != now.base->header_bytes ||
         before.side.end != now.side.end || before.store.seen.held != now.store.seen.held ||
         before.store.records != now.store.records;
}

Status FileCommit::prepare() {
  if (scope_.snapshot()->buffered_rows() > 0) TRY(scope_.admit_buffered_rows());
  if (scope_.has_dropped_view()) TRY(reread());
  if (SnapshotPtr table = TRY(table_); !table->has_file()) {
    TRY(create_table_file(table->path(), *table->schema(), durability_));
    TRY(reread());
  }
  TRY(remove_statistics());
  if (SnapshotPtr table = TRY(table_); durability_ == Max && !table->files().names_synced) {
    TRY(sync_table(*table));  // what this write builds on may have been stored at `fast`
    TableFiles synced = table->files();
    synced.names_synced = true;
    advance(SnapshotBuilder(*table), std::move(synced));
  }
  if (TRY(table_)->files().side.has_folded_rows) TRY(fold_first());
  if (TRY(table_)->buffered_rows() > 0) TRY(save_buffered_rows());
  show_files();
  return remove_statistics();  // saving may have been a rewrite
}

void FileCommit::show_files() const {
  if (!began_hidden_ && scope_.has_hidden_files()) scope_.unhide_files();
}

Status FileCommit::remove_statistics() {
  if (scope_.may_have_statistics()) TRY(remove_file(TRY(table_)->files().paths->statistics));
  scope_.note_statistics(false);
  return {};
}

Status FileCommit::save_buffered_rows() {
  const SnapshotPtr table = TRY(table_);
  size_t first = table->segment_count();
  while (first > 0 && table->segment(first - 1).source() == Source::Memory) --first;
  if (first > 0 && first + 1 == table->segment_count()) {
    const GroupRows rows = TRY(read_planned(*table, plan_as_it_is(*table, first), {}));
    if (fits_side_file(*table->schema(), rows.batches, table->files().side.end)) {
      return append_to_side_file(*rows.batches[0], rows.ids);
    }
  }
  return fold_new_rows();
}

void FileCommit::advance(SnapshotBuilder next, TableFiles files) {
  table_ = caught([&]() -> Result<SnapshotPtr> {
    next.set_files(std::move(files));
    return next.finish();
  });
}

void FileCommit::follow(const HeldFilePtr& placed) {
  table_ = caught([&]() -> Result<SnapshotPtr> {
    const SnapshotPtr& known = table_ ? *table_ : scope_.snapshot();
    const ReadHints hints{.placed = placed, .life = scope_.life()};
    return *TRY(read_table(known->path(), known, Writers::LockedOut, hints));
  });
}

Status FileCommit::reread() {
  follow();
  TRY(table_);
  return {};
}

Status FileCommit::append_to_side_file(const arrow::RecordBatch& rows, RowGroupIds ids) {
  const SnapshotPtr table = TRY(table_);
  SideRecords records = TRY(to_side_records(*table->schema(), rows, ids));
  SnapshotBuilder next(*table);
  next.remove_segments(Source::Memory);
  TRY(next.append_rows(rows.columns(), rows.num_rows(), ids, Source::SideFile));

  TableFiles after = table->files();
  SideFileState& side = after.side;
  if (!side.seen) {
    side.seen.held = TRY(HeldFile::create(after.paths->side, after.paths->table));
    if (durability_ == Max) TRY(sync_directory(after.paths->directory));
    after.names_synced &= durability_ == Max;
  }
  const File& file = *TRY(side.seen.held->writable());
  // Without the sync, a power cut could leave the next record and behind it some of what was cut off.
  const auto cut_torn_end = [&]() -> Status {
    TRY(file.resize(side.end));
    return durability_ == Max ? file.sync() : Status();
  };
  if (side.seen.size > side.end) TRY(cut_torn_end());  // rows behind a torn record would be lost to all
  scope_.hide_files();
  const Status written = durability_ == Max ? write_synced_records(file, side.end, records.bytes)
                                            : file.write_at(side.end, records.bytes.view());
  if (!written) {
    (void)cut_torn_end();
    return written;
  }
  side.last_record = side.end + records.last;
  side.last_record_id = records.first_id;
  side.seen.size = side.end += records.bytes.size();
  if (durability_ != Max) unsynced_rows_ = side.seen.held;

  note_last_id(*after.paths, side.meta, records.last_id);
  advance(std::move(next), std::move(after));
  return {};
}

Status FileCommit::delete_one(RowId id) {
  if (TRY(delete_by_bit(id)) || TRY(leave_out_of_side_file(id))) return {};
  SnapshotBuilder next(*TRY(table_));
  TRY(next.apply_to_stored_rows({.deleted = {id}}));
  TRY(save_store(std::move(next)));

  // Folding and marking would have spared this write its new store. They spare no other write that replaces the store,
  // so there only the bytes count towards them.
  if (!table_) return {};
  TableFiles after = (*table_)->files();
  after.store.cost += kCostOfReplacing;
  after.store.cost_of_deletions += kCostOfReplacing;
  advance(SnapshotBuilder(**table_), std::move(after));
  return {};
}

// False where one bit is not enough: the row lies in no row group whose bits count and can be set.
Result<bool> FileCommit::delete_by_bit(RowId id) {
  const SnapshotPtr table = TRY(table_);
  const std::optional<RowPosition> position = TRY(table->locate(id));
  if (!position || !table->segment(position->segment).marked()) return false;
  Segment segment = table->segment(position->segment);
  const RowGroupViewPtr view = TRY(segment.group()->view());
  if (!view->deletion_bits_offset()) return false;

  const File& file = *TRY(table->files().base->seen.held->writable());
  const uint64_t offset = *view->deletion_bits_offset() + position->row / 8;
  const uint8_t before = view->deletion_bits()[position->row / 8], with_bit = before | 1 << position->row % 8;
  segment.mark(position->row);
  SnapshotBuilder next(*table);
  next.set_segment(position->segment, std::move(segment));
  if (!table->files().counts_behind) {
    TableFiles after = table->files();
    after.counts_behind = true;
    next.set_files(std::move(after));
  }
  scope_.hide_files();
  TRY(file.write_at(offset, {&with_bit, 1}));
  if (const Status synced = durability_ == Fast ? Status() : file.sync(); !synced) {
    (void)file.write_at(offset, {&before, 1});
    return Failure(synced.error());
  }
  table_ = next.finish();
  return true;
}

// False unless the row is alone in its record of a small side file, which brings no columns of its own. So rows that come
// and go, as in a queue, leave nothing behind that would have to be folded.
Result<bool> FileCommit::leave_out_of_side_file(RowId id) {
  constexpr uint64_t kMostBytes = 16 << 10;  // side file and store are read again
  const SnapshotPtr table = TRY(table_);
  const auto& [paths, side, store] = std::tie(*table->files().paths, table->files().side, table->files().store);
  const std::optional<RowPosition> position = TRY(table->locate(id));
  const bool has_own_columns = table->schema()->columns.size() > table->files().base->footer.schema->columns.size();
  if (!position || table->segment(position->segment).source() != Source::SideFile || has_own_columns ||
      std::max(side.end, store.seen.size) > kMostBytes) {
    return false;
  }
  const BufferPtr content = TRY(side.seen.held->file().read_from(0));
  const std::optional<SideRecords> others = records_without(content->span_as<uint8_t>(), id);
  if (!others) return false;

  AtomicFile file = TRY(AtomicFile::create(paths.side, paths.table));
  TRY(file.file().write_at(0, others->bytes.view()));
  TRY(scope_.keep_row_ids());
  // First the companion: were it to name a row that is gone, values of a torn record could be taken for that row's.
  HeldFilePtr meta = side.meta;
  note_last_id(paths, meta, others->bytes.size() > 0 ? std::optional(others->last_id) : std::nullopt);
  scope_.hide_files();
  TRY(file.replace_target(sync_for_store(durability_)));
  follow();
  return true;
}

// What this write builds on may have been stored at `fast`.
Status FileCommit::sync_side_file(const TableFiles& files) const {
  return durability_ == Max && files.side.seen ? files.side.seen.held->file().sync() : Status();
}

Result<DeltaStoreChange> FileCommit::draft_store(const TableSnapshot& next, const RowChanges& changes) {
  const SnapshotPtr table = TRY(table_);
  const DeltaStore& store = table->files().store;
  TRY(sync_side_file(table->files()));
  has_draft_ = true;
  const uint64_t bytes = delta_store_bytes(*next.schema(), changes);
  if (changes.deleted.empty() && store.ends_cleanly() && bytes < std::max(kSmallAppend, store.seen.size)) {
    return DeltaStoreChange::append(store, *table->schema(), changes.changed, durability_ == Max);
  }
  return DeltaStoreChange::replace(store, table->files().paths->store, next, sync_for_store(durability_));
}

Status FileCommit::show_store(SnapshotBuilder next, DeltaStoreChange draft) {
  const SnapshotPtr table = TRY(table_);
  TableFiles after = table->files();
  // A rename reaches the disk within seconds, and rows that nobody syncs after half a minute. Those that it hides may
  // live on in these alone.
  if (unsynced_rows_ && draft.replaces_file()) TRY(std::exchange(unsynced_rows_, nullptr)->file().sync());
  scope_.hide_files();
  after.store = TRY(draft.show());
  has_draft_ = false;
  // Marking the deletions would spare this write their ids alone.
  if (next.table().row_count() < table->row_count()) after.store.cost_of_deletions += after.store.count_offset;
  after.names_synced &= durability_ == Max;
  advance(std::move(next), std::move(after));
  return {};
}

Status FileCommit::save_store(SnapshotBuilder next, std::span<const RowId> hidden) {
  const SnapshotPtr table = TRY(table_);
  const TableFiles& files = table->files();
  TRY(sync_side_file(files));
  DeltaStoreChange draft = TRY(
      DeltaStoreChange::replace(files.store, files.paths->store, next.table(), sync_for_store(durability_), hidden));
  return show_store(std::move(next), std::move(draft));
}

Status FileCommit::write_behind(const TableSnapshot& state, Extent extent) {
  const SnapshotPtr table = TRY(table_);
  const TableFiles& files = table->files();
  FileWriter file = TRY(FileWriter::behind(files, state.schema()));
  // The store holds a coded vector without its dimension, which only the row groups tell. So while it stays and has
  // cells, none of these may go, even if all its rows are deleted.
  const bool keeps_groups = extent != Extent::Everything && (has_draft_ || files.store.count > 0) &&
                            std::ranges::any_of(state.schema()->columns, is_vector, &SchemaColumn::type);
  const size_t tail = extent == Extent::Deletions || keeps_groups ? row_group_count(state)
                                                                  : start_of_tail(state, file.rows_per_group());

  // Row groups that are written anew keep their places in the directory, so each run of them is written at its turn.
  std::vector<PlannedGroup> run;
  std::vector<size_t> to_mark;
  bool drops_rows = extent != Extent::Deletions && state.row_count() < state.stored_rows();
  for (size_t index = 0; index < tail; ++index) {
    const Segment& segment = state.segment(index);
    if (segment.live_rows() == 0 && !keeps_groups) {
      drops_rows = true;
      continue;
    }
    if (extent == Extent::Everything && TRY(needs_writing_anew(*table, state, index))) {
      run.push_back(plan_as_it_is(state, index));
      continue;
    }
    TRY(file.write_groups(state, std::exchange(run, {})));
    const bool marks = TRY(can_mark(*table, state, index));
    if (marks) to_mark.push_back(index);
    RowGroupEntry& entry = file.entries().emplace_back(files.base->footer.row_groups[index]);
    entry.deleted = segment.deleted_rows() - (marks ? 0 : segment.unmarked_rows());
  }
  if (extent != Extent::Deletions) {
    for (PlannedGroup& group : TRY(plan_row_groups(state, tail, file.rows_per_group())))
      run.push_back(std::move(group));
  }
  TRY(file.write_groups(state, run));
  TRY(file.write_footer(extent == Extent::Deletions ? Trailers::One : Trailers::Two));
  const HeldFilePtr& held = files.base->seen.held;
  for (const size_t index : to_mark) TRY(write_marks(*TRY(held->writable()), state.segment(index)));
  if (drops_rows) TRY(scope_.keep_row_ids());
  TRY(file.switch_header(durability_ != Fast, [&] { scope_.hide_files(); }));
  if (durability_ == Fast) unsynced_rows_ = held;

  if (extent != Extent::Deletions) removal_ = remove_folded_files(files, extent == Extent::Everything);
  follow();
  if (table_) scope_.note_move(state, *table_);
  if (extent != Extent::Deletions || !table_ || !(*table_)->files().store.seen) return {};
  return save_store(SnapshotBuilder(**table_));
}

// What they held may have been flushed long ago, so at every durability its new place is synced first.
Status FileCommit::remove_folded_files(const TableFiles& files, bool store_too) {
  const FilePaths& paths = *files.paths;
  store_too = store_too && files.store.seen;
  if (!files.side.seen && !store_too) return {};
  if (durability_ == Fast) {
    const bool was_replaced = !TRY(files.base->seen.is_at(paths.table));
    TRY(was_replaced ? sync_directory(paths.directory) : files.base->seen.held->file().sync());
  }
  if (files.side.seen) {
    (void)remove_file(paths.side_meta);  // first, as it must name no row that is gone
    // Snapshots still hold the file, and a full disk may need its room for the next step.
    (void)caught([&]() -> Status { return TRY(files.side.seen.held->writable())->resize(0); });
    TRY(remove_file(paths.side));
    // Without the store, its deleted rows would come back.
    if (store_too) TRY(sync_directory(paths.directory));
  }
  if (store_too) TRY(remove_file(paths.store));
  return durability_ == Fast ? settle_removals(paths.directory) : sync_directory(paths.directory);
}

Status FileCommit::rewrite(const TableSnapshot& state, FileHeader header, FileSchemaPtr schema,
                           const ColumnPlan& columns) {
  const SnapshotPtr table = TRY(table_);  // `state` may be that
  FileWriter file = TRY(FileWriter::anew(state.path(), header, std::move(schema)));
  TRY(file.write_groups(state, TRY(plan_row_groups(state, 0, file.rows_per_group())), columns));
  TRY(finish(file));
  if (table_ && !columns) scope_.note_move(state, *table_);
  return {};
}

Status FileCommit::finish(FileWriter& file) {
  const SnapshotPtr table = TRY(table_);
  const TableFiles& files = table->files();
  TRY(file.write_footer(file.is_anew() ? Trailers::One : Trailers::Two));
  const auto hide = [&] { scope_.hide_files(); };
  if (!file.is_anew()) {
    // Files that name the table's columns may be replaced next, and that reaches the disk sooner than a header.
    TRY(file.switch_header(true, hide));
    follow();
    return {};
  }

  const bool replaces_rows = files.base->stored_rows > 0 || files.side.seen;
  if (replaces_rows) TRY(scope_.keep_row_ids());
  const HeldFilePtr placed = TRY(file.replace(durability_ != Fast ? Sync::All
                                              : replaces_rows     ? Sync::Content
                                                                  : Sync::None,
                                              hide));
  removal_ = remove_folded_files(files, true);
  scope_.note_statistics(true);
  (void)file.write_statistics(files.paths->statistics, placed->file());
  follow(placed);
  return {};
}

Status FileCommit::write_in_row_groups(const TableSnapshot& state, Extent extent) {
  const SnapshotPtr table = TRY(table_);
  const bool changes_most = extent == Extent::Everything &&
                            TRY(bytes_to_write_anew(*table, state)) > table->files().base->row_group_bytes / 4 * 3;
  if (!changes_most && !is_mostly_new(state)) return write_behind(state, extent);
  return rewrite(state, header_for_new_file(state), state.schema());
}

Status FileCommit::fold(Extent extent) {
  TRY(reread());
  const SnapshotPtr table = TRY(table_);
  const bool has_rows = table->files().side.seen.held != nullptr;
  if (!has_rows && (extent == Extent::NewRows || !has_changes_beside_file(*table))) return {};
  TRY(write_in_row_groups(*table, extent));
  return removal_;
}

Status FileCommit::fold_first(Extent extent) {
  TRY(fold(extent));
  start_ = TRY(table_);
  show_files();
  return remove_statistics();
}

Status FileCommit::compact() {
  TRY(reread());
  const SnapshotPtr table = TRY(table_);
  return rewrite(*table, header_for_new_file(*table), table->schema());
}

Status FileCommit::fold_new_rows() {
  TRY(reread());
  return write_in_row_groups(*TRY(table_), Extent::NewRows);
}

// Whoever has set the deletion bits may also have saved rows at `max`. No file is replaced here, so at every durability
// a power cut takes none of them.
Status FileCommit::count_deletions() {
  const SnapshotPtr table = TRY(table_);
  FileWriter file = TRY(FileWriter::behind(table->files(), table->schema()));
  file.entries() = present_entries(*table);
  TRY(file.write_footer(Trailers::One));
  TRY(file.switch_header(false, [] {}));
  follow();
  return {};
}

Status FileCommit::run_maintenance() {
  const SnapshotPtr table = TRY(table_);
  const TableFiles& files = table->files();
  switch (due_maintenance(*table, durability_)) {
    case Maintenance::None:
      return {};
    case Maintenance::Compaction:
      return compact();
    case Maintenance::Fold: {
      TableFiles after = files;
      after.store.cost_of_fold = TRY(cost_of_fold(*table, *table));
      const bool is_worthwhile =
          files.store.seen.size > kLongestDeltaStore || files.store.cost > after.store.cost_of_fold;
      if (is_worthwhile && has_room(*table, after.store.cost_of_fold)) return fold();
      advance(SnapshotBuilder(*table), std::move(after));
      return {};
    }
    case Maintenance::FoldOfRows:
      return fold_new_rows();
    case Maintenance::Counts:
      return count_deletions();
    case Maintenance::Marks:
      break;
  }
  if ((durability_ != Fast && files.counts_behind) || TRY(has_deletions_to_mark(*table))) {
    TRY(write_behind(*table, Extent::Deletions));
  }
  const SnapshotPtr marked = TRY(table_);
  TableFiles after = marked->files();
  after.store.cost_of_deletions = 0;
  advance(SnapshotBuilder(*marked), std::move(after));
  return {};
}

}  // namespace corvane
