#include "storage/table/table_view.h"

#include "storage/final_stamp.h"
#include "storage/on_demand/format/schema_bytes.h"
#include "storage/on_demand/snapshot/file_state.h"
#include "storage/table_paths.h"

namespace corvane {
namespace {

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

Moment moment_of_last_write(const TableFileLock& lock) {
  const Moment shown = lock.last_shown(), now = present_moment();
  if (shown == kUnknownMoment) return now;  // a dead writer was about to show his work
  return shown > now ? 0 : shown;           // the machine has been started anew since
}

}  // namespace

bool is_current(const TableView& view) {
  if (!view.snapshot || !view.lock->is_shared() || view.lock->is_removed()) return false;
  if (view.lock->is_still_at(view.epoch)) {
    return view.snapshot->has_file() && table_file_unchanged(*view.snapshot, view.modified_ns).value_or(false);
  }
  const Path& path = view.snapshot->path();
  const bool is_as_shown = view.shown != kUnknownMoment && view.lock->last_shown() == view.shown &&
                           view.lock->epoch() == view.epoch && TableFileLock::is_held(path);
  // The system takes the locks of a killed process one after the other. So while this one is held, or held again, others
  // may have its COMMIT in another table already, or the lock of a parent whose new child lies here.
  if (!is_as_shown || view.snapshot->schema()->has_foreign_keys()) return false;
  const Result<LifeFile> now = LifeFile::read(path, view.life);
  return now && now->life.token == view.life.life.token;
}

bool FileWatch::is_unchanged(const TableView& view, WalWriter& log) {
  const std::optional<FileStamp> before = std::exchange(directory_, std::nullopt);
  if (!view.snapshot || !view.lock->is_shared() || !view.lock->is_still_at(view.epoch) || !view.snapshot->has_file() ||
      view.snapshot->files().base->seen.held->is_layered()) {
    return false;
  }
  const TableSnapshot& table = *view.snapshot;

  const auto now = std::chrono::system_clock::now();
  const std::optional<FileStamp> directory = stamp_of(table.files().paths->directory).value_or(std::nullopt);
  const bool has_same_names = before && before == directory;
  if (!has_same_names && view.lock->is_removed()) return false;
  const bool has_same_files = has_same_names ? open_files_unchanged(table, view.modified_ns)
                                             : files_unchanged(table, view.modified_ns).value_or(false);
  if (has_same_files) log.forget_if_changed(has_same_names);
  if (has_same_files && directory && is_stamp_final(*directory, now)) directory_ = directory;
  return has_same_files;
}

int64_t modification_time_after_write(const TableView& before, const TableSnapshot& table) {
  if (!table.has_file()) return 0;
  const TableFiles& files = table.files();
  const bool has_same_file =
      before.snapshot && before.snapshot->has_file() && before.snapshot->files().base == files.base;
  if (has_same_file && !files.counts_behind) return before.modified_ns;
  return files.base->seen.held->file().stamp().value_or(FileStamp()).modified_ns;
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
  if (writers == Writers::Possible && (!view.lock || !view.lock->check_readable() || !view.lock->is_in_place())) {
    // Asking for a table that is not there leaves no lock file behind.
    if (!TRY(table_is_present(path, catalog))) return TableView{.withdrawn = TRY(catalog.is_withdrawn(stem))};
    view.lock = std::make_shared<TableFileLock>(path);
    TRY(view.lock->check_readable());
  }
  view.life = TRY(LifeFile::read(path, seen.life));
  // The table may have been dropped, and made anew, since the last look at its lock file. From here on its life tells.
  if (writers == Writers::Possible && !view.lock->is_in_place()) return std::nullopt;
  if (writers == Writers::Possible && view.life.life.is_guarded()) return std::nullopt;
  // First the epoch: a write that ends after it is noticed. Else its rows might pass for those of an earlier moment.
  view.epoch = view.lock->epoch();
  view.shown = moment_of_last_write(*view.lock);
  view.modified_ns = TRY(stamp_of(path)).value_or(FileStamp()).modified_ns;

  // Another process may have dropped the table and made a new one. Or someone has copied other files over the table's:
  // that says nothing to the epoch, or sets it back.
  const bool is_same_table = seen.life.life.number == view.life.life.number;
  const SnapshotPtr known = is_same_table ? seen.snapshot : nullptr;
  const bool is_restored =
      view.epoch < seen.epoch || (view.lock->is_still_at(seen.epoch) && view.modified_ns != seen.modified_ns);
  const ReadHints hints{
      .begins_anew = known && known->has_file() && is_restored,
      .life = view.life.life,
  };

  // The catalog is asked after the files, since a table is withdrawn before the first of them goes.
  ScanOutcome<SnapshotPtr> stored = read_table(path, known, writers, hints);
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
  if (writers == Writers::LockedOut) return view;
  if (TRY(LifeFile::read(path, view.life)).life != view.life.life) return std::nullopt;
  view.epoch_to_come = view.lock->epoch_to_come();
  if (view.epoch_to_come || view.lock->epoch() != view.epoch) view.shown = kUnknownMoment;
  return view;
}

}  // namespace corvane
