#include "storage/table/table_view.h"

#include "storage/catalog/settled_stamp.h"
#include "storage/on_demand/format/schema_bytes.h"
#include "storage/on_demand/snapshot/file_state.h"
#include "storage/table_paths.h"

namespace corvane {
namespace {

RowId first_buffered_id(const TableSnapshot& table) {
  size_t index = table.segment_count() - 1;
  while (index > 0 && table.segment(index - 1).source() == Segment::Source::Memory) --index;
  return table.segment(index).min_id();
}

// Whether another process has dropped the table that `known` has buffered rows for, and made a new one. Their ids were
// reserved, so in the old table they can be neither free nor taken.
Result<bool> was_replaced(const TableSnapshot& known, const TableFileLock& lock, Writers writers) {
  const RowId id = first_buffered_id(known);
  if (lock.next_row_id() <= id) return true;
  if (TRY(table_file_unchanged(known))) return false;
  const ScanOutcome<SnapshotPtr> stored = read_table(known.path(), nullptr, writers);
  return stored && *stored ? (**stored)->holds(id) : false;
}

// A listed table without a file is empty, with its registered schema.
Result<SnapshotPtr> registered_table(const Path& path, const CatalogEntry& entry, const SnapshotPtr& known) {
  FileSchema schema;
  if (!entry.schema.empty()) {
    const Path registry = path.parent_path() / TableSchemaRegistry::kFileName;
    schema = TRY(prefixed(parse_schema(as_bytes(entry.schema)), "table schema ", registry, ": "));
  }
  if (known && !known->has_file() && *known->schema() == schema) return known;
  return TableSnapshot::empty(path, std::make_shared<const FileSchema>(std::move(schema)));
}

}  // namespace

bool is_current(const TableView& view) {
  return view.snapshot && view.lock->is_still_at(view.epoch) && view.lock->is_shared() && view.snapshot->has_file() &&
         table_file_unchanged(*view.snapshot).value_or(false);
}

bool FileWatch::is_unchanged(const TableView& view) {
  const std::optional<FileStamp> before = std::exchange(directory_, std::nullopt);
  if (!view.snapshot || !view.confirmed || !view.lock->is_still_at(view.epoch) || !view.snapshot->has_file())
    return false;
  const TableSnapshot& table = *view.snapshot;

  const auto now = std::chrono::system_clock::now();
  const std::optional<FileStamp> directory = stamp_of(table.files().paths->directory).value_or(std::nullopt);
  const bool has_same_names = before && before == directory;
  if (!(has_same_names ? sizes_unchanged(table) : files_unchanged(table).value_or(false))) return false;
  if (!directory || !is_stamp_final(*directory, now)) return true;
  if (!has_same_names) has_log_ = stamp_of(with_suffix(table.path(), suffix::kLog)).value_or(FileStamp()).has_value();
  directory_ = directory;
  return true;
}

Result<bool> table_is_present(const Path& path, Catalog& catalog) {
  const std::string stem = table_name_of_path(path);
  if (!is_memory_path(path) && TRY(stamp_of(path))) return !TRY(catalog.is_withdrawn(stem));
  const CatalogEntry entry = TRY(catalog.find(stem));
  return entry.listed && !entry.withdrawn;
}

ScanOutcome<TableView> read_view(const Path& path, Catalog& catalog, const TableView& seen, Writers writers) {
  const std::string stem = table_name_of_path(path);
  TableView view{.lock = seen.lock, .confirmed = writers == Writers::LockedOut};
  SnapshotPtr known = seen.snapshot;
  if (writers == Writers::Possible && (!view.lock || !view.lock->is_in_place())) {
    // Asking for a table that is not there leaves no lock file behind.
    if (!TRY(table_is_present(path, catalog))) return TableView{.withdrawn = TRY(catalog.is_withdrawn(stem))};
    view.lock = std::make_shared<TableFileLock>(path);
  }
  view.epoch = view.lock->epoch();
  if (known && known->buffered_rows() && TRY(was_replaced(*known, *view.lock, writers))) known = nullptr;

  // The catalog is asked after the files, since a table is withdrawn before the first of them goes.
  ScanOutcome<SnapshotPtr> stored = read_table(path, known, writers);
  if (!stored && stored.error().kind == ErrorKind::NotFound) {
    const CatalogEntry entry = TRY(catalog.find(stem));
    view.withdrawn = entry.withdrawn;
    if (entry.listed && !entry.withdrawn) view.snapshot = TRY(registered_table(path, entry, known));
    // Or a table that was born with rows has just been entered.
    if (view.snapshot && TRY(stamp_of(path))) return std::nullopt;
    return view;
  }
  view.withdrawn = TRY(catalog.is_withdrawn(stem));
  if (view.withdrawn) return view;
  if (!stored) return Failure(std::move(stored).error());
  if (!*stored) return std::nullopt;
  view.snapshot = std::move(**stored);
  return view;
}

}  // namespace corvane
