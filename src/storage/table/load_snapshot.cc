#include "storage/table/load_snapshot.h"

#include <numeric>
#include <thread>
#include <unordered_map>

#include "storage/delta/delta_store.h"
#include "storage/on_demand/format/side_file.h"
#include "storage/on_demand/write/file_writer.h"

namespace corvane {
namespace {

using HeaderBytes = std::array<uint8_t, kFileHeaderSize>;
using Source = Segment::Source;

constexpr int kRounds = 8;
constexpr std::chrono::microseconds kPause(200);

Result<HeaderBytes> read_header_bytes(const File& file) {
  HeaderBytes bytes;
  const size_t size = TRY(file.read_at(0, bytes));
  if (size == 0) return invalid_data("Empty file: ", file.path());
  if (size < bytes.size()) {
    return fail(ErrorKind::UnexpectedEof, "Read past EOF: offset=0, len=256, file_size=", size, ": ", file.path());
  }
  return bytes;
}

// Other builds write new row groups over an old footer, so the lists in it are copied. What is as it was in `known` stays
// where that has it.
void own_lists(std::vector<RowGroupEntry>& entries, std::span<const RowGroupEntry> known) {
  for (size_t i = 0; i < entries.size(); ++i) {
    RowGroupEntry& entry = entries[i];
    const auto same = [&](Bytes RowGroupEntry::*list) { return std::ranges::equal(entry.*list, known[i].*list); };
    if (i < known.size() && same(&RowGroupEntry::zone_map) && same(&RowGroupEntry::column_offsets)) {
      std::tie(entry.zone_map, entry.column_offsets, entry.lists_owner) =
          std::tie(known[i].zone_map, known[i].column_offsets, known[i].lists_owner);
      continue;
    }
    entry.lists_owner = arrow::Buffer::FromString(concat(as_text(entry.zone_map), as_text(entry.column_offsets)));
    const Bytes both = entry.lists_owner->span_as<uint8_t>();
    entry.column_offsets = both.last(entry.column_offsets.size());
    entry.zone_map = both.first(entry.zone_map.size());
  }
}

Status parse_header_and_footer(BaseFile& base, const BaseFile* known) {
  base.header = TRY(parse_file_header(base.header_bytes));
  const uint64_t offset = base.header.footer_offset, size = base.seen.size;
  if (offset == 0) return invalid_data("Unsupported legacy file format (V3). Please re-create the table.");
  if (offset < kFileHeaderSize || offset > size) return invalid_data("Corrupt Corv file: invalid footer offset");
  const BufferPtr region = arrow::SliceBuffer(base.map, offset, size - offset);
  read_ahead(region->span_as<uint8_t>());
  base.footer = TRY(parse_v4_footer(region));
  own_lists(base.footer.row_groups, known ? known->footer.row_groups : std::span<const RowGroupEntry>());
  TRY(check_header_against_footer(base.header, base.footer, size));

  std::erase_if(base.footer.row_groups, [](const RowGroupEntry& entry) { return entry.rows == 0; });
  for (const RowGroupEntry& entry : base.footer.row_groups) {
    base.stored_rows += entry.rows;
    base.row_group_bytes += entry.length;
  }
  return {};
}

// `known` itself where nothing has changed. The answer shares `bodies` with it when it is the same file, grown.
Result<std::shared_ptr<const BaseFile>> read_base(const Path& path, const std::shared_ptr<const BaseFile>& known,
                                                  const HeldFilePtr& placed) {
  SeenFile seen = TRY(SeenFile::look(path, placed ? placed : known ? known->seen.held : nullptr));
  if (!seen) return file_error(ENOENT, path);
  const File& file = seen.held->file();
  const HeaderBytes header = TRY(read_header_bytes(file));
  if (known && seen == known->seen && header == known->header_bytes) return known;

  seen.size = TRY(file.stamp()).size;  // the header may be newer than the first look
  const bool has_grown = known && seen.held == known->seen.held && seen.size >= known->seen.size;
  const auto base = std::make_shared<BaseFile>(seen, header);
  const bool map_suffices = has_grown && seen.size <= static_cast<uint64_t>(known->map->size());
  base->map = map_suffices ? known->map : TRY(file.map(has_grown ? seen.size + seen.size / 2 + (1 << 20) : seen.size));
  if (!map_suffices) read_sparsely(base->map);  // most of what lies around a page belongs to other columns
  base->bodies = has_grown ? known->bodies : make_body_cache();
  TRY(naming(path, parse_header_and_footer(*base, known.get())));
  if (known && *base->footer.schema == *known->footer.schema) base->footer.schema = known->footer.schema;
  return base;
}

bool is_same_row_group(const RowGroupEntry& a, const RowGroupEntry& b) {
  return std::tie(a.offset, a.length, a.rows, a.min_id, a.max_id) ==
         std::tie(b.offset, b.length, b.rows, b.min_id, b.max_id);
}

// The bits of the file as they are now: `known` itself where they are the same.
Result<DeletionBitsPtr> read_marks(const RowGroup& group, const DeletionBitsPtr& known) {
  const RowGroupViewPtr view = TRY(group.view());
  const Bytes stored = view->deletion_bits();
  if (known && std::memcmp(stored.data(), known->bytes.data(), stored.size()) == 0) return known;
  const auto bits = std::make_shared<DeletionBits>(view->rows());
  std::ranges::copy(stored, bits->bytes.begin());
  if (view->rows() % 8 != 0) bits->bytes[view->rows() / 8] &= (1 << view->rows() % 8) - 1;
  bits->recount();
  return known && known->bytes == bits->bytes ? known : bits;
}

// One pass over a table's files, which starts from what an earlier one found.
//
// Writers order their steps so that the files, taken at any one instant, are a whole table. The pass has read them as
// they were at one instant if afterwards the header, the deletion bits and the identities of the files are what they
// were, and of side file and store, which are read up to a mark, at most one has grown. So a process that appends or
// updates without pause keeps no reader from finishing.
class TablePass {
 public:
  TablePass(const Path& path, SnapshotPtr known, const ReadHints& hints)
      : known_(std::move(known)),
        files_(known_ && known_->has_file() && !hints.begins_anew ? known_->files()
                                                                  : TableFiles{std::make_shared<FilePaths>(path)}),
        hints_(hints) {}

