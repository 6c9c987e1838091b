// From names to paths, for SQL, Python and the servers alike, and the names of the files that belong to a table.
//
//   <root>/                    the database "default"
//     .corv_tables  .corv_tables.lock  .corv_schemas  .corv_views.json
//     t.corv  t.corv.lock  t.corv.wal  …  t.corv.blobs/
//     indexes/                 t.idxcat and the index files of every table
//     .corv_tmp/1234-5/        the temporary tables of one session (see temporary_folder.h)
//     sales/                   the named database "sales", laid out alike
#pragma once

#include <string>
#include <string_view>

#include "base/file.h"

namespace corvane {

// `path`, which is absolute, without `.` and `..`. Links stay, but for one before a `..`: what lies above it is above its
// target.
Path normal_path(const Path& path);

// A path that begins so names nothing on disk.
inline constexpr std::string_view kMemoryPrefix = "corvane_memory:";
inline constexpr std::string_view kTableExtension = ".corv";
inline constexpr std::string_view kViewsFile = ".corv_views.json";
inline constexpr std::string_view kTemporaryDirectory = ".corv_tmp";
inline constexpr std::string_view kIndexDirectory = "indexes";
inline constexpr std::string_view kFtsDirectory = "fts_indexes";
inline constexpr std::string_view kDefaultDatabase = "default";

inline bool is_memory_path(const Path& path) { return path.native().starts_with(kMemoryPrefix); }

// `name` as part of a file name: every character but letters, digits and `-` becomes `_`; at most 200 bytes.
std::string sanitized_name(std::string_view name);

// Without the double quotes, and then the backticks, around it.
std::string_view unquoted(std::string_view reference);

// The root for the empty name and for "default" in any case. The engine's own folders are refused.
Result<Path> database_directory(const Path& root, std::string_view database);

struct TableName {
  Path path;
  std::string name;  // as given, without quotes and database
};

// `t` is a table of the database in `directory`, `a.b.c` the table `b.c` of database `a`. An empty name is refused.
// Looks at no file: temporary tables and the word `default` are for the session to try first.
Result<TableName> resolve_table_name(const Path& root, const Path& directory, std::string_view reference);
Result<Path> table_path(const Path& root, const Path& directory, std::string_view reference);
// `table_path` as text: a `Path` takes itself apart when it is made, which costs more than all the rest.
Result<std::string> table_path_text(const Path& root, const Path& directory, std::string_view reference);

// A temporary table belongs to no database, so a full stop in its name means nothing.
Result<Path> temp_table_path(const Path& directory, std::string_view name);
// Whether the tables of `directory` are temporary, and so in no catalog.
bool is_temporary_directory(const Path& directory);
// Whether a component of `path` is the temporary directory.
bool has_corv_tmp_entry(const Path& path);

// The file name without ".corv".
std::string table_name_of_path(const Path& table);

// What stands behind a table's path in the names of its other files.
namespace suffix {
inline constexpr std::string_view kLock = ".lock";
inline constexpr std::string_view kLog = ".wal";
inline constexpr std::string_view kLogCheckpoint = ".wal.meta";
inline constexpr std::string_view kSideFile = ".delta";
inline constexpr std::string_view kSideFileMeta = ".delta.meta";
inline constexpr std::string_view kDeltaStore = ".deltastore";
inline constexpr std::string_view kStatistics = ".stats";
inline constexpr std::string_view kPlannerStatistics = ".cbo_stats";
inline constexpr std::string_view kPlanFeedback = ".plan_feedback";
inline constexpr std::string_view kIndexStale = ".index.stale";
inline constexpr std::string_view kRename = ".rename";
inline constexpr std::string_view kBlobs = ".blobs";  // a directory
}  // namespace suffix

inline Path with_suffix(const Path& table, std::string_view suffix) { return concat(table, suffix); }

// The table file first, then all that belongs to it but its lock file and its indexes.
Status remove_table_files(const Path& table);

// Removes what killed processes left half written in `directory` a minute ago or more.
void remove_stale_temp_files(const Path& directory);

}  // namespace corvane
