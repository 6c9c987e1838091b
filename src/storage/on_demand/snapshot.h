// A table as it stood at one moment.
#pragma once

#include "base/file.h"
#include "storage/row_changes.h"

namespace corvane {

// Where a row lies in one snapshot. It means nothing in another.
struct RowPosition {
  uint32_t segment;  // row groups first, then blocks of side-file rows, then blocks of buffered rows
  uint32_t row;
  auto operator<=>(const RowPosition&) const = default;
};

class TableSnapshot;
using SnapshotPtr = std::shared_ptr<const TableSnapshot>;

// Immutable and shared: readers take one and hold no lock. A writer builds the next, which shares all that stayed the
// same, so a write costs what it changes. A table in memory is a snapshot without a file.
class TableSnapshot {
 public:
  const Path& path() const;
  const FileSchemaPtr& schema() const;
  // `_id`, then the columns of `schema`. Readers number columns by their position here.
  const SchemaPtr& arrow_schema() const;

  // Live rows.
  uint64_t row_count() const;

  // Where the live row `id` lies.
  Result<std::optional<RowPosition>> locate(RowId id) const;

  // This table with `changes` laid over it, in memory alone; the new rows have the ids from `first_id` on.
  Result<SnapshotPtr> with_changes(const RowChanges& changes, RowId first_id) const;
};

}  // namespace corvane