  Result<SnapshotPtr> read() {
    const TableFiles before = files_;
    const FilePaths& paths = *files_.paths;
    files_.base = TRY(read_base(paths.table, before.base, hints_.placed));
    const bool starts_anew = !before.base || !has_row_groups_of(*before.base);
    if (starts_anew) TRY(take_row_groups(before.base.get()));
    TRY(read_all_marks());

    SeenFile side = TRY(SeenFile::look(paths.side, before.side.seen.held));
    const uint64_t side_size_before_store = side.size;
    files_.store = TRY(look_at_delta_store(paths.store, before.store));
    if (side && files_.store.seen) side.size = TRY(side.held->file().stamp()).size;
    side_has_grown_ = side.size != side_size_before_store;

    const bool rereads_side = starts_anew || !TRY(continues(before.side, side));
    if (rereads_side) {
      files_.side = {};
      builder().remove_segments(Source::SideFile);
    }
    files_.side.seen = std::move(side);
    const RowId least_new_id = TRY(read_side_file());

    const bool rereads_store = files_.store.seen.held != before.store.seen.held || files_.store.records_end == 0;
    // Row groups that stay keep their pending changes. The store is read again for rows that have moved, and for those
    // that it named before they were there.
    const bool has_moved_rows = starts_anew ? lost_pending_ || before.store.highest_unplaced_id > 0 : rereads_side;
    if (has_moved_rows || least_new_id <= before.store.highest_unplaced_id) files_.store.records_end = 0;
    if ((rereads_store && before.store.seen) || (files_.store.seen && files_.store.records_end == 0)) forget_pending();
    if (files_.store.seen && (files_.store.records_end == 0 || files_.store.records < files_.store.count)) {
      TRY(read_delta_store(files_.store, builder()));
    }

    files_.dropped_columns = hints_.life.dropped_columns_at(table().schema()->columns.size());
    if (!builder_ && files_.base == before.base && files_.side.seen == before.side.seen &&
        files_.store.seen == before.store.seen && files_.dropped_columns == before.dropped_columns) {
      return known_;
    }
    keep_flags_of(before);
    builder().set_files(files_);
    TRY(keep_buffered_rows());
    return builder().finish();
  }

