// From a table's files to a snapshot. Nothing here needs the table's lock, and reading changes no file.
#pragma once

#include "storage/on_demand/snapshot/file_state.h"
#include "storage/on_demand/snapshot/snapshot.h"
#include "storage/table/life_file.h"

namespace corvane {

enum class Writers : uint8_t {
  Possible,
  LockedOut,  // the caller holds the table's lock
};

struct ReadHints {
  HeldFilePtr placed;        // a table file that the caller has just put in place
  bool begins_anew = false;  // nothing of `known` holds but its buffered rows
  TableLife life;            // read before the files are
};

// The table as its files have it: the state after some whole write, whatever other processes do meanwhile. Fails as
// `NotFound` without a table file. Gives nothing when, round after round, writers changed the files under its hands:
// ask again, or with the lock.
//
// `known` is an earlier snapshot of the path, or null. What has stayed the same is not read again, its buffered rows
// are kept, and when nothing has changed it is itself the answer.
ScanOutcome<SnapshotPtr> read_table(const Path& path, const SnapshotPtr& known, Writers writers,
                                    const ReadHints& hints = {});

// Whether the paths still name the files that `table` was read from, with the same header and sizes, and the table file
// was last written at `modified_ns`: three `stat` calls that tell of whoever wrote without the lock.
Result<bool> files_unchanged(const TableSnapshot& table, int64_t modified_ns);
// `files_unchanged` for the table file alone. Without a file, both ask whether there is still none.
Result<bool> table_file_unchanged(const TableSnapshot& table, int64_t modified_ns);

// `files_unchanged` for a caller who knows that no name of the directory has changed. It follows no path.
bool open_files_unchanged(const TableSnapshot& table, int64_t modified_ns);

// Creates the file of a table without rows; fails as `AlreadyExists` when there is one.
Status create_table_file(const Path& path, const FileSchema& schema, DurabilityLevel durability);

}  // namespace corvane
