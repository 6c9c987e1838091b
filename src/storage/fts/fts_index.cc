#include "storage/fts/fts_index.h"

#include <map>
#include <mutex>

#include "base/background.h"
#include "fts/storage/wal.h"
#include "storage/commit/apply_changes.h"
#include "storage/fts/fts_engine.h"
#include "storage/table/database_state.h"
#include "storage/table_paths.h"

namespace corvane {
namespace {

// A larger table is indexed while its caller goes on.
constexpr uint64_t kRowsWorthWaitingFor = 100'000;
// A log this long is compacted, once it has a tenth of the table's documents.
constexpr uint64_t kLongLogRecords = 100'000;
constexpr uint64_t kRowsPerLogRecord = 10;

// What a process has set for the tables of a directory, by their names. The open tables may be closed at any time.
struct SearchSettings {
  struct OfTable {
    FtsSnapshotOptions file;
    FuzzySettings fuzzy;
  };

  std::mutex mutex;
  std::map<std::string, OfTable> tables;

  static auto with(const Path& table, auto&& use) {
    const auto settings = database_state(table.parent_path())->slot<SearchSettings>();
    const std::lock_guard lock(settings->mutex);
    return use(settings->tables[table_name_of_path(table)]);
  }
};

std::shared_ptr<FtsEngine> engine_of(const TablePtr& table) { return table->slot<FtsEngine>(); }

// The table's entry in `fts_config.json`. A damaged file counts as an empty one.
std::optional<FtsSettings> entry_of(const Path& table) {
  const Result<FtsConfigPtr> config = load_fts_config(table.parent_path());
  const FtsSettings* entry = config ? (*config)->find(table_name_of_path(table)) : nullptr;
  return entry ? std::optional(*entry) : std::nullopt;
}

FtsSnapshotOptions file_options(const Path& table) {
  if (const std::optional<FtsSettings> entry = entry_of(table)) return {entry->lazy_load, entry->cache_size};
  return SearchSettings::with(table, [](const auto& settings) { return settings.file; });
}

// Our own file, whose checksum has just been computed.
Result<FtsIndex> index_in(BufferPtr file, FtsSnapshotOptions options) {
  options.lazy_load = true;
  return FtsIndex(TRY(FtsSnapshot::open(std::move(file), options)));
}

Status write_index_of(const SnapshotPtr& table, const IndexedColumns& columns, ByteSink sink) {
  FtsIndexBuilder builder;
  TRY(read_documents(table, 0, INT64_MAX, columns, [&](size_t morsel, auto ids, const DocumentTexts& texts) {
    return builder.add(morsel, ids, texts.columns());
  }));
  return builder.write(sink);
}

// In the table's entry, if it has one.
Status list_fts_columns(const Path& table, const std::vector<std::string>& names) {
  if (!entry_of(table)) return {};
  return set_fts_fields(table.parent_path(), table_name_of_path(table), names);
}

uint64_t count_records(Bytes log) {
  uint64_t count = 0;
  for (; log.size() >= 8; ++count) log = log.subspan(std::min<uint64_t>(log.size(), 8 + load<uint32_t>(log.data())));
  return count;
}

// The documents of the present files whose ids the table has not given yet.
Result<DocumentRecords> documents_without_row(WriteScope& scope, const FtsState& state, const FtsFiles& files) {
  DocumentRecords documents;
  const std::optional<BufferPtr> file = TRY(files.snapshot());
  if (!file) return documents;
  FtsIndex index(TRY(FtsSnapshot::open(*file)));
  BufferPtr log = TRY(state.generation ? files.read_log(state, 0, state.log_bytes) : files.read_whole_log());
  Bytes records(log->data(), log->size());
  if (!state.generation) records = records.first(intact_length(records));
  if (!records.empty()) index = TRY(index.with_changes(records));
  const std::string kept = TRY(index.export_documents(TRY(scope.reserve_row_ids(0))));
  documents.add(as_bytes(kept), count_records(as_bytes(kept)));
  return documents;
}

Status create_files(const TablePtr& table, FtsEngine& engine, DurabilityLevel durability) {
  if (engine.files(*table)) return {};
  WriteScope scope = TRY(WriteScope::begin(table, durability));
  return engine.create_files(scope);
}

// A build, by whoever holds the build lock.
Result<IndexedSnapshot> build(const TablePtr& table, FtsEngine& engine, FtsFiles& files, DurabilityLevel durability) {
  SnapshotPtr snapshot;
  FtsState begun;
  IndexedColumns columns;
  DocumentRecords kept;
  {
    WriteScope scope = TRY(WriteScope::begin(table, durability));
    if (scope.snapshot()->buffered_rows() > 0) TRY(flush_table(scope));
    columns = fts_columns_of(table);
    Result<DocumentRecords> documents = documents_without_row(scope, engine.state(), files);
    if (!documents && documents.error().kind == ErrorKind::InvalidData) TRY(files.put_snapshot_aside());
    if (documents) kept = std::move(*documents);
    TRY(engine.restart(scope, columns, kept));
    snapshot = scope.snapshot();
    scope.publish(snapshot);
    begun = engine.state();
  }
  const BufferPtr file = TRY(files.write_snapshot(
      [&](ByteSink sink) { return write_index_of(snapshot, columns, sink); }, durability == DurabilityLevel::Max));
  FtsIndex index = TRY(index_in(file, file_options(table->path())));
  if (kept.count > 0) index = TRY(index.with_changes(kept.bytes.view()));
  {
    WriteScope scope = TRY(WriteScope::begin(table, durability));
    if (TRY(engine.install(scope, begun, false))) engine.remember(snapshot, begun, index);
  }
  return IndexedSnapshot{std::move(snapshot), std::move(index)};
}

Result<IndexedSnapshot> wait_and_build(const TablePtr& table, FtsEngine& engine, DurabilityLevel durability) {
  for (;;) {
    TRY(create_files(table, engine, durability));
    const std::shared_ptr<FtsFiles> files = engine.files(*table);
    if (!files) return not_found("the text index has been removed");
    const FtsFiles::BuildLock lock = TRY(files->lock_build());
    if (!files->is_in_place()) continue;
    // Behind the lock, no write is under way.
    const SnapshotPtr snapshot = TRY(WriteScope::begin(table, durability)).snapshot();
    if (std::optional<FtsIndex> index = find_fts_index(table, snapshot)) {
      return IndexedSnapshot{snapshot, std::move(*index)};
    }
    return build(table, engine, *files, durability);
  }
}

}  // namespace

void set_fts_options(const Path& table, const FtsSnapshotOptions& options) {
  SearchSettings::with(table, [&](auto& settings) { settings.file = options; });
}

void set_fuzzy_settings(const Path& table, const FuzzySettings& fuzzy) {
  SearchSettings::with(table, [&](auto& settings) { settings.fuzzy = fuzzy; });
}

FuzzySettings fuzzy_settings_of(const Path& table) {
  return SearchSettings::with(table, [](const auto& settings) { return settings.fuzzy; });
}

IndexedColumns fts_columns_of(const TablePtr& table) {
  if (const std::optional<FtsSettings> entry = entry_of(table->path())) return entry->index_fields;
  const std::shared_ptr<FtsFiles> files = engine_of(table)->files(*table);
  return files ? files->columns(files->state()).value_or(std::nullopt) : std::nullopt;
}

std::optional<FtsIndex> find_fts_index(const TablePtr& table, const SnapshotPtr& snapshot) {
  return engine_of(table)->find(*table, snapshot, file_options(table->path()));
}

void remember_fts_index(const TablePtr& table, const SnapshotPtr& snapshot, const FtsIndex& index) {
  engine_of(table)->remember(snapshot, {}, index);
}

Result<FtsIndex> fts_index_of(const TablePtr& table, const SnapshotPtr& snapshot) {
  if (std::optional<FtsIndex> known = find_fts_index(table, snapshot)) return std::move(*known);
  Vector<uint8_t> bytes;
  TRY(write_index_of(snapshot, fts_columns_of(table), [&](Bytes piece) {
    bytes.insert(bytes.end(), piece.begin(), piece.end());
    return Status();
  }));
  FtsIndex index = TRY(index_in(to_buffer(std::move(bytes)), file_options(table->path())));
  remember_fts_index(table, snapshot, index);
  return index;
}

Result<IndexedSnapshot> open_fts_index(const TablePtr& table, DurabilityLevel durability) {
  SnapshotPtr snapshot = TRY(table->snapshot());
  if (std::optional<FtsIndex> known = find_fts_index(table, snapshot)) {
    return IndexedSnapshot{std::move(snapshot), std::move(*known)};
  }
  if (Result<IndexedSnapshot> built = wait_and_build(table, *engine_of(table), durability)) return built;
  // The directory may be read-only, or the disk full.
  snapshot = TRY(table->snapshot());
  FtsIndex index = TRY(fts_index_of(table, snapshot));
  return IndexedSnapshot{std::move(snapshot), std::move(index)};
}

Status create_fts_index(const TablePtr& table, const IndexedColumns& columns, DurabilityLevel durability) {
  const std::shared_ptr<FtsEngine> engine = engine_of(table);
  WriteScope scope = TRY(WriteScope::begin(table, durability));
  TRY(engine->remove(scope));
  TRY(engine->create_files(scope));
  TRY(engine->set_columns(scope, columns));
  scope.publish(scope.snapshot());
  return {};
}

Status choose_fts_columns(const TablePtr& table, const std::vector<std::string>& names, DurabilityLevel durability) {
  const std::shared_ptr<FtsEngine> engine = engine_of(table);
  TRY(create_files(table, *engine, durability));
  WriteScope scope = TRY(WriteScope::begin(table, durability));
  TRY(list_fts_columns(table->path(), names));
  const std::shared_ptr<FtsFiles> files = engine->files(*table);
  if (files && TRY(files->columns(engine->state())) == names) return {};
  engine->forget(scope);
  return engine->set_columns(scope, names);
}

Status build_fts_index(const TablePtr& table, DurabilityLevel durability) {
  const SnapshotPtr snapshot = TRY(table->snapshot());
  if (find_fts_index(table, snapshot)) return {};
  if (snapshot->row_count() <= kRowsWorthWaitingFor || table->in_memory()) {
    TRY(open_fts_index(table, durability));
  } else {
    // What goes wrong there, the next search meets again.
    run_in_background(table->path(), [table, durability] { std::ignore = open_fts_index(table, durability); });
  }
  return {};
}

Status disable_fts_index(const TablePtr& table, DurabilityLevel durability) {
  const std::shared_ptr<FtsEngine> engine = engine_of(table);
  if (!engine->files(*table)) return {};
  WriteScope scope = TRY(WriteScope::begin(table, durability));
  engine->mark_stale(scope);
  return {};
}

Status drop_fts_index(const TablePtr& table, DurabilityLevel durability) {
  if (!TRY(table->exists())) return remove_fts_files(table->path());
  WriteScope scope = TRY(WriteScope::begin(table, durability));
  TRY(engine_of(table)->remove(scope));
  scope.publish(scope.snapshot());
  return {};
}

Status change_fts_documents(const TablePtr& table, const DocumentRecords& records, DurabilityLevel durability) {
  TRY(open_fts_index(table, durability));
  WriteScope scope = TRY(WriteScope::begin(table, durability));
  TRY(engine_of(table)->write_documents(scope, records));
  scope.publish(scope.snapshot());
  return {};
}

Status compact_fts_index(const TablePtr& table, DurabilityLevel durability) {
  const std::shared_ptr<FtsEngine> engine = engine_of(table);
  const std::shared_ptr<FtsFiles> files = engine->files(*table);
  if (!files) return {};
  const FtsFiles::BuildLock lock = TRY(files->lock_build());
  FtsState begun;
  {
    WriteScope scope = TRY(WriteScope::begin(table, durability));
    if (!engine->is_current()) return {};
    begun = engine->state();
  }
  const FtsIndex index = TRY(engine->load(*files, begun, file_options(table->path())));
  const BufferPtr file = TRY(files->write_snapshot([&](ByteSink sink) { return index.write_snapshot(sink); },
                                                   durability == DurabilityLevel::Max));
  WriteScope scope = TRY(WriteScope::begin(table, durability));
  TRY(engine->install(scope, begun, true));
  return {};
}

void compact_long_fts_log(WriteScope& scope) {
  const std::shared_ptr<FtsEngine> engine = engine_of(scope.table().shared_from_this());
  const uint64_t records = engine->is_current() ? engine->state().log_records : 0;
  if (records < kLongLogRecords || records < scope.snapshot()->row_count() / kRowsPerLogRecord) return;
  if (!engine->begin_compaction()) return;
  run_in_background(scope.table().path(), [table = scope.table().shared_from_this(), durability = scope.durability()] {
    std::ignore = compact_fts_index(table, durability);
    engine_of(table)->end_compaction();
  });
}

Status sync_fts_index(const TablePtr& table) {
  const std::shared_ptr<FtsFiles> files = engine_of(table)->files(*table);
  return files ? files->sync() : Status();
}

Status change_fts_column(WriteScope& scope, const std::string& column, const std::optional<std::string>& new_name,
                         FunctionRef<Status()> change) {
  FtsEngine& engine = *engine_of(scope.table().shared_from_this());
  const std::shared_ptr<FtsFiles> files = engine.files(scope.table());
  if (!files) return change();
  const IndexedColumns columns = TRY(files->columns(engine.state()));
  const auto is_listed = [&](const std::string& name) { return columns && std::ranges::count(*columns, name) > 0; };

  // The documents stay as they are, unless their texts go or a column gets a name that was listed in vain.
  const FileSchema& schema = *scope.snapshot()->schema();
  const std::optional<size_t> position = schema.column_index(column);
  const bool is_indexed = position && std::ranges::count(indexed_positions(schema, columns), *position) > 0;
  const bool changes_documents = new_name ? is_listed(*new_name) : is_indexed;
  if (changes_documents) engine.begin_write(scope, nullptr);

  const auto list = [&](const std::vector<std::string>& names) -> Status {
    TRY(list_fts_columns(scope.table().path(), names));
    return engine.set_columns(scope, names);
  };
  const auto change_with_list = [&]() -> Status {
    if (!is_listed(column)) return change();
    std::vector<std::string> names = *columns;
    if (new_name) {
      // Were this process killed, one of the two would be a column that the table lacks.
      names.insert(std::ranges::find(names, column) + 1, *new_name);
      TRY(list(names));
    }
    if (Status changed = change(); !changed) {
      std::ignore = list(*columns);
      return changed;
    }
    std::erase(names, column);
    return list(names);
  };
  const Status changed = change_with_list();
  if (!changed) engine.cancel_write();
  return changed;
}

}  // namespace corvane