  // Whether `table`, which `read` gave, is the files at one instant.
  Result<bool> was_undisturbed(const TableSnapshot& table) const {
    const BaseFile& base = *files_.base;
    for (size_t index = 0; index < base.footer.row_groups.size(); ++index) {
      if (base.footer.row_groups[index].deleted == 0) continue;
      const Segment& segment = table.segment(index);
      if (TRY(read_marks(*segment.group(), segment.marked())) != segment.marked()) return false;
    }
    if (side_has_grown_ && TRY(look_at_delta_store(files_.paths->store, files_.store)).count != files_.store.count) {
      return false;
    }
    // The header last: side file and store go only after it has changed, and may be back by now.
    return TRY(files_.store.seen.is_at(files_.paths->store)) && TRY(files_.side.seen.is_at(files_.paths->side)) &&
           TRY(base.seen.is_at(files_.paths->table)) &&
           TRY(read_header_bytes(base.seen.held->file())) == base.header_bytes;
  }

 private:
  // Buffered rows are left out of it until the end.
  SnapshotBuilder& builder() {
    if (!builder_) builder_.emplace(*known_).remove_segments(Source::Memory);
    return *builder_;
  }
  const TableSnapshot& table() const { return builder_ ? builder_->table() : *known_; }

  bool has_row_groups_of(const BaseFile& other) const {
    const BaseFile& base = *files_.base;
    return &base == &other || (base.bodies == other.bodies && base.footer.schema == other.footer.schema &&
                               std::ranges::equal(base.footer.row_groups, other.footer.row_groups, is_same_row_group));
  }

  // Begins a table of the footer's row groups. Those that `earlier` had too keep what has been checked and read, and
  // the changes that lie over them.
  Status take_row_groups(const BaseFile* earlier) {
    const BaseFile& base = *files_.base;
    std::unordered_map<uint64_t, const Segment*> by_offset;
    for (size_t index = 0; earlier && earlier->bodies == base.bodies && index < earlier->footer.row_groups.size();
         ++index) {
      by_offset.emplace(earlier->footer.row_groups[index].offset, &known_->segment(index));
    }

    builder_.emplace(files_.paths->table, base.footer.schema);
    const auto mapped = std::make_shared<const MappedTable>(
        files_.paths->table, arrow::SliceBuffer(base.map, 0, base.seen.size), base.footer.schema, base.bodies);
    std::vector<Segment> segments;
    int64_t kept_pending = 0;
    segments.reserve(base.footer.row_groups.size());
    for (const RowGroupEntry& entry : base.footer.row_groups) {
      const auto found = by_offset.find(entry.offset);
      const bool is_known = found != by_offset.end() && is_same_row_group(entry, found->second->group()->entry());
      is_known ? segments.push_back(*found->second)
               : void(segments.emplace_back(std::make_shared<const RowGroup>(mapped, entry)));
      kept_pending += is_known && found->second->has_pending();
    }
    for (size_t index = 0; known_ && index < known_->segment_count(); ++index) {
      kept_pending -= known_->segment(index).has_pending();
    }
    lost_pending_ = kept_pending != 0;
    builder_->add_segments(std::move(segments));
    return find_dimensions();
  }

