#include "storage/index/index_maintenance.h"

#include "base/caught.h"
#include "base/text.h"
#include "storage/commit/apply_changes.h"
#include "storage/commit/rewrite.h"
#include "storage/fts/fts_engine.h"
#include "storage/index/index_file.h"
#include "storage/table_paths.h"

namespace corvane {
namespace {

constexpr std::string_view kStaleText = "index maintenance incomplete\n";

// The files are written with a change of an eighth of the rows, and with any of a table this small.
constexpr uint64_t kSmallTableRows = crossover(256);
constexpr uint64_t kRowsPerRowWritten = 8;

// Those of the present write that some index has, for the holder of the table's lock.
struct RowsWritten {
  uint64_t count = 0;
};

Path mark_path(const Path& table) { return with_suffix(table, suffix::kIndexStale); }

bool is_index_stale(const Path& table) {
  const Result<std::optional<FileStamp>> stamp = stamp_of(mark_path(table));
  return !stamp || stamp->has_value();
}

Status mark_index_stale(WriteScope& scope) {
  const Path& table = scope.table().path();
  if (scope.table().in_memory() || is_index_stale(table)) return {};
  const File mark = TRY(File::open(mark_path(table), OpenMode::Create, table));
  TRY(mark.write_at(0, as_bytes(kStaleText)));
  if (scope.durability() != DurabilityLevel::Max) return {};
  TRY(mark.sync());
  return sync_directory(table.parent_path());
}

Status clear_index_stale(WriteScope& scope) {
  return scope.table().in_memory() ? Status() : remove_file(mark_path(scope.table().path()));
}

Status write_index_files(WriteScope& scope, std::span<const IndexMeta> indexes) {
  if (scope.table().in_memory() || indexes.empty()) return {};
  const Path directory = index_directory(scope.table().path());
  const bool sync = scope.durability() == DurabilityLevel::Max;
  TRY(make_folder(directory));
  const KeyedTable table = TRY(KeyedTable::of(scope));
  for (const IndexMeta& index : indexes) TRY(write_index_file(table, index, sync));
  return sync ? sync_directory(directory) : Status();
}

// Other processes keep the catalog for as long as the table's files are the same. So the footer is written anew first,
// and they look again even if this process is killed before it raises the epoch.
Status replace_catalog(WriteScope& scope, const IndexCatalog& catalog) {
  const KeyedTable before = TRY(KeyedTable::of(scope));
  before.expect_catalog(catalog);
  if (Status changed = change_schema(scope, *scope.snapshot()->schema()); !changed) {
    KeyedTable::forget(scope);
    return changed;
  }
  return write_index_catalog(scope, catalog);
}

Failure duplicate_key(const IndexMeta& index) {
  return already_exists("Duplicate key in unique ", index.kind == IndexKind::Hash ? "hash " : "", "index '",
                        join(index.columns, ", "), "'");
}

Status check_stored_keys(const KeyedTable& table, const IndexMeta& index) {
  if (!index.unique) return {};
  if (TRY(table.repeats_key(index.key_columns(table.schema())))) return duplicate_key(index);
  return {};
}

}  // namespace

IndexMaintenance::IndexMaintenance(WriteScope& scope) : scope_(&scope), text_(scope.table().slot<FtsEngine>()) {}

Result<IndexMaintenance> IndexMaintenance::begin(WriteScope& scope, const RowChanges* changes, Rows rows) {
  IndexMaintenance upkeep(scope);
  const KeyedTable before = TRY(KeyedTable::of(scope));
  const auto is_affected = [&](const IndexMeta& index) {
    if (!changes || !changes->new_rows.empty() || !changes->deleted.empty()) return true;
    const KeyColumns key = index.key_columns(before.schema());
    return std::ranges::any_of(changes->changed, [&](const CellChanges& changed) { return touches(changed, key); });
  };
  upkeep.is_marked_ = std::ranges::any_of(*TRY(before.secondary_indexes()), is_affected);
  if (upkeep.is_marked_) TRY(mark_index_stale(scope));
  if (rows == Rows::Change) upkeep.text_->begin_write(scope, changes);
  return upkeep;
}

void IndexMaintenance::finish(const RowChanges& changes, RowId first_id) {
  if (scope_->has_dropped_view()) return;
  note_rows_written(rows_of(changes));
  std::ignore = caught([&] { return text_->finish_write(*scope_, changes, first_id); });
}

void IndexMaintenance::finish() {
  if (!scope_->has_dropped_view()) note_rows_written(scope_->snapshot()->row_count());
}

void IndexMaintenance::finish_append(RowId first_id, RowId end_id) {
  finish();
  if (scope_->has_dropped_view()) return;
  std::ignore = caught([&] { return text_->finish_append(*scope_, first_id, end_id); });
}

void IndexMaintenance::cancel() { text_->cancel_write(); }

void IndexMaintenance::note_rows_written(uint64_t rows) {
  if (is_marked_) scope_->table().slot<RowsWritten>()->count += rows;
}

void tidy_indexes(WriteScope& scope) {
  std::ignore = caught([&] { return KeyedTable::follow(scope), Status(); });
  const uint64_t rows = scope.snapshot()->row_count();
  const uint64_t rows_written = std::exchange(scope.table().slot<RowsWritten>()->count, 0);
  if (rows_written > 0 && rows <= std::max(kSmallTableRows, rows_written * kRowsPerRowWritten)) {
    std::ignore = caught([&] { return save_index_files(scope); });
  }
}

Status admit_buffered_rows(WriteScope& scope) {
  const KeyedTable table = TRY(KeyedTable::of(scope));
  const IndexCatalogPtr indexes = TRY(table.secondary_indexes());
  for (const IndexMeta& index : *indexes) TRY(check_stored_keys(table, index));
  return indexes->empty() ? Status() : mark_index_stale(scope);
}

Status save_buffered_rows(WriteScope& scope) {
  if (scope.snapshot()->buffered_rows() == 0) return flush_table(scope);
  IndexMaintenance upkeep = TRY(IndexMaintenance::begin(scope));
  TRY(flush_table(scope));
  upkeep.finish();
  return {};
}

bool has_unsaved_indexes(TableBackend& table) { return !table.in_memory() && is_index_stale(table.path()); }

Status save_index_files(WriteScope& scope) {
  if (!has_unsaved_indexes(scope.table())) return {};
  TRY(write_index_files(scope, *TRY(TRY(KeyedTable::of(scope)).secondary_indexes())));
  return clear_index_stale(scope);
}

Status create_index(WriteScope& scope, IndexMeta index) {
  const KeyedTable table = TRY(KeyedTable::of(scope));
  // Whoever creates an index is about to use it. Other processes build it once it is worth it.
  TRY(table.index(index.key_columns(table.schema())));
  TRY(check_stored_keys(table, index));
  IndexCatalog catalog = *TRY(table.secondary_indexes());
  catalog.push_back(index);
  Status created = write_index_files(scope, {&index, 1});
  if (created) created = replace_catalog(scope, catalog);
  if (!created && !scope.table().in_memory()) std::ignore = remove_file(index.file_path(scope.table().path()));
  return created;
}

Status drop_index(WriteScope& scope, std::string_view name) {
  IndexCatalog catalog = TRY(read_index_catalog(scope));
  const auto index = std::ranges::find(catalog, name, &IndexMeta::name);
  if (index == catalog.end()) return not_found("Index '", name, "' not found");
  const Path file = index->file_path(scope.table().path());
  catalog.erase(index);
  TRY(replace_catalog(scope, catalog));
  if (!scope.table().in_memory()) std::ignore = remove_file(file);
  if (catalog.empty()) std::ignore = clear_index_stale(scope);
  return {};
}

Result<size_t> rebuild_indexes(WriteScope& scope) {
  const bool brings_rows = scope.snapshot()->buffered_rows() > 0;  // which other processes have not seen
  TRY(fold_table(scope));
  if (!brings_rows) scope.reveal(scope.unchanged_since());
  KeyedTable::forget(scope);
  const KeyedTable table = TRY(KeyedTable::of(scope));
  IndexCatalog catalog = *TRY(table.secondary_indexes());
  if (catalog.empty()) return 0;
  bool has_older_entry = false;
  for (IndexMeta& index : catalog) {
    TRY(check_stored_keys(table, index));
    const uint8_t key_format = index.columns.size() > 1;
    has_older_entry |= std::exchange(index.key_format, key_format) != key_format;
  }
  TRY(mark_index_stale(scope));
  TRY(write_index_files(scope, catalog));
  if (has_older_entry) TRY(replace_catalog(scope, catalog));
  TRY(clear_index_stale(scope));
  return catalog.size();
}

Status change_indexed_column(WriteScope& scope, std::string_view column, std::optional<std::string_view> new_name,
                             FunctionRef<Status()> change) {
  const IndexCatalog catalog = TRY(read_index_catalog(scope));
  const auto has_column = [&](const IndexMeta& index) { return std::ranges::count(index.columns, column) > 0; };
  if (std::ranges::none_of(catalog, has_column)) return change();

  IndexCatalog next = catalog;
  if (!new_name) std::erase_if(next, has_column);
  for (IndexMeta& index : next) std::ranges::replace(index.columns, column, new_name.value_or(column));
  IndexMaintenance upkeep = TRY(IndexMaintenance::begin(scope, nullptr, IndexMaintenance::Rows::Stay));
  TRY(change_columns_with_catalog(scope, next, change));
  for (const IndexMeta& index : catalog) {
    if (new_name || !has_column(index) || scope.table().in_memory()) continue;
    std::ignore = remove_file(index.file_path(scope.table().path()));
  }
  upkeep.finish();
  return {};
}

Status check_unique_indexes(const KeyedTable& table, RepeatsKey repeats) {
  const IndexCatalogPtr indexes = TRY(table.secondary_indexes());
  for (const IndexMeta& index : *indexes) {
    if (!index.unique) continue;
    if (TRY(repeats(index.key_columns(table.schema())))) return duplicate_key(index);
  }
  return {};
}

Status remove_index_files(const Path& table) {
  if (is_memory_path(table)) return {};
  TRY(remove_indexes(table));
  return remove_file(mark_path(table));
}

bool has_secondary_indexes(TableBackend& table) {
  const Result<KeyedTable> keyed = KeyedTable::of(table.shared_from_this());
  if (!keyed) return false;
  const Result<IndexCatalogPtr> catalog = keyed->secondary_indexes();
  return !catalog || !(*catalog)->empty();
}

}  // namespace corvane
