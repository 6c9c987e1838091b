// Making, searching and removing the text index of a table. How it is kept in step with the rows stands in
// storage/fts/fts_engine.h.
#pragma once

#include "fts/search/index.h"
#include "storage/fts/documents.h"
#include "storage/fts/fts_settings.h"
#include "storage/table/table_backend.h"

namespace corvane {

// How this process searches a table.
void set_fuzzy_settings(const Path& table, const FuzzySettings& settings);
FuzzySettings fuzzy_settings_of(const Path& table);

// A state of a table and the index of its rows.
struct IndexedSnapshot {
  SnapshotPtr table;
  FtsIndex index;
};

// Whether a search makes the files of an index that has none.
enum class MissingIndex : uint8_t {
  Leave,
  BuildIfListed,  // while `fts_config.json` has the table as enabled
  Build,
};

// The table as it is now. Waits for writes and builds that are under way, and builds what is missing, stale or damaged;
// so the caller holds no lock of any table.
Result<IndexedSnapshot> open_fts_index(const TablePtr& table, MissingIndex missing, DurabilityLevel durability);

// The index of one state of the table, if it can be had without waiting. The `settings` are those of the same time, or
// the present ones.
std::optional<FtsIndex> find_fts_index(const TablePtr& table, const SnapshotPtr& snapshot,
                                       const FtsSettings* settings = nullptr);
// The same, made in memory if need be: for a state that no file fits, or a directory that cannot be written.
Result<FtsIndex> fts_index_of(const TablePtr& table, const SnapshotPtr& snapshot,
                              const FtsSettings* settings = nullptr);
// Keeps the index of a state that a transaction has made, for as long as that lives.
void remember_fts_index(const TablePtr& table, const SnapshotPtr& snapshot, const IndexedColumns& columns,
                        const FtsIndex& index);

// The entry in `fts_config.json` says whether there is an index, and of which columns. So each of these three has
// happened once that file is replaced, and the build that follows may fail.

// Fails if the table, which the caller calls `name`, has other columns than those to be indexed.
Status check_fts_columns(const WriteScope& scope, const IndexedColumns& columns, std::string_view name);

// Forgets the present index, and all documents that are no rows.
Status create_fts_index(const TablePtr& table, const FtsSettings& settings, DurabilityLevel durability);
// Stops the upkeep. The next search builds the index anew.
Status disable_fts_index(const TablePtr& table, DurabilityLevel durability);
// Also for a path without a table.
Status drop_fts_index(const TablePtr& table, DurabilityLevel durability);

// An index may also do without an entry, for the searches of `CorvStorage` alone.

// Makes `columns` the indexed ones; without them the present ones stay. The options count where the table has no entry.
Status init_fts_index(const TablePtr& table, const IndexedColumns& columns, const FtsSnapshotOptions& options,
                      DurabilityLevel durability);
// Removes the files, and leaves an entry.
Status remove_fts_index(const TablePtr& table, DurabilityLevel durability);

// Builds what is missing, stale or damaged: for large tables after this has returned.
Status build_fts_index(const TablePtr& table, MissingIndex missing, DurabilityLevel durability);

// Adds, replaces or removes documents behind the table's back.
Status change_fts_documents(const TablePtr& table, const DocumentRecords& records, DurabilityLevel durability);
// Drops all documents, also those that are no rows.
void empty_fts_index(WriteScope& scope);

enum class LogToCompact : uint8_t { Any, Long };
// Writes file and log as one new file.
Status compact_fts_index(const TablePtr& table, DurabilityLevel durability, LogToCompact which = LogToCompact::Any);
// When the log has grown long, that is done in the background. Called by `WriteScope`.
void compact_long_fts_log(WriteScope& scope);
// Forces log and state to stable storage.
Status sync_fts_index(const TablePtr& table);

// Calls `change`, which gives `column` the name `new_name`, or drops it when there is none. `new_name` is then in the
// list of indexed columns if `column` was.
Status change_fts_column(WriteScope& scope, const std::string& column, const std::optional<std::string>& new_name,
                         FunctionRef<Status()> change);
// Takes `column` off that list. To be called once the change shows: whoever sees the table as it was needs the column.
void forget_fts_column(WriteScope& scope, const std::string& column);
// Does so for the changes of killed processes. To be called before a table gets columns, which may have the old names.
void finish_fts_column_changes(WriteScope& scope);

}  // namespace corvane