  Status find_dimensions() {
    const std::vector<SchemaColumn>& columns = files_.base->footer.schema->columns;
    for (size_t column = 0; column < columns.size(); ++column) {
      if (!is_vector(columns[column].type)) continue;
      uint32_t dimension = 0;
      for (size_t index = table().segment_count(); index > 0 && dimension == 0; --index) {
        const RowGroupViewPtr view = TRY(table().segment(index - 1).group()->view());
        dimension = TRY(view->vector_dimension(column));
      }
      TRY(builder().note_dimension(column, arrow_type_of(columns[column].type, dimension)));
    }
    return {};
  }

  // Bits hold only where the footer counts some: a killed process may have left others.
  Status read_all_marks() {
    const std::vector<RowGroupEntry>& entries = files_.base->footer.row_groups;
    for (size_t index = 0; index < entries.size(); ++index) {
      const Segment& segment = table().segment(index);
      const DeletionBitsPtr bits =
          entries[index].deleted > 0 ? TRY(read_marks(*segment.group(), segment.marked())) : nullptr;
      // Only when the process opens the table: of those that write by turns, each counts its own in the end.
      if (!known_ && bits && bits->count != entries[index].deleted) files_.found_counts_behind = true;
      if (bits == segment.marked()) continue;
      Segment marked = segment;
      marked.set_marked(bits);
      builder().set_segment(index, std::move(marked));
    }
    return {};
  }

  // Whether `now` is the side file that was read before, with all the records seen then.
  static Result<bool> continues(const SideFileState& before, const SeenFile& now) {
    if (now.held != before.seen.held || now.size < before.end) return !before.seen;
    if (before.end == 0) return true;
    uint8_t first_id[sizeof(RowId)] = {};
    TRY(now.held->file().read_at(before.last_record + sizeof(uint64_t), first_id));
    return load<RowId>(first_id) == before.last_record_id;
  }

  // Adds the rows behind what was read before, and answers the least of their ids.
  Result<RowId> read_side_file() {
    SideFileState& side = files_.side;
    if (side.seen.size <= side.end) return UINT64_MAX;
    if (const std::optional<RowId> last_id = side.end == 0 ? last_appended_id() : std::nullopt) {
      builder().note_id(*last_id);
    }

    const BufferPtr buffer = TRY(allocate<uint8_t>(side.seen.size - side.end));
    const Bytes bytes(buffer->data(),
                      TRY(side.seen.held->file().read_at(side.end, buffer->mutable_span_as<uint8_t>())));
    SideRows rows =
        TRY(naming(files_.paths->side, prefixed(parse_side_records(bytes, *table().schema()), "Corrupt side file: ")));
    // The next write would cut it off.
    if (side.end + rows.end == 0 && !may_begin_record(bytes))
      return invalid_data("Not a side file: ", files_.paths->side);
    if (rows.end < bytes.size()) TRY(check_torn_end(bytes.subspan(rows.end), rows.ids));
    if (rows.end == 0) return UINT64_MAX;
    side.last_record = side.end + rows.last_record;
    side.last_record_id = load<RowId>(&bytes[rows.last_record + sizeof(uint64_t)]);
    side.end += rows.end;

    builder().add_columns_of(rows.schema);
    TRY(pass_over_folded(rows));
    TRY(builder().append_rows(rows.columns, rows.ids.size(), rows.ids, Source::SideFile));
    return rows.ids.empty() ? UINT64_MAX : std::ranges::min(rows.ids);
  }

  std::optional<RowId> last_appended_id() const {
    const Result<std::optional<BufferPtr>> meta = read_file(files_.paths->side_meta);
    if (!meta || !*meta || (**meta)->size() != sizeof(RowId)) return std::nullopt;
    return load<RowId>((**meta)->data());
  }

