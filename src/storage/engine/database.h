// Databases: directories of tables. Paths come from table_paths.h; those that begin "corvane_memory:" touch no file.
#pragma once

#include "storage/catalog/catalog.h"
#include "storage/table/database_state.h"
#include "storage/table_paths.h"

namespace corvane {

// The root directory of the storage that `path` names: its parent, absolute and normalised. An in-memory path without
// `/` is its own root. With `drop_if_exists` the tables and views in it are dropped. The directory is made if that is
// possible.
Path open_root(std::string_view path, bool drop_if_exists);

// The same directory when nothing is to be made or dropped.
Path root_of(std::string_view path);

// Saves what the tables under `root` hold in memory only and forgets all about them; in-memory tables are gone.
// Every save is tried, and the first failure is the answer. Later calls open the tables again.
Status close_database(const Path& root, DurabilityLevel durability = DurabilityLevel::Fast);

// The directory of a named database, made if it is missing.
Result<Path> use_database(const Path& root, std::string_view name);
// Sorted, "default" among them.
std::vector<std::string> list_databases(const Path& root);

// The one state of `path`, whether a table is there or not. Touches no file.
TablePtr open_table(const Path& path);
// The state of the path that `resolve_table_name` gives, at a third of the cost.
Result<TablePtr> open_table(const Path& root, const Path& directory, std::string_view reference);

inline Result<bool> table_exists(const Path& path) { return open_table(path)->exists(); }

// The names as they were given, sorted.
Result<std::vector<std::string>> list_tables(const Path& directory);

// False when the table exists already. It gets its file with its first rows. A temporary table is in no list, and
// has its file at once.
Result<bool> create_table(const TableName& table, FileSchema schema, DurabilityLevel durability, NameCheck check);

// Creates a table with rows: it appears when `fill` has written them all, or not at all.
Result<bool> create_table(const TableName& table, FileSchema schema, DurabilityLevel durability, NameCheck check,
                          FunctionRef<Status(WriteScope&)> fill);

// False when there is no such table. Its files are gone when this returns. `check` is asked under the table's lock.
Result<bool> drop_table(
    const Path& path, DurabilityLevel durability, FunctionRef<Status()> check = [] { return Status(); });

// Writes what the table holds in memory only, and syncs its files. Also reports an auto-flush that has failed.
Status flush_table(const TablePtr& table, DurabilityLevel durability);

}  // namespace corvane
