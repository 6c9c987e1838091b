#include "storage/fts/fts_index.h"

#include <map>
#include <mutex>

#include "base/background.h"
#include "base/caught.h"
#include "data/stream/query_context.h"
#include "fts/storage/wal.h"
#include "storage/commit/apply_changes.h"
#include "storage/fts/fts_engine.h"
#include "storage/table/database_state.h"
#include "storage/table_paths.h"

namespace corvane {
namespace {

// A larger table is indexed while its caller goes on.
constexpr uint64_t kRowsWorthWaitingFor = crossover(100'000);
// A log this long is compacted, once it has a tenth of the table's documents.
constexpr uint64_t kLongLogRecords = crossover(100'000);
constexpr uint64_t kRowsPerLogRecord = 10;
// So is one of so many bytes, once it is larger than the file that it belongs to.
constexpr uint64_t kLongLogBytes = crossover(16 << 20);

// What a process has set for the tables of a directory, by their names. The open tables may be closed at any time.
struct SearchSettings {
  struct OfTable {
    FtsSnapshotOptions file;
    FuzzySettings fuzzy;
  };

  ForkSafeMutex mutex;
  std::map<std::string, OfTable> tables;

  static auto with(const Path& table, auto&& use) {
    const auto settings = database_state(table.parent_path())->slot<SearchSettings>();
    const std::lock_guard lock(settings->mutex);
    return use(settings->tables[table_name_of_path(table)]);
  }
};

std::shared_ptr<FtsEngine> engine_of(const TablePtr& table) { return table->slot<FtsEngine>(); }

FtsDemand demand_of(const TablePtr& table, const FtsSettings* settings = nullptr) {
  const std::optional<FtsSettings> present = settings ? *settings : fts_settings_of(table->path());
  if (present) return {present->index_fields, {present->lazy_load, present->cache_size}};
  const std::shared_ptr<FtsFiles> files = engine_of(table)->files(*table);
  return {files ? files->columns() : std::nullopt,
          SearchSettings::with(table->path(), [](const auto& settings) { return settings.file; })};
}

// Our own file, whose checksum has just been computed.
Result<FtsIndex> index_in(BufferPtr file, FtsSnapshotOptions options) {
  options.lazy_load = true;
  return FtsIndex(TRY(FtsSnapshot::open(std::move(file), options)));
}

// The index of all rows, made in rounds that take no more memory than a query may. The file of each is the base of the
// next.
Result<FtsFiles::NextSnapshot> write_index_of(
    const SnapshotPtr& table, const IndexedColumns& columns,
    FunctionRef<Result<FtsFiles::NextSnapshot>(FunctionRef<Status(ByteSink)>)> write_file) {
  constexpr uint64_t kLeastBytes = crossover(64 << 20);
  constexpr size_t kMostFirstMorsels = 16;
  const uint64_t limit = query_memory_limit_from_env();
  const uint64_t most_bytes = limit == 0 ? UINT64_MAX : std::max(limit, kLeastBytes);

  FtsIndexBuilder builder;
  std::optional<FtsFiles::NextSnapshot> written;
  const auto end_round = [&]() -> Status {
    FtsSnapshotPtr base;
    if (written) base = TRY(FtsSnapshot::open(written->content, {.lazy_load = true}));
    written.emplace(TRY(write_file([&](ByteSink sink) { return builder.write(sink, base.get()); })));
    return {};
  };
  uint64_t written_bytes = 0;
  const auto pace = [&](size_t morsels_read) -> Result<size_t> {
    if (morsels_read == 0) return std::min<uint64_t>(most_bytes / kLeastBytes, kMostFirstMorsels);
    uint64_t held = builder.held_bytes();
    const uint64_t of_morsel = (written_bytes + held) / morsels_read + 1;
    if (held > most_bytes - std::min(most_bytes, of_morsel)) {
      TRY(end_round());
      written_bytes += std::exchange(held, 0);
    }
    return std::max<uint64_t>((most_bytes - held) / of_morsel, 1);
  };
  const auto add = [&](size_t morsel, std::span<const RowId> ids, const DocumentTexts& texts) {
    return builder.add(morsel, ids, texts.columns());
  };
  TRY(read_documents(table, 0, INT64_MAX, columns, add, pace));
  TRY(end_round());
  return std::move(*written);
}

uint64_t count_records(Bytes log) {
  uint64_t count = 0;
  for (; log.size() >= 8; ++count) log = log.subspan(std::min<uint64_t>(log.size(), 8 + load<uint32_t>(log.data())));
  return count;
}

// The documents of the present files whose ids the table has not given yet.
Result<DocumentRecords> documents_without_row(WriteScope& scope, const FtsState& state, const FtsFiles& files) {
  DocumentRecords documents;
  if (state.generation == FtsState::kEmptied) return documents;
  FtsIndex index;
  // A build that was killed or has failed leaves them in the log alone.
  if (const std::optional<BufferPtr> file = TRY(files.snapshot())) index = FtsIndex(TRY(FtsSnapshot::open(*file)));
  Result<BufferPtr> log = files.read_log(state, 0, state.log_bytes);
  const bool is_counted = log && state.generation != 0;
  if (!is_counted) log = files.read_whole_log();  // after a power cut it may be another than the state says
  Bytes records(TRY(log)->data(), (*log)->size());
  if (!is_counted) records = records.first(intact_length(records));
  if (!records.empty()) index = TRY(index.with_changes(records));
  const std::string kept = TRY(index.export_documents(TRY(scope.reserve_row_ids(0))));
  documents.add(as_bytes(kept), count_records(as_bytes(kept)));
  return documents;
}

Status create_files(const TablePtr& table, MissingIndex missing, DurabilityLevel durability) {
  if (engine_of(table)->files(*table)) return {};
  WriteScope scope = TRY(WriteScope::begin(table, durability));
  FtsEngine& engine = *engine_of(table);
  if (engine.held_files()) return {};
  const std::optional<FtsSettings> entry = fts_settings_of(table->path());
  const bool is_wanted =
      missing == MissingIndex::Build || (missing == MissingIndex::BuildIfListed && entry && entry->enabled);
  if (!is_wanted) return not_found("the text index has been removed");
  return engine.create_files(scope, entry ? entry->index_fields : std::nullopt);
}

// A build, by whoever holds the build lock. Nothing when the index has been removed.
Result<std::optional<IndexedSnapshot>> build(const TablePtr& table, DurabilityLevel durability) {
  std::shared_ptr<FtsFiles> files;
  SnapshotPtr snapshot;
  FtsState begun;
  DocumentRecords kept;
  FtsDemand demand;
  {
    WriteScope scope = TRY(WriteScope::begin(table, durability));
    FtsEngine& engine = *engine_of(table);
    if (!engine.held_files()) return std::nullopt;
    demand = demand_of(table);
    if (scope.snapshot()->buffered_rows() > 0) TRY(flush_table(scope));
    Result<DocumentRecords> documents = documents_without_row(scope, engine.state(), *engine.held_files());
    if (!documents && documents.error().kind == ErrorKind::InvalidData) TRY(engine.held_files()->put_snapshot_aside());
    if (documents) kept = std::move(*documents);
    TRY(engine.restart(scope, demand.columns, kept));
    files = engine.held_files();
    snapshot = scope.snapshot();
    scope.publish(snapshot);
    begun = engine.state();
  }
  FtsFiles::NextSnapshot next = TRY(write_index_of(snapshot, demand.columns, [&](auto write) {
    return files->write_snapshot(write, durability == DurabilityLevel::Max);
  }));
  FtsIndex index = TRY(index_in(next.content, demand.file));
  if (kept.count > 0) index = TRY(index.with_changes(kept.bytes.view()));
  {
    WriteScope scope = TRY(WriteScope::begin(table, durability));
    FtsEngine& engine = *engine_of(table);
    if (TRY(engine.install(scope, begun, std::move(next), false))) {
      engine.remember(snapshot, begun, demand.columns, index);
    }
  }
  return IndexedSnapshot{std::move(snapshot), std::move(index)};
}

// Waits for the builds and compactions of others. Null when the table has no index.
Result<FtsFiles::BuildLock> lock_build(const TablePtr& table) {
  for (;;) {
    const std::shared_ptr<FtsEngine> engine = engine_of(table);
    const std::shared_ptr<FtsFiles> files = engine->files(*table);
    if (!files) return nullptr;
    Result<FtsFiles::BuildLock> lock = files->lock_build();
    if (files->is_in_place()) return lock;
    engine->look_again();
  }
}

Result<IndexedSnapshot> wait_and_build(const TablePtr& table, MissingIndex missing, DurabilityLevel durability) {
  // Between two writes the index mostly has all rows, and then nobody need wait for a compaction that is under way.
  for (bool may_build = false;; may_build = true) {
    TRY(create_files(table, missing, durability));
    const FtsFiles::BuildLock lock = may_build ? TRY(lock_build(table)) : nullptr;
    if (may_build && !lock) continue;
    SnapshotPtr snapshot;
    {
      const Result<WriteScope> scope = WriteScope::begin(table, durability);
      // A reader who may not write finds the index once others have put it in place.
      if (!scope && (may_build || scope.error().kind == ErrorKind::WouldBlock)) return Failure(scope.error());
      if (scope && engine_of(table)->is_current()) snapshot = scope->snapshot();
    }
    if (std::optional<FtsIndex> index = snapshot ? find_fts_index(table, snapshot) : std::nullopt) {
      return IndexedSnapshot{std::move(snapshot), std::move(*index)};
    }
    if (!may_build) continue;
    if (std::optional<IndexedSnapshot> built = TRY(build(table, durability))) return std::move(*built);
  }
}

bool has_long_log(const WriteScope& scope, const FtsEngine& engine) {
  const FtsState& log = engine.state();
  const bool has_many_records =
      log.log_records >= kLongLogRecords && log.log_records >= scope.snapshot()->row_count() / kRowsPerLogRecord;
  return has_many_records || (log.log_bytes >= kLongLogBytes && log.log_bytes > engine.held_files()->snapshot_bytes());
}

Status list_columns(WriteScope& scope, const std::vector<std::string>& names) {
  const Path& table = scope.table().path();
  if (fts_settings_of(table)) TRY(set_fts_fields(table, names, scope.durability()));
  return engine_of(scope.table().shared_from_this())->set_columns(scope, names);
}

}  // namespace

void set_fuzzy_settings(const Path& table, const FuzzySettings& fuzzy) {
  SearchSettings::with(table, [&](auto& settings) { settings.fuzzy = fuzzy; });
}

FuzzySettings fuzzy_settings_of(const Path& table) {
  return SearchSettings::with(table, [](const auto& settings) { return settings.fuzzy; });
}

std::optional<FtsIndex> find_fts_index(const TablePtr& table, const SnapshotPtr& snapshot,
                                       const FtsSettings* settings) {
  return engine_of(table)->find(*table, snapshot, demand_of(table, settings));
}

void remember_fts_index(const TablePtr& table, const SnapshotPtr& snapshot, const IndexedColumns& columns,
                        const FtsIndex& index) {
  engine_of(table)->remember(snapshot, {}, columns, index);
}

Result<FtsIndex> fts_index_of(const TablePtr& table, const SnapshotPtr& snapshot, const FtsSettings* settings) {
  const FtsDemand demand = demand_of(table, settings);
  if (std::optional<FtsIndex> known = engine_of(table)->find(*table, snapshot, demand)) return std::move(*known);
  const FtsFiles::NextSnapshot made =
      TRY(write_index_of(snapshot, demand.columns, [](auto write) { return FtsFiles::in_memory(write); }));
  FtsIndex index = TRY(index_in(made.content, demand.file));
  remember_fts_index(table, snapshot, demand.columns, index);
  return index;
}

Result<IndexedSnapshot> open_fts_index(const TablePtr& table, MissingIndex missing, DurabilityLevel durability) {
  SnapshotPtr snapshot = TRY(table->snapshot());
  if (std::optional<FtsIndex> known = find_fts_index(table, snapshot)) {
    return IndexedSnapshot{std::move(snapshot), std::move(*known)};
  }
  if (Result<IndexedSnapshot> built = wait_and_build(table, missing, durability)) return built;
  // The directory may be read-only, or the disk full.
  snapshot = TRY(table->snapshot());
  FtsIndex index = TRY(fts_index_of(table, snapshot));
  return IndexedSnapshot{std::move(snapshot), std::move(index)};
}

Status check_fts_columns(const WriteScope& scope, const IndexedColumns& columns, std::string_view name) {
  const FileSchema& schema = *scope.snapshot()->schema();
  if (!columns || schema.columns.empty()) return {};  // the first rows bring the columns
  for (const std::string& column : *columns) {
    if (!schema.column_index(column)) return not_found("Column '", column, "' not found in table '", name, "'");
  }
  return {};
}

Status create_fts_index(const TablePtr& table, const FtsSettings& settings, DurabilityLevel durability) {
  WriteScope scope = TRY(WriteScope::begin(table, durability));
  TRY(apply_fts_index_config(table->path(), settings, durability));
  // With its entry the index is there, and the next search builds it.
  std::ignore = engine_of(table)->remove(scope);
  return {};
}

Status init_fts_index(const TablePtr& table, const IndexedColumns& columns, const FtsSnapshotOptions& options,
                      DurabilityLevel durability) {
  const Path& path = table->path();
  SearchSettings::with(path, [&](auto& settings) { settings.file = options; });
  if (!columns && !table->in_memory()) return {};
  WriteScope scope = TRY(WriteScope::begin(table, durability));
  if (table->in_memory()) {
    const FtsSettings settings{true, columns ? columns : demand_of(table).columns, options.lazy_load,
                               options.cache_size};
    return apply_fts_index_config(path, settings, durability);
  }
  if (fts_settings_of(path)) return set_fts_fields(path, columns, durability);
  FtsEngine& engine = *engine_of(table);
  if (!engine.held_files()) return engine.create_files(scope, columns);
  if (engine.held_files()->columns() == columns) return {};
  engine.mark_stale(scope);
  return engine.set_columns(scope, columns);
}

Status build_fts_index(const TablePtr& table, MissingIndex missing, DurabilityLevel durability) {
  const SnapshotPtr snapshot = TRY(table->snapshot());
  if (find_fts_index(table, snapshot)) return {};
  if (snapshot->row_count() <= kRowsWorthWaitingFor || table->in_memory()) {
    TRY(open_fts_index(table, missing, durability));
  } else {
    TRY(create_files(table, missing, durability));
    // What goes wrong there, the next search meets again.
    const auto build = [table, durability] {
      std::ignore = caught([&] { return wait_and_build(table, MissingIndex::Leave, durability); });
    };
    if (!run_in_background(table->path(), build)) build();
  }
  return {};
}

Status disable_fts_index(const TablePtr& table, DurabilityLevel durability) {
  if (!TRY(table->exists())) return set_fts_enabled(table->path(), false, durability);
  WriteScope scope = TRY(WriteScope::begin(table, durability));
  TRY(set_fts_enabled(table->path(), false, durability));
  engine_of(table)->forget(scope);
  return {};
}

Status drop_fts_index(const TablePtr& table, DurabilityLevel durability) {
  if (!TRY(table->exists())) {
    TRY(remove_fts_config(table->path(), durability));
    return remove_fts_files(table->path());
  }
  WriteScope scope = TRY(WriteScope::begin(table, durability));
  const bool was_listed = fts_settings_of(table->path()).has_value();
  TRY(remove_fts_config(table->path(), durability));
  // With its entry the index is gone. A file that can't be removed is of no use to anybody.
  const Status removed = engine_of(table)->remove(scope);
  return was_listed ? Status() : removed;
}

Status remove_fts_index(const TablePtr& table, DurabilityLevel durability) {
  if (!TRY(table->exists())) return remove_fts_files(table->path());
  WriteScope scope = TRY(WriteScope::begin(table, durability));
  return engine_of(table)->remove(scope);
}

void empty_fts_index(WriteScope& scope) { engine_of(scope.table().shared_from_this())->empty(scope); }

Status change_fts_documents(const TablePtr& table, const DocumentRecords& records, DurabilityLevel durability) {
  for (;;) {
    {
      WriteScope scope = TRY(WriteScope::begin(table, durability));
      FtsEngine& engine = *engine_of(table);
      if (engine.is_current()) {
        scope.publish(scope.snapshot());
        return engine.write_documents(scope, records);
      }
    }
    TRY(wait_and_build(table, MissingIndex::Build, durability));
  }
}

Status compact_fts_index(const TablePtr& table, DurabilityLevel durability, LogToCompact which) {
  for (;;) {
    const FtsFiles::BuildLock lock = TRY(lock_build(table));
    if (!lock) return {};
    std::shared_ptr<FtsFiles> files;
    FtsState begun;
    {
      const WriteScope scope = TRY(WriteScope::begin(table, durability));
      const FtsEngine& engine = *engine_of(table);
      if (!engine.is_current() || !TRY(engine.held_files()->snapshot())) return {};  // the next search builds it
      if (which == LogToCompact::Long && !has_long_log(scope, engine)) return {};    // another process was faster
      files = engine.held_files();
      begun = engine.state();
    }
    const auto write = [&]() -> Result<FtsFiles::NextSnapshot> {
      const FtsIndex index = TRY(engine_of(table)->load(*files, begun, demand_of(table).file));
      // Documents that are no rows can't be made anew, so they are synced at every durability.
      return files->write_snapshot([&](ByteSink sink) { return index.write_snapshot(sink); }, true);
    };
    Result<FtsFiles::NextSnapshot> next = write();
    WriteScope scope = TRY(WriteScope::begin(table, durability));
    FtsEngine& engine = *engine_of(table);
    // The index may have been made anew or removed meanwhile, and its files with it.
    if (!engine.held_files() || engine.state().generation != begun.generation) continue;
    TRY(engine.install(scope, begun, TRY(std::move(next)), true));
    return {};
  }
}

void compact_long_fts_log(WriteScope& scope) {
  const std::shared_ptr<FtsEngine> engine = engine_of(scope.table().shared_from_this());
  if (!engine->is_current() || !has_long_log(scope, *engine) || !engine->begin_compaction()) return;
  const TablePtr table = scope.table().shared_from_this();
  // Never here: another process may be waiting for the table's lock with that of the build.
  const bool runs = run_in_background(table->path(), [table, engine, durability = scope.durability()] {
    std::ignore = caught([&] { return compact_fts_index(table, durability, LogToCompact::Long); });
    engine->end_compaction();
  });
  if (!runs) engine->end_compaction();
}

Status sync_fts_index(const TablePtr& table) {
  const std::shared_ptr<FtsFiles> files = engine_of(table)->files(*table);
  return files ? files->sync() : Status();
}

Status change_fts_column(WriteScope& scope, const std::string& column, const std::optional<std::string>& new_name,
                         FunctionRef<Status()> change) {
  FtsEngine& engine = *engine_of(scope.table().shared_from_this());
  const IndexedColumns columns = demand_of(scope.table().shared_from_this()).columns;
  const auto is_listed = [&](const std::string& name) { return columns && std::ranges::count(*columns, name) > 0; };

  // The documents stay as they are, unless their texts go or a column gets a name that was listed in vain.
  const FileSchema& schema = *scope.snapshot()->schema();
  const std::optional<size_t> position = schema.column_index(column);
  const bool is_indexed = position && std::ranges::count(indexed_positions(schema, columns), *position) > 0;
  const bool changes_documents = new_name ? is_listed(*new_name) : is_indexed;
  if (changes_documents) engine.begin_write(scope, nullptr);

  const auto list = [&](const std::vector<std::string>& names) { return list_columns(scope, names); };
  const auto change_with_list = [&]() -> Status {
    if (!is_listed(column)) return change();
    std::vector<std::string> names = *columns;
    if (new_name && !is_listed(*new_name)) names.insert(std::ranges::find(names, column) + 1, *new_name);
    // Were this process killed, the name that is listed twice would tell of it.
    names.push_back(column);
    TRY(list(names));
    if (Status changed = change(); !changed) {
      std::ignore = list(*columns);
      return changed;
    }
    return {};
  };
  const Status changed = change_with_list();
  if (!changed) engine.cancel_write();
  return changed;
}

void forget_fts_column(WriteScope& scope, const std::string& column) {
  IndexedColumns columns = demand_of(scope.table().shared_from_this()).columns;
  // One that stays in the list for want of room is one that the table lacks.
  if (columns && std::erase(*columns, column) > 0) std::ignore = list_columns(scope, *columns);
}

void finish_fts_column_changes(WriteScope& scope) {
  const IndexedColumns columns = demand_of(scope.table().shared_from_this()).columns;
  if (!columns) return;
  const auto is_missing = [&](const std::string& name) { return !scope.snapshot()->schema()->column_index(name); };
  std::vector<std::string> names = *columns;
  for (const std::string& column : *columns) {
    const auto first = std::ranges::find(names, column);
    if (std::ranges::count(names, column) < 2) continue;
    if (is_missing(column)) {
      std::erase(names, column);
    } else {
      // It has kept its name, and behind it stands the one that it did not get.
      if (is_missing(first[1])) names.erase(first + 1);
      names.erase(std::prev(std::find(names.rbegin(), names.rend(), column).base()));
    }
  }
  if (names != *columns) std::ignore = list_columns(scope, names);
}

}  // namespace corvane