  // A record that is not whole may be one that is being written, or was when its writer died. But it must be the last.
  Status check_torn_end(Bytes rest, const RowIds& ids_before) {
    const std::optional<RowId> last_id = last_appended_id();
    if (!last_id || !has_later_record(rest, *last_id)) return {};
    // Values of the torn record may look like another that ends with a row before it.
    if (std::ranges::count(ids_before, *last_id) > 0 || TRY(builder().table().holds(*last_id))) return {};
    return invalid_data("Corrupt side file: a record before the last is damaged: ", files_.paths->side);
  }

  Status pass_over_folded(SideRows& rows) {
    Selection kept;
    for (uint32_t row = 0; row < rows.ids.size(); ++row) {
      if (!TRY(table().holds(rows.ids[row]))) kept.push_back(row);
    }
    if (kept.size() == rows.ids.size()) return {};
    files_.side.has_folded_rows = true;
    for (ArrayPtr& column : rows.columns) column = TRY(take(column, kept));
    for (size_t index = 0; index < kept.size(); ++index) rows.ids[index] = rows.ids[kept[index]];
    rows.ids.resize(kept.size());
    return {};
  }

  void forget_pending() {
    for (size_t index = 0; index < builder().table().segment_count(); ++index) {
      if (!table().segment(index).has_pending()) continue;
      Segment segment = table().segment(index);
      segment.forget_pending();
      builder().set_segment(index, std::move(segment));
    }
  }

  void keep_flags_of(const TableFiles& before) {
    const bool same_file = before.base && before.base->seen.held == files_.base->seen.held;
    const bool same_header = same_file && before.base->header_bytes == files_.base->header_bytes;
    files_.counts_behind &= same_header;
    files_.found_counts_behind &= same_header || !known_;
    files_.names_synced &= same_header && before.side.seen.held == files_.side.seen.held &&
                           before.store.seen.held == files_.store.seen.held;
  }

  // For each column the one of `known_` that it was, if any. Another process may have renamed columns, dropped some and
  // added others, which always come last. Of a table that was put in this one's place, only the names tell.
  Result<std::vector<std::optional<size_t>>> earlier_positions() const {
    const FileSchema &earlier = *known_->schema(), &now = *table().schema();
    std::vector<size_t> left(earlier.columns.size());
    std::iota(left.begin(), left.end(), 0);
    const bool has_history = known_->has_file() && !hints_.begins_anew;
    const uint64_t first = has_history ? known_->files().dropped_columns : files_.dropped_columns;
    for (const uint32_t place : TRY(places_of_dropped_columns(files_.paths->table, first, files_.dropped_columns))) {
      if (place < left.size()) left.erase(left.begin() + place);
    }
    const auto type_in = [](const TableSnapshot& table, size_t index) {
      return table.arrow_schema()->field(index + 1)->type();
    };
    std::vector<std::optional<size_t>> positions(now.columns.size());
    for (size_t column = 0; column < positions.size(); ++column) {
      std::optional<size_t> position = column < left.size() ? std::optional(left[column]) : std::nullopt;
      if (!has_history) position = earlier.column_index(now.columns[column].name);
      if (position && type_in(*known_, *position)->Equals(type_in(table(), column))) positions[column] = position;
    }
    return positions;
  }

  Status keep_buffered_rows() {
    if (!known_) return {};
    size_t index = known_->segment_count();
    while (index > 0 && known_->segment(index - 1).source() == Source::Memory) --index;
    for (; index < known_->segment_count(); ++index) {
      const Segment& segment = known_->segment(index);
      if (TRY(table().holds(segment.min_id()))) continue;  // saved meanwhile
      if (table().arrow_schema() == known_->arrow_schema()) {
        builder().add_segment(segment);
        continue;
      }
      const RowChoice all(0, segment.rows());
      arrow::ArrayVector columns;
      for (const std::optional<size_t> position : TRY(earlier_positions())) {
        columns.push_back(position ? TRY(known_->column(index, *position + 1, all))
                                   : std::make_shared<arrow::NullArray>(all.size()));
      }
      const ArrayPtr ids = TRY(known_->column(index, 0, all));
      TRY(builder().append_rows(columns, all.size(), values_of<RowId>(*ids), Source::Memory));
    }
    return {};
  }

