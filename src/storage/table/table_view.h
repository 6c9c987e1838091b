// A table as the process last saw it, and how it is seen anew.
#pragma once

#include "storage/catalog/catalog.h"
#include "storage/table/life_file.h"
#include "storage/table/load_snapshot.h"
#include "storage/table/lock_file.h"
#include "storage/wal/wal.h"

namespace corvane {

struct TableView {
  std::shared_ptr<TableFileLock> lock;  // null while the table is closed
  LifeFile life;                        // read before the snapshot was, as are the next two
  SnapshotPtr snapshot;                 // null when there is no table
  uint64_t epoch = 0;
  std::optional<uint64_t> epoch_to_come;  // the snapshot may not be used before
  Moment shown = kUnknownMoment;  // when the snapshot came to show; unknown if a write has ended while it was read
  int64_t modified_ns = 0;        // when the table file was last written
  bool withdrawn = false;         // see `CatalogEntry`
  // It was seen under the table's lock. Only such a view is sure not to have missed a DROP that was killed half way.
  bool confirmed = false;
};

// Whether a reader may go on with `view`: a look at the epoch and one `stat`. Beside a writer who has not shown his
// work yet, a look at the lock, and whether what he writes is of this table alone.
bool is_current(const TableView& view);

// Tells a writer that has just taken the lock whether it may go on with its view. A killed writer never raised the
// epoch, so the files are looked at too. Following their paths would be a third of a one-row write: while the directory's
// stamp says that no name has changed, the open files are enough.
class FileWatch {
 public:
  // Where this is true, `log` has looked for what others have left in it.
  bool is_unchanged(const TableView& view, WalWriter& log);

 private:
  std::optional<FileStamp> directory_;  // when the paths were last followed
};

// When the file of `table` was last written; 0 without one. `before` is the view that this process's write has
// replaced: rows and changes beside the table file leave its time alone.
int64_t modification_time_after_write(const TableView& before, const TableSnapshot& table);

// The table on disk at `path`, at the cost of what has changed since `seen`. `nullopt` when writers were in the way, or
// when a guarded write is under way or was left unfinished. Unless writers are locked out by it, the lock file of
// `seen` is opened anew where that is needed.
ScanOutcome<TableView> read_view(const Path& path, Catalog& catalog, const TableView& seen, Writers writers);

// It is listed or its file is there, and it is not withdrawn. Reads none of the table's own files.
Result<bool> table_is_present(const Path& path, Catalog& catalog);

}  // namespace corvane
