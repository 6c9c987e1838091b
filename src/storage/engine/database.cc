#include "storage/engine/database.h"

#include "base/background.h"
#include "storage/catalog/catalog.h"
#include "storage/commit/apply_changes.h"
#include "storage/engine/idle_tables.h"
#include "storage/engine/temporary_folder.h"
#include "storage/engine/upkeep.h"
#include "storage/fts/fts_index.h"
#include "storage/index/index_maintenance.h"
#include "storage/table/backend_cache.h"
#include "storage/table/table_lifecycle.h"
#include "storage/wal/decision_file.h"
#include "storage/wal/wal.h"

namespace corvane {
namespace {

std::vector<DirectoryEntry> entries_of(const Path& directory) {
  return list_directory(directory).value_or(std::vector<DirectoryEntry>());
}

// Whatever fails here is passed over: the object is opened all the same.
void drop_all_tables(const Path& root) {
  const std::shared_ptr<Catalog> catalog = database_state(root)->catalog();
  std::vector<Path> tables;
  {
    // The old views go when the old tables are listed, so that those of new tables stay.
    const Result<CatalogLock> lock = CatalogLock::acquire(root);
    for (const DirectoryEntry& entry : entries_of(root)) {
      if (Path(entry.name).extension() == kTableExtension) tables.push_back(root / entry.name);
    }
    for (const std::string& name : catalog->taken_names().value_or(std::vector<std::string>())) {
      tables.push_back(concat(root / sanitized_name(name), kTableExtension));
    }
    (void)remove_file(root / kViewsFile);
  }
  std::ranges::sort(tables);
  tables.erase(std::ranges::unique(tables).begin(), tables.end());
  std::vector<TablePtr> opened;
  for (const Path& table : tables) opened.push_back(open_table(table));
  TableLifecycle::drop_all(opened, *catalog);
  remove_finished_decisions(root);
  // Views and text indexes that others have made meanwhile only stay if a table does.
  const Result<CatalogLock> lock = CatalogLock::acquire(root);
  if (!catalog->taken_names().value_or(std::vector<std::string>()).empty()) return;
  (void)remove_file(root / kViewsFile);
  (void)remove_tree(root / kFtsDirectory);
}

constexpr std::string_view kFlushFailed = "Failed to flush: ";

// The engine never reads the files of indexes. So flushing and closing leave those of a larger table as they are, and
// their stale mark in place, until REINDEX or a large write.
bool wants_index_files(TableBackend& table, const TableSnapshot& present) {
  constexpr uint64_t kMostRows = crossover(10'000);
  return present.row_count() <= kMostRows && has_unsaved_indexes(table);
}

// To be called when the database closes. The log is emptied where this process has written it, so that it is not read
// at every opening.
Status save(const TablePtr& table, DurabilityLevel durability) {
  const SnapshotPtr known = table->known_snapshot();
  if (!known || table->in_memory()) return {};
  const bool saves_indexes = wants_index_files(*table, *known);
  if (needs_flush(*known) || table->has_written_log()) {
    WriteScope scope = TRY(WriteScope::begin(table, durability));
    TRY(prefixed(save_buffered_rows(scope), kFlushFailed));
    return saves_indexes ? prefixed(save_index_files(scope), kFlushFailed) : Status();
  }
  // Another process has ended without counting the rows that it deleted, or has left index files behind. Seeing to that
  // may fail, as in a directory that is only readable, and is left to others where they write. Counting promises nothing,
  // so no more than it needs is synced.
  const bool found_counts_behind = known->has_file() && known->files().found_counts_behind;
  if ((saves_indexes || found_counts_behind) && table->certain_epoch()) {
    const DurabilityLevel needed = saves_indexes ? durability : DurabilityLevel::Fast;
    Result<std::optional<WriteScope>> scope = WriteScope::try_begin(table, needed);
    if (scope && *scope && save_buffered_rows(**scope) && saves_indexes) std::ignore = save_index_files(**scope);
  }
  return {};
}

bool is_database_folder(std::string_view name) {
  return !name.starts_with('.') && name != kIndexDirectory && name != kFtsDirectory &&
         !name.ends_with(suffix::kBlobs) && is_valid_utf8(name);
}

// The named databases of an in-memory root.
struct MemoryDatabases {
  ForkSafeMutex mutex;
  std::vector<std::string> names;

  static void add(const Path& root, std::string name) {
    const auto databases = database_state(root)->slot<MemoryDatabases>();
    const std::lock_guard lock(databases->mutex);
    if (std::ranges::count(databases->names, name) == 0) databases->names.push_back(std::move(name));
  }
};

std::vector<std::string> memory_databases(const Path& root) {
  std::vector<std::string> names;
  for (const Path directory : BackendCache::instance().directories_under(root)) {
    if (directory.parent_path() != root) continue;
    if (!list_tables(directory).value_or(std::vector<std::string>()).empty()) names.push_back(directory.filename());
  }
  const auto used = database_state(root)->slot<MemoryDatabases>();
  const std::lock_guard lock(used->mutex);
  names.insert(names.end(), used->names.begin(), used->names.end());
  return names;
}

}  // namespace

TablePtr open_table(const Path& path) { return BackendCache::instance().table(path.native(), table_upkeep()); }

Result<TablePtr> open_table(const Path& root, const Path& directory, std::string_view reference) {
  return BackendCache::instance().table(TRY(table_path_text(root, directory, reference)), table_upkeep());
}

Path root_of(std::string_view text) {
  if (text.starts_with(kMemoryPrefix)) {
    const Path path = text;
    return path.has_parent_path() ? path.parent_path() : path;
  }
  // "data/" names the entry "data", as "data" does.
  while (text.size() > 1 && text.ends_with('/')) text.remove_suffix(1);
  std::error_code error;
  const Path base = std::filesystem::current_path(error);
  const Path path = (error ? Path(".") : base) / text;
  if (text.empty() || !path.has_relative_path()) return error ? "." : base;
  return normal_path(path.parent_path());
}

Path open_root(std::string_view path, bool drop_if_exists) {
  const Path root = root_of(path);
  if (is_memory_path(root)) {
    if (drop_if_exists) (void)close_database(root);
    return root;
  }
  if (drop_if_exists) {
    drop_all_tables(root);
    BackendCache::instance().evict(root);
  }
  (void)make_directories(root / kTemporaryDirectory);
  remove_dead_temporary_folders(root);
  watch_idle_tables();
  return root;
}

Status close_database(const Path& root, DurabilityLevel durability) {
  wait_for_background([&](const std::string& table) { return table.starts_with(concat(root, "/")); });
  Status status;
  for (const TablePtr& table : BackendCache::instance().tables_under(root)) {
    Status saved = table->in_memory() ? TableLifecycle::wipe(table) : save(table, durability);
    // What waited for a table that has been dropped went with it.
    if (status && !saved && saved.error().kind != ErrorKind::NotFound) status = std::move(saved);
  }
  const std::vector<std::string> directories = BackendCache::instance().directories_under(root);
  BackendCache::instance().evict(root);
  if (is_memory_path(root)) return status;
  for (const std::string& directory : directories) remove_finished_decisions(directory);
  return status;
}

Result<Path> use_database(const Path& root, std::string_view name) {
  const Path directory = TRY(database_directory(root, name));
  if (directory == root) return directory;
  if (is_memory_path(root)) {
    MemoryDatabases::add(root, directory.filename());
  } else {
    TRY(make_directories(directory));
  }
  return directory;
}

std::vector<std::string> list_databases(const Path& root) {
  std::vector<std::string> names;
  if (is_memory_path(root)) {
    names = memory_databases(root);
  } else {
    for (const DirectoryEntry& entry : entries_of(root)) {
      if (entry.is_directory && is_database_folder(entry.name)) names.push_back(entry.name);
    }
  }
  names.emplace_back(kDefaultDatabase);
  std::ranges::sort(names);
  names.erase(std::ranges::unique(names).begin(), names.end());
  return names;
}

Result<std::vector<std::string>> list_tables(const Path& directory) {
  const std::shared_ptr<Catalog> catalog = database_state(directory)->catalog();
  for (const std::string& name : TRY(catalog->withdrawn_names())) {
    TableLifecycle::finish_interrupted(open_table(concat(directory / sanitized_name(name), kTableExtension)));
  }
  return catalog->names();
}

Result<bool> create_table(const TableName& table, FileSchema schema, DurabilityLevel durability, NameCheck check) {
  return TableLifecycle::create(open_table(table.path), table.name, std::move(schema), durability, check, nullptr);
}

Result<bool> create_table(const TableName& table, FileSchema schema, DurabilityLevel durability, NameCheck check,
                          FunctionRef<Status(WriteScope&)> fill) {
  return TableLifecycle::create(open_table(table.path), table.name, std::move(schema), durability, check, &fill);
}

Result<bool> drop_table(const Path& path, DurabilityLevel durability, FunctionRef<Status()> check) {
  return TableLifecycle::drop(open_table(path), durability, check);
}

Status flush_table(const TablePtr& table, DurabilityLevel durability) {
  if (table->in_memory()) return {};
  const SnapshotPtr present = TRY(table->snapshot());
  const bool has_log = TRY(stamp_of(table->log_path())).value_or(FileStamp()).size > kLogHeaderBytes;
  const bool saves_indexes = wants_index_files(*table, *present);
  Status synced;
  if (needs_flush(*present) || saves_indexes || has_log) {
    WriteScope scope = TRY(WriteScope::begin(table, durability));
    TRY(prefixed(save_buffered_rows(scope), kFlushFailed));
    if (saves_indexes) TRY(prefixed(save_index_files(scope), kFlushFailed));
    synced = sync_table(*scope.snapshot());
    if (synced) synced = scope.log().empty(true);
  } else {
    synced = sync_table(*present);
    // The log may have been emptied without a sync. After a power cut its records would come back, over later changes.
    const std::optional<File> log = TRY(File::open_if_present(table->log_path(), OpenMode::Read));
    if (synced && log) synced = log->sync();
  }
  TRY(sync_fts_index(table));
  if (std::optional<Error> failure = table->exchange_flush_failure(std::nullopt)) synced = Failure(std::move(*failure));
  return prefixed(std::move(synced), kFlushFailed);
}

}  // namespace corvane