  const SnapshotPtr known_;
  TableFiles files_;
  const ReadHints& hints_;
  std::optional<SnapshotBuilder> builder_;  // once something differs from `known_`
  bool side_has_grown_ = false;             // while the store was looked at
  bool lost_pending_ = false;               // with a segment that has gone
};

bool has_same_header(const BaseFile& base) {
  return std::memcmp(base.map->data(), base.header_bytes.data(), kFileHeaderSize) == 0;
}

// Behind a torn end, another process may have written as many bytes as it cut off.
bool ends_cleanly(const TableFiles& files) {
  return files.side.end == files.side.seen.size && (!files.store.seen || files.store.ends_cleanly());
}

}  // namespace

ScanOutcome<SnapshotPtr> read_table(const Path& path, const SnapshotPtr& known, Writers writers,
                                    const ReadHints& hints) {
  if (writers == Writers::LockedOut) return TRY(TablePass(path, known, hints).read());

  SnapshotPtr latest = known;
  for (int round = 1; round <= kRounds; ++round) {
    TablePass pass(path, latest, hints);
    const Result<SnapshotPtr> table = pass.read();
    if (table) {
      if (TRY(pass.was_undisturbed(**table))) return *table;
      latest = *table;
    } else {
      // What looks like damage may be a header that was being written, or files of two moments.
      if (round == kRounds || table.error().kind == ErrorKind::NotFound) return Failure(table.error());
      std::this_thread::sleep_for(round * kPause);
    }
  }
  return std::nullopt;
}

Result<bool> table_file_unchanged(const TableSnapshot& table, int64_t modified_ns) {
  if (table.in_memory()) return true;
  const std::optional<FileStamp> stamp = TRY(stamp_of(table.path()));
  if (!table.has_file()) return !stamp;
  const BaseFile& base = *table.files().base;
  return stamp && base.seen.held->is(*stamp) && stamp->size == base.seen.size && stamp->modified_ns == modified_ns &&
         has_same_header(base);
}

Result<bool> files_unchanged(const TableSnapshot& table, int64_t modified_ns) {
  if (!TRY(table_file_unchanged(table, modified_ns))) return false;
  if (!table.has_file()) return true;
  const auto& [paths, side, store] = std::tie(*table.files().paths, table.files().side, table.files().store);
  return ends_cleanly(table.files()) && TRY(side.seen.is_unchanged_at(paths.side)) &&
         TRY(store.seen.is_unchanged_at(paths.store));
}

bool open_files_unchanged(const TableSnapshot& table, int64_t modified_ns) {
  const TableFiles& files = table.files();
  const Result<FileStamp> stamp = files.base->seen.held->file().stamp();
  return stamp && stamp->size == files.base->seen.size && stamp->modified_ns == modified_ns &&
         has_same_header(*files.base) && ends_cleanly(files) && files.side.seen.has_same_size() &&
         files.store.seen.has_same_size();
}

Status create_table_file(const Path& path, const FileSchema& schema, DurabilityLevel durability) {
  const FilePaths paths(path);
  constexpr uint64_t kEmptyStore = 3 * sizeof(uint64_t);
  for (const auto& [side_file, empty_size] : {std::pair(paths.side, uint64_t{0}), {paths.store, kEmptyStore}}) {
    if (TRY(stamp_of(side_file)).value_or(FileStamp()).size <= empty_size) continue;
    return invalid_data("The table file is missing, but there are changes for it: ", side_file);
  }
  FileHeader header;
  header.set_width_fidelity(width_fidelity_enabled());
  FileWriter file = TRY(FileWriter::anew(path, header, std::make_shared<FileSchema>(schema)));
  TRY(file.write_footer(Trailers::Two));
  return file.create(durability == DurabilityLevel::Fast ? Sync::Content : Sync::All);
}

}  // namespace corvane
